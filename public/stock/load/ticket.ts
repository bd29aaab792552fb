// A load ticket: what a van asks the warehouse for, and then what came of it.
import { numberIn } from '../../page/index.ts'
import { page } from '../state.ts'

export interface Load {
  /** Made on this device, so that a save pressed again goes on with the same ticket. */
  id: string
  /** It is on file. */
  isSaved: boolean
  /** Something was written on it: what comes now is an addition. */
  isFilled: boolean
  /** `receive` once it is about what came. */
  mode: 'build' | 'receive'
  doc_date: string
  pulled_at: string | null
  /** How many lines its note speaks of. */
  noted: number
  /** The lines on file that this screen has had; a save takes off no others. */
  had: Set<string>
}

export interface LoadLine {
  id: string
  part_no: string
  /** As proposed: ordered, expected, on the van, lacking. A ticket from the file doesn't know. */
  demand: number | null
  forecast: number | null
  have: number | null
  need: number | null
  /** Units a case. */
  cq: number | null
  /** As typed. Blank is no statement, zero is one. */
  request: string
  received: string
  /** What Suggest and Restock have put on is theirs to replace, until the rep touches it. */
  from: 'suggest' | 'restock' | 'manual'
  why: string
  special: boolean
  /** Ticked while receiving: accounted for. */
  checked: boolean
  /** How it stands on file, if it does. */
  stored: Stored | null
}

export interface Stored {
  asked: number
  received: number | null
  sort: number
}

export const newLine = (part_no: string, values: Partial<LoadLine>): LoadLine => ({
  id: crypto.randomUUID(),
  part_no,
  demand: null,
  forecast: null,
  have: null,
  need: null,
  cq: null,
  request: '',
  received: '',
  from: 'manual',
  why: '',
  special: false,
  checked: false,
  stored: null,
  ...values,
})

/** A part proposed anew stays the line that it is on file, with whatever the warehouse has noted on it. */
export const inPlaceOf = (before: LoadLine | undefined, line: LoadLine): LoadLine =>
  before ? { ...line, id: before.id, stored: before.stored } : line

export const isReceiving = (): boolean => page.LOAD?.mode === 'receive'

/** What the line's box is about. */
export const boxField = (): 'request' | 'received' => (isReceiving() ? 'received' : 'request')

/** A box that holds no number counts as nothing. */
export const figure = (text: string): number => numberIn(text) ?? 0

/** It comes for a store, and the rep has asked for no more of it: what the van needs of the part is another matter. */
export const isForStore = ({ special, request, stored }: LoadLine): boolean =>
  special && figure(request) <= (stored?.asked ?? 0)
