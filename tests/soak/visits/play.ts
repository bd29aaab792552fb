// What the acts of `playVisits` share: the devices with their tabs, and what the rep was told of everything that was typed.
import type { BrowserContext, Page } from 'playwright-core'
import type { TestBackend } from '../../backend/kit.ts'
import type { Round, Store } from '../../pages/held.ts'
import type { Luck } from '../dice.ts'
import type { Sight } from '../hands.ts'
import type { Entry } from '../told.ts'
import type { Weather } from '../weather.ts'

/** What stands in boxes of the count sheet. A box is named by its part and column, as in "K7-5 count", and that of the notes is "notes". */
export type Boxes = Map<string, string>

export interface Play extends Luck {
  backend: TestBackend
  round: Round
  devices: Device[]
  tabs: Tab[]
  /** How many tabs were ever opened. */
  opened: number
  /** From now on the devices' lines are like this. */
  turn: (to: Weather) => Promise<void>
  /** What has happened, in words. */
  log: string[]

  /** Everything that was typed, by its text: no text is typed twice. */
  entries: Map<string, Entry>
  /** How many texts were made so far. */
  written: number
  /** What boxes held only for a moment while the rep typed last. A save that began before may have caught it. */
  passing: Map<string, string[]>
  /** Texts that a save may have brought to the database though its answer was lost. */
  arrived: Set<string>
  /** Boxes that such a save may have emptied, each behind the id of its call. */
  blanked: Set<string>
  /** Boxes that a device has saved, each behind the names of the device and the id of the store. */
  savedOn: Set<string>
  /** Whether a part stays on the shelf of a store, as the rep was told; "either" where that isn't certain. The key is the store's id and the part. */
  shelves: Map<string, boolean | 'either'>
  papers: Map<string, Paper>
  /** Calls that were closed without a sale, by their ids. */
  unsold: Set<string | null>
  /** Documents that a colleague has had signed. */
  colleagues: Set<string>
  /** Messages that followed saves, and those of the invoice page. */
  read: string[]
  /** How often the rep was told that something is saved. */
  told: number
  /** The call that a page asked the database last to delete. */
  deleted: string | null
}

export interface Device {
  name: string
  on: BrowserContext
  /** What was typed and left without saving, by the id of its store. */
  drafts: Map<string, Draft>
}

export interface Draft {
  visit: string | null
  typed: Boxes
  /** The page has to offer all of it: no other tab can have written over it. */
  isSure: boolean
}

export interface Tab {
  name: string
  page: Page
  device: Device
  /** Null while the tab shows no call. */
  sheet: Sheet | null
}

/** The count sheet of a call, as a tab shows it. */
export interface Sheet {
  store: Store
  device: Device
  /** Null before the call is saved, and while the play can't tell which one it is. */
  visit: string | null
  /** What was typed and isn't saved yet. */
  typed: Boxes
  /** Parts whose place on the shelf was changed and isn't saved yet, and whether they stay there. */
  marks: Map<string, boolean | 'either'>
  /** Another tab of the device has, or had, this store open as well. A device keeps one draft for each store: that of the tab that wrote last. */
  sharesDraft: boolean
  /** Started as a new call though the store had an open one. */
  isAnew: boolean
  /** Elsewhere its call may have been merged into another one, in which it is saved from then on. */
  isMerged?: boolean
  /** Another tab has discarded what the device held of its call. This sheet may still take that for saved. */
  isDiscarded?: boolean
  /** Boxes that another sheet has saved since this one was filled. */
  savedElsewhere: Set<string>
  /** Those of them that would show what the other sheet has saved, if this one were loaded anew. */
  outdated: Set<string>
  /** Texts that came back with a draft though they were saved by then. The page may not have noticed, and would save them once more. */
  perhapsOld: string[]
}

/** A document that was made, and what the rep was told of it since. */
export interface Paper {
  visit: string
  isSigned: boolean
  isSubmitted: boolean
  /** Made without signal. */
  isHeld: boolean
  /** Its call was closed without a sale since, or before that by a device of which this one didn't know. */
  isEmpty?: boolean
}

/** Parts that may join a store's shelf during the play, and one that may come off it. */
export const newParts = ['N1', 'N2', 'N3']
export const oldPart = 'D1'

export const isLine = (box: string) => box !== 'notes'
/** Whether a box holds a stock level. That belongs to the store, and everything else to the call. */
export const isPar = (box: string) => box.endsWith(' par')
export const rowOf = (box: string) => box.split(' ')[0]!

/** All texts that boxes hold. In the box for notes, those of several sheets stand together, each in a line of its own. */
export const textsIn = (boxes: Sight['boxes']): [box: string, text: string][] =>
  Object.entries(boxes).flatMap(([box, all]) =>
    (isLine(box) ? [all] : all.split('\n')).map((text): [string, string] => [box, text]),
  )
/** Whether a box holds this text, for notes among others. */
export const isIn = (boxes: Sight['boxes'], box: string, text: string): boolean =>
  textsIn(boxes).some(([one, shown]) => one === box && shown === text)

/** Whether a message tells that a save is held on the device. */
export const isHeld = (words: string) =>
  /^(Saved on this device|Updated the count already saved on this device)|closed on this device/.test(words)
/** Whether a message tells that a save has reached the database. */
export const isSent = (words: string) => /^(Saved|Completed)/.test(words) && !isHeld(words)

/** From now on this is what the rep knows of a text, and why. Texts that nobody typed are left out. */
export function settle({ entries, arrived }: Play, text: string, fate: Entry['fate'], why: string): void {
  const entry = entries.get(text)
  if (!entry) return
  // It may stand all the same where another sheet has a copy of it, or where a save brought it to the database and the answer was lost.
  const mayStand = entry.copies > 1 || (entry.fate === 'typed' && arrived.has(text))
  Object.assign(entry, { fate: fate === 'gone' && mayStand ? 'either' : fate, why })
}

export const isTyped = ({ entries }: Play, text: string | undefined): text is string =>
  text !== undefined && entries.get(text)?.fate === 'typed'

/** What the rep was told is saved for a store. */
export const savedOf = ({ entries }: Play, store: Store) =>
  [...entries.values()].filter(entry => entry.store === store.id && entry.fate === 'saved')

/** The texts of each column. No figure that the page works out looks like them, so none is taken for a typed one. */
const texts = {
  count: (n: number) => `${n}.25`,
  par: (n: number) => `${n}.75`,
  lost: (n: number) => `${n}.5`,
  order: (n: number) => String(100_000 + n),
  notes: (n: number) => `note ${n}`,
}
export const newText = (play: Play, column: keyof typeof texts) => texts[column]((play.written += 1))

export function noteTyped({ entries }: Play, { name, sheet }: Tab, box: string, text: string): void {
  const store = sheet!.store.id
  entries.set(text, { text, store, box, fate: 'typed', why: 'typed', visit: null, tab: name, copies: 1 })
}

export const sheetsOf = ({ tabs }: Play, store: Store) =>
  tabs.flatMap(({ sheet }) => (sheet?.store === store ? [sheet] : []))

export type { Entry, Round, Sight, Store }
