// What follows from a save for everything that was typed: the page has told the rep that it is saved, or its answer was lost.
import type { Place, Standing } from '../told.ts'
import { forgetEverywhere } from './drafts.ts'
import {
  isHeld,
  isPar,
  isSent,
  isTyped,
  savedOf,
  settle,
  sheetsOf,
  textsIn,
  type Boxes,
  type Play,
  type Sheet,
  type Sight,
  type Store,
  type Tab,
} from './play.ts'
import { inBox, mustStand, standing } from './standing.ts'

/** A save, from the rep's view. */
export interface Save {
  /** What had been typed before it. */
  sent: Boxes
  /** What was typed while the page was saving. */
  since: Boxes
  /** All that the sheet showed when the rep pressed the button. */
  shown: Sight['boxes']
}

const metElsewhere = 'another device has written there, too'

/** Whether a text stands on the call that its entry names, or would but for another device that has written the same box. */
export const isOnCall = ({ fate, why }: { fate: string; why: string }) => fate === 'saved' || why === metElsewhere

/** Texts that were typed on one sheet only come first: they tell best which call it is. */
export const ownFirst = ({ entries }: Play, boxes: [string, string][]) =>
  boxes.sort(([, a], [, b]) => (entries.get(a)?.copies ?? 9) - (entries.get(b)?.copies ?? 9))

/** The page has answered a save with these words. Answers whether they say that the call is saved, or held. */
export async function answered(play: Play, tab: Tab, words: string, save: Save): Promise<boolean> {
  const isSaved = isSent(words) || isHeld(words)
  if (isSaved) await heard(play, tab, words, save)
  else {
    unheard(play, tab.sheet!, { sent: tab.sheet!.typed, shown: save.shown }, words)
    // The save may have reached the database all the same, with a text that the rep has typed over since.
    for (const text of save.sent.values())
      if (play.arrived.has(text) && play.entries.get(text)?.fate === 'gone')
        settle(play, text, 'either', 'typed over while it was saved')
  }
  return isSaved
}

/** The page has said that the call is saved, or held on the device. Throws where that isn't true. */
export async function heard(play: Play, tab: Tab, words: string, save: Save): Promise<void> {
  const sheet = tab.sheet!
  const { store, isAnew } = sheet
  const { sent, since } = save
  const isNew = !sheet.visit
  const all = await standing(play)
  play.told += 1
  play.read.push(words)
  addCaught(play, tab, words, save, all)
  const missing = [...sent].filter(([box, text]) => isTyped(play, text) && !placesOf(play, all, text, box).length)
  if (missing.length) {
    const list = missing.map(([box, text]) => `${text} is not in ${box} of ${store.name}, only ${inBox(all, box)}`)
    throw new Error(`told “${words}”, but ${list.join('; ')}`)
  }
  const visit = await callOf(play, sheet, words, sent, all)
  play.log.push(`  on call ${visit}`)
  for (const [box, text] of sent) settleBox(play, tab, { words, visit, box, text }, all)
  // Without signal, a new call takes the place of the one that is held for the same store and day. The page says so.
  if (isNew && isAnew && words.startsWith('Updated')) {
    for (const entry of savedOf(play, store))
      if (!isPar(entry.box) && !all.has(entry.text)) settle(play, entry.text, 'gone', 'its call was replaced')
  }
  // The sheet may have saved these once more, over what another one has written since.
  for (const text of sheet.perhapsOld) {
    const { box, fate } = play.entries.get(text)!
    if (!all.has(text)) continue
    if (fate === 'gone') settle(play, text, 'either', 'stated anew')
    for (const entry of savedOf(play, store))
      if (entry.box === box && !all.has(entry.text)) settle(play, entry.text, 'either', `perhaps ${text} by now`)
  }
  savedAgain(play, store, save.shown)
  // The save is later than any draft of the store, and wins over it.
  forgetEverywhere(play, store, 'saved since')
  for (const [part, stays] of sheet.marks) play.shelves.set(`${store.id} ${part}`, stays)
  noteSaved(play, sheet, sent)
  Object.assign(sheet, {
    visit,
    typed: since,
    outdated: new Set(),
    savedElsewhere: new Set(),
    marks: new Map(),
    // Without a text that tells the call, the play can't say where a draft of it will be offered.
    sharesDraft: sheet.sharesDraft || !visit,
  })
  mustStand(play, all, store, `after “${words}” in ${tab.name}`)
}

