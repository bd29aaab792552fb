// Calls are opened, and their sheets are held against what the rep was told before.
import { answer, clicked, done, hush, press, rest } from '../hands.ts'
import type { Place } from '../told.ts'
import { addEmptied, forgetDraft, leave } from './drafts.ts'
import {
  isIn,
  isLine,
  isPar,
  isTyped,
  rowOf,
  savedOf,
  settle,
  sheetsOf,
  textsIn,
  type Boxes,
  type Device,
  type Draft,
  type Entry,
  type Play,
  type Sheet,
  type Sight,
  type Store,
  type Tab,
} from './play.ts'
import { isOnCall, ownFirst } from './saved.ts'
import { mustStand, standing } from './standing.ts'
import { besideOn } from './tabs.ts'

/** Opens a store from the list: the call that it has, or now and then a new one. */
export async function openStore(play: Play, tab: Tab): Promise<void> {
  const { page } = tab
  const store = play.oneOf(play.round.stores)
  // The first page of a device may have been opened without signal, and has no list then.
  if (!(await page.locator(`#pickRows tr.click[data-account="${store.id}"]`).count())) return reload(play, tab)
  const anew = page.locator(`#pickRows [data-new="${store.id}"]`)
  const isAnew = play.chance(0.15) && (await anew.count()) > 0
  play.log.push(`${tab.name} opens ${store.name}${isAnew ? ' anew' : ''}`)
  await hush(page)
  if (!isAnew) await press(page, `#pickRows tr[data-account="${store.id}"] td:nth-child(2)`)
  // The button is there while the store has an open call. That may have ended by now, and the list is drawn again.
  else if (!(await clicked(anew))) return void play.log.push('  which is not offered any more')
  const sight = await done(page)
  // A new call drops the draft of the store, and the page asks before that.
  if (sight.confirms) await press(page, '#rnConfYes')
  await see(play, tab, sight.confirms ? await done(page) : sight, isAnew)
}

export async function reload(play: Play, tab: Tab): Promise<void> {
  play.log.push(`${tab.name} is loaded anew`)
  leave(play, tab)
  await tab.page.reload()
  await see(play, tab, await done(tab.page))
}

export async function goBack(play: Play, tab: Tab): Promise<void> {
  play.log.push(`${tab.name} goes back`)
  leave(play, tab)
  await tab.page.evaluate(() => {
    history.back()
  })
  await rest(300)
  await see(play, tab, await done(tab.page))
}

/** The tab shows a call, the list, or the question which of two calls is meant. `isAnew`: a new call was asked for. */
async function see(play: Play, tab: Tab, sight: Sight, isAnew = false): Promise<void> {
  if (!sight.question) {
    if (sight.view === 'sheet') await arrive(play, tab, sight, isAnew, isAnew)
    else play.log.push(`  ${sight.list}`)
    return
  }
  const store = play.round.stores.find(({ name }) => sight.question.startsWith(name))!
  const choice = play.oneOf(sight.answers)
  play.log.push(`  ${sight.question}: ${choice}`)
  const before = savedOf(play, store)
  const draft = tab.device.drafts.get(store.id)
  // What was typed on one of the calls isn't offered on the other, and a new call drops it, as the question says. The play can't always tell on
  // which one it was typed: nothing names a call that was saved on the device without a figure.
  if (draft && (!draft.visit || choice.startsWith('Start'))) draft.isSure = false
  await answer(tab.page, choice)
  const after = await done(tab.page)
  if (choice.startsWith('Merge')) await merged(play, tab.device, store, before, after.sheet || after.list)
  if (after.view === 'sheet') await arrive(play, tab, after, false, choice.startsWith('Start a new'))
}

