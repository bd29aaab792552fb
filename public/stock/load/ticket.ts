// A load ticket: what a van asks the warehouse for, and then what came of it.
import { whyNoNumber } from '../../page/index.ts'
import { numberIn } from '../../session/index.ts'
import { billOf } from '../parts.ts'
import { page } from '../state.ts'

/** The load ticket that is on the screen, without its lines. */
export interface Load {
  /** The ticket's id. It is made on this device, so that a second press on Save goes on with the same ticket. */
  id: string
  /** Whether the ticket is on file. */
  isSaved: boolean
  /** Whether the ticket has saved lines already. Lines that are saved later are marked as additions (`added_at`). */
  isFilled: boolean
  /** `build` while parts are requested, `receive` while the rep counts what came. */
  mode: 'build' | 'receive'
  doc_date: string
  /** When the warehouse marked the load as pulled; null if it hasn't. */
  pulled_at: string | null
  /** With how many lines the ticket was saved, as its column `notes` says. If it has none on file, they were lost. */
  noted: number
  /** The ids of the stored lines that this screen has shown. A save deletes no others. */
  linesShown: Set<string>
}

/** A line of the load ticket, as it is on the screen. */
export interface LoadLine {
  id: string
  part_no: string
  /** Units behind a proposed line: ordered by stores, expected for the calls ahead, on the van, lacking. They are not saved with the ticket. */
  demand: number | null
  forecast: number | null
  have: number | null
  need: number | null
  /** Units per case. */
  cq: number | null
  /** The requested and the received quantity, as they were typed. Blank means that nothing was said, 0 means none. */
  request: string
  received: string
  /** Who has added the line: the rep, or the button Suggest or Restock. Each button replaces its own lines, until the rep has changed them. */
  from: 'suggest' | 'restock' | 'manual'
  /** Why the line is on the ticket. */
  why: string
  /** Whether the line brings a special order. */
  special: boolean
  /** Whether the line is ticked. While receiving, the rep ticks what is on the van. */
  checked: boolean
  /** The line as it is on file; null if it is not saved. */
  stored: Stored | null
}

/** What a line says on file: the requested and the received quantity, and its place on the ticket. */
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

/** A part that is proposed again keeps its stored line, with all that the warehouse has noted there. */
export const withStoredLine = (before: LoadLine | undefined, line: LoadLine): LoadLine =>
  before ? { ...line, id: before.id, stored: before.stored } : line

export const isReceiving = (): boolean => page.LOAD?.mode === 'receive'

/** Which quantity the lines' boxes show. */
export const boxField = (): 'request' | 'received' => (isReceiving() ? 'received' : 'request')

/** The quantity in a box; 0 if that is no number. */
export const figure = (text: string): number => numberIn(text) ?? 0

/** Why the ticket can't be written yet: a quantity is no number, such as 12+3, and would count as 0. Undefined if all are. */
export const whyUnread = (): string | undefined =>
  page.LROWS.map(line => whyNoNumber(`The quantity of ${billOf(line.part_no)}`, line[boxField()], 0)).find(Boolean)

/** Whether a line brings only what a store has ordered. If the rep has requested more, the rest is for the van. */
export const isForStore = ({ special, request, stored }: LoadLine): boolean =>
  special && figure(request) <= (stored?.asked ?? 0)