/** Where a typed text stands in that box, on whichever call. */
const placesOf = ({ entries }: Play, all: Standing, text: string, box: string): Place[] =>
  entries.has(text) ? (all.get(text)?.filter(place => place.box === box) ?? []) : []

/** The save may have caught the first of what was typed while it began. That moves from `since` to `sent`. */
function addCaught(play: Play, { name, sheet }: Tab, words: string, { sent, since }: Save, all: Standing): void {
  const { entries, passing } = play
  const isThere = (text: string, box: string) => placesOf(play, all, text, box).length > 0
  for (const [box, text] of since) {
    if (isThere(text, box)) since.delete(box)
    // Of two texts that were typed into the same box, it may have caught only the first one.
    const caught = isThere(text, box) ? text : passing.get(box)?.find(one => isThere(one, box))
    if (!caught) {
      // The save has to have taken the text that was typed over, unless the box was empty for a moment, or had a figure of the page's own.
      const last = sent.get(box) ?? ''
      const isSure = [text, ...(passing.get(box) ?? [])].every(one => entries.has(one))
      if (entries.get(last)?.why === `typed over by ${text || 'nothing'}` && (isSure || isThere(last, box)))
        entries.get(last)!.fate = 'typed'
      continue
    }
    entries.get(caught)!.fate = 'typed'
    sent.set(box, caught)
  }
  // Of a box that was empty at some moment, the save may have caught just that.
  for (const [box, text] of since) {
    if (entries.has(text) && !passing.get(box)?.includes('')) continue
    for (const entry of savedOf(play, sheet!.store)) {
      if (entry.box !== box || !(isPar(box) || entry.visit === sheet!.visit)) continue
      const places = all.get(entry.text) ?? []
      // A save that is held has the whole call. What it lacks stands in the database only until the device sends it.
      const stays = places.some(({ held }) => held || isPar(box) || !isHeld(words))
      const isGone = !places.length || entry.tab === name
      if (!stays) settle(play, entry.text, isGone ? 'gone' : 'either', 'written over while it was saved')
    }
  }
}

/** The call on which a save has landed: by the texts that it has written, else as the call that was saved last. Null where neither tells. */
async function callOf(
  play: Play,
  { store, visit, isMerged }: Sheet,
  words: string,
  sent: Boxes,
  all: Standing,
): Promise<string | null> {
  const written = ownFirst(play, [...sent])
  const landedOn = written.flatMap(([box, text]) => (isPar(box) ? [] : placesOf(play, all, text, box)))[0]?.visit
  const [newest] = await play.backend.sql<{ id: string }>(
    'select id from rn_visits where account_id = $1 order by updated_at desc limit 1',
    [store.id],
  )
  const latest = isSent(words) ? newest?.id : undefined
  return (isMerged ? (landedOn ?? latest ?? visit) : (visit ?? landedOn ?? latest)) ?? null
}