/** Two calls of a store have become one. Where both had a figure for a part, that of the newer call stands, and nothing else may go. */
async function merged(play: Play, device: Device, store: Store, before: Entry[], words: string): Promise<void> {
  // The merge has saved all of it from this device.
  for (const { box } of before) play.savedOn.add(`${device.name} ${store.id} ${box}`)
  for (const sheet of sheetsOf(play, store)) sheet.isMerged = true
  // A save that nobody heard of may have brought what was typed on one of the calls to the database before.
  for (const { drafts } of play.devices) if (drafts.has(store.id)) drafts.get(store.id)!.isSure = false
  const all = await standing(play)
  const isOfStore = (text: string) => play.entries.get(text)?.store === store.id
  const hasLine = (part: string) =>
    [...all].some(
      ([text, places]) => isOfStore(text) && places.some(({ box }) => !isPar(box) && box.startsWith(`${part} `)),
    )
  for (const entry of before) {
    const place: Place | undefined = all.get(entry.text)?.[0]
    if (place && !isPar(entry.box)) entry.visit = place.visit
    else if (!place && /Merged|may not be merged/.test(words) && hasLine(rowOf(entry.box)))
      settle(play, entry.text, 'gone', 'merged away')
  }
  mustStand(play, all, store, `after “${words}”`)
}

/**
 * The tab shows the sheet of a call. `isAnew`: a new one, though the store had a call. `isFresh`: it was started from the list, and shows nothing
 * that was typed before.
 */
async function arrive(play: Play, tab: Tab, sight: Sight, isFresh: boolean, isAnew: boolean): Promise<void> {
  const { entries } = play
  const { device } = tab
  const store = play.round.stores.find(({ name }) => name === sight.store)!
  const isRestored = sight.sheet.startsWith('Restored')
  const texts = textsIn(sight.boxes).filter(([, text]) => entries.has(text))
  const perhapsOld = await findSaved(play, sight, texts)
  const visit =
    ownFirst(play, texts)
      .map(([box, text]) => (isPar(box) ? null : entries.get(text)!))
      .find(entry => entry && isOnCall(entry))?.visit ?? null
  // A save that was cut off may have brought a stock level to its call, and not to the shelf. Without a draft, the rep hasn't typed what shows there.
  const typed = new Map(texts.filter(([box, text]) => isTyped(play, text) && (!isPar(box) || isRestored)))
  const beside = besideOn(play, tab, store)
  for (const other of beside) other.sharesDraft = true
  tab.sheet = {
    store,
    device,
    visit,
    typed: new Map([...withLines(play, sight, texts, typed), ...typed]),
    marks: new Map(),
    sharesDraft: beside.length > 0,
    isAnew,
    savedElsewhere: new Set(),
    outdated: new Set(),
    perhapsOld,
  }
  // What also stands on the sheet of another tab is on two calls if the rep saves both. The list shows them.
  const both = new Set([...typed, ...texts.filter(([box]) => !isLine(box))].map(([, text]) => text))
  for (const other of beside)
    for (const text of new Set(other.typed.values())) if (text && both.has(text)) entries.get(text)!.copies += 1
  if (isRestored) addRestoredEmptied(play, tab, tab.sheet, sight, beside)
  play.log.push(`  ${store.name}: ${texts.map(entry => entry.join(' ')).join(', ') || 'nothing'} ${sight.sheet}`)
  const draft = device.drafts.get(store.id)
  if (isFresh) {
    if (typed.size) throw new Error(`a new call shows what was thrown away: ${[...typed].join(', ')}`)
    forgetDraft(play, device, store, 'gone', 'started anew')
  } else if (draft) await checkDraft(play, tab.sheet, sight, draft, typed)
}

/**
 * What shows may have been saved without the rep's knowledge. The rep sees it as saved from now on. Answers those of these texts that a draft has
 * brought back.
 */