/** `text` is saved in this box now, and what stood there before is written over. */
function settleBox(
  play: Play,
  tab: Tab,
  { words, visit, box, text }: { words: string; visit: string | null; box: string; text: string },
  all: Standing,
): void {
  const { entries } = play
  const { store, isMerged, isDiscarded } = tab.sheet!
  const entry = entries.get(text)
  // The text came back with a draft of its line. The rep hasn't touched it, and another tab has written over it, or will when it sends what it holds.
  if (entry && !placesOf(play, all, text, box).length) return
  const isUntouched = !!entry && entry.fate !== 'typed'
  for (const old of savedOf(play, store)) {
    const isOfCall = isPar(box) || old.visit === visit
    // What is held of a call that was merged is laid onto the other call.
    if (old.text === text || old.box !== box || !(isOfCall || (isMerged && isHeld(words)))) continue
    // Held work gives way to what another device sends before it.
    const isElsewhere = isHeld(words) && !old.tab.includes(tab.device.name)
    // Notes of two sheets that don't know of each other are joined. And a sheet leaves a box as another tab has saved it, where it still reads as
    // when the sheet was opened.
    const replaces = old.tab === tab.name || (!!entry && box !== 'notes')
    const isGone = isOfCall && !isElsewhere && !isUntouched && replaces
    settle(play, old.text, isGone ? 'gone' : 'either', `written over by ${text || 'nothing'}`)
  }
  if (isUntouched) return
  settle(play, text, 'saved', words)
  // Where another device has written the same box, the later save of the whole call decides, and not that of the box.
  const others = play.devices.filter(device => device !== tab.device)
  if (isHeld(words) && others.some(({ name }) => play.savedOn.has(`${name} ${store.id} ${box}`)))
    settle(play, text, 'either', metElsewhere)
  if (isHeld(words) && isDiscarded) settle(play, text, 'either', 'its line was thrown away in another tab')
  if (entry) Object.assign(entry, { visit, tab: tab.name })
}

/** Whoever saves a sheet also saves what it still shows of a call that was discarded or merged in another tab. */
function savedAgain(play: Play, store: Store, shown: Sight['boxes']): void {
  const { entries } = play
  for (const [box, text] of textsIn(shown)) {
    // A stock level may come from an old draft or from the list: its box doesn't tell.
    if (isPar(box) && entries.get(text)?.fate === 'either')
      for (const entry of savedOf(play, store))
        if (entry.box === box) settle(play, entry.text, 'either', `perhaps ${text} by now`)
    if (['discarded', 'merged away'].includes(entries.get(text)?.why ?? ''))
      settle(play, text, 'either', 'saved again elsewhere')
  }
  // Lost sales have no box on the sheet, and come back with their line.
  for (const { text, box, store: at, why } of entries.values())
    if (at === store.id && box.endsWith(' lost') && why === 'discarded')
      settle(play, text, 'either', 'saved again elsewhere')
}

/** A save was cut off, or refused somewhere on its way. What it should have written may stand, and so may what stood there before. */
export function unheard(play: Play, sheet: Sheet, { sent, shown }: Omit<Save, 'since'>, words = ''): void {
  const { store, visit, marks, isAnew, isMerged, device } = sheet
  savedAgain(play, store, shown)
  noteSaved(play, sheet, sent)
  if (isAnew && !visit)
    for (const { text, box, tab } of savedOf(play, store))
      if (!isPar(box) && tab.includes(device.name)) settle(play, text, 'either', 'its call was perhaps replaced')
  for (const part of marks.keys()) play.shelves.set(`${store.id} ${part}`, 'either')
  for (const [box, text] of sent) {
    play.arrived.add(text)
    if (!text) play.blanked.add(`${visit} ${box}`)
  }
  // The call is in the database, and the shelf isn't. Another device may write over the call before this sheet is saved again.
  if (words.startsWith('Visit saved, but'))
    for (const [box, text] of sent) if (!isPar(box)) settle(play, text, 'either', 'saved without its shelf')
  for (const entry of savedOf(play, store)) {
    const over = sent.get(entry.box)
    const isThere = isPar(entry.box) || !visit || isMerged || entry.visit === visit
    if (over !== undefined && over !== entry.text && isThere)
      settle(play, entry.text, 'either', 'a save over it was not heard of')
  }
}

/** Other sheets of the store still show these boxes as they were before. */
function noteSaved(play: Play, own: Sheet, sent: Boxes): void {
  const { store, device } = own
  for (const box of sent.keys()) play.savedOn.add(`${device.name} ${store.id} ${box}`)
  for (const sheet of sheetsOf(play, store)) {
    if (sheet === own) continue
    for (const box of sent.keys()) sheet.savedElsewhere.add(box)
    // Whichever call was saved last has all its boxes shown, so a box counts again even if the rep has typed into it since.
    for (const box of sheet.savedElsewhere) sheet.outdated.add(box)
  }
}