async function findSaved(play: Play, sight: Sight, texts: [string, string][]): Promise<string[]> {
  const { entries } = play
  const isRestored = sight.sheet.startsWith('Restored')
  const perhapsOld: string[] = []
  if (texts.every(([, text]) => entries.get(text)!.fate === 'saved')) return perhapsOld
  const all = await standing(play)
  for (const [box, text] of texts) {
    const entry = entries.get(text)!
    const [place] = all.get(text) ?? []
    // What shows and stands nowhere has come from a draft, and the next save takes it along. Without signal it may also have come from an old copy,
    // and a stock level from the list.
    // A save that was cut off may have landed since the page was read, and replaced what shows with something that was typed later.
    const later = [...entries].slice([...entries.keys()].indexOf(text) + 1)
    const isReplaced = later.some(
      ([one, { store }]) => store === entry.store && all.get(one)?.some(at => at.box === box),
    )
    const isBack = isRestored && !isPar(box) && !isReplaced && !sight.state.includes('No signal')
    if (!place && isBack && entry.fate === 'either') settle(play, text, 'typed', 'offered back')
    if (!place || entry.fate !== 'typed') continue
    settle(play, text, 'saved', 'found saved')
    if (isRestored) perhapsOld.push(text)
    entry.visit = isPar(place.box) && !place.held ? null : place.visit
  }
  return perhapsOld
}

/** What was typed, and all other boxes of the lines that came back with a draft: a draft holds whole lines. */
function withLines({ entries }: Play, { boxes, sheet }: Sight, texts: [string, string][], typed: Boxes) {
  const cameBack = (text: string) => sheet.startsWith('Restored') && entries.get(text)!.fate === 'either'
  const rows = texts.filter(([box, text]) => typed.has(box) || cameBack(text)).map(([box]) => rowOf(box))
  return Object.entries(boxes).filter(
    ([box]) => typed.has(box) || (isLine(box) && !isPar(box) && rows.includes(rowOf(box))),
  )
}

/** The draft that the page has restored may be another tab's, and also has the boxes that were emptied there. */
function addRestoredEmptied(play: Play, { device }: Tab, { store, typed }: Sheet, { boxes }: Sight, beside: Sheet[]) {
  addEmptied(typed, boxes, [...beside, device.drafts.get(store.id)])
  // The draft may be one that the play has forgotten, because another device has saved since.
  for (const { box, tab, text } of savedOf(play, store)) {
    // The box for notes may still show what another device has written there.
    const isEmptied = isLine(box) ? / (count|order)$/.test(box) && !boxes[box] : !isIn(boxes, box, text)
    if (isEmptied && tab.includes(device.name) && !typed.has(box)) typed.set(box, '')
  }
}

/** Throws where the sheet doesn't offer again what was typed there and never saved. */
async function checkDraft(play: Play, sheet: Sheet, sight: Sight, draft: Draft, typed: Boxes): Promise<void> {
  const { store, device, visit } = sheet
  const { boxes } = sight
  // Where boxes were only emptied, no text tells which call it is.
  if (sight.sheet.startsWith('Restored') && !typed.size) sheet.visit ??= draft.visit
  const own = [...draft.typed].filter(([, text]) => isTyped(play, text))
  if (own.some(([box, text]) => isIn(boxes, box, text))) {
    const all = await standing(play)
    const lost = own.filter(
      ([box, text]) =>
        isLine(box) && boxes[box] !== text && !isWrittenSince(play, sight, draft, rowOf(box)) && !all.has(text),
    )
    if (draft.isSure && lost.length)
      throw new Error(`only a part of what was typed on ${store.name} came back: ${lost.join(', ')} is missing`)
    sheet.visit ??= draft.visit
    // Boxes that were emptied come back empty. A stock level may show because its call has it, even if another tab's draft has replaced this one.
    for (const [box, text] of draft.typed)
      if (isIn(boxes, box, text) && (draft.isSure || !isPar(box))) sheet.typed.set(box, text)
    device.drafts.delete(store.id)
  } else if (draft.isSure && draft.visit === visit && !sight.state.includes('No signal')) {
    const all = await standing(play)
    const lost = own.filter(([box, text]) => isLine(box) && !all.has(text))
    if (lost.length) throw new Error(`${lost.join(', ')} was typed on ${store.name}, never saved, and is not offered`)
  }
}

/** Whether another sheet has written into a line since the draft. Its figures are the later ones. */
const isWrittenSince = ({ entries }: Play, { boxes }: Sight, draft: Draft, row: string) =>
  Object.entries(boxes).some(
    ([box, text]) =>
      rowOf(box) === row &&
      ['saved', 'either'].includes(entries.get(text)?.fate ?? '') &&
      draft.typed.get(box) !== text,
  )
