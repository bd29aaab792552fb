// Calls played at random on the visit page itself: counted, saved, reloaded, merged and thrown away, in several tabs, on two devices and on a bad
// line. What the page told the rep is written down, and in the end the database must hold just that.
import type { BrowserContext, Page } from 'playwright-core'
import { aRow } from '../backend/make.ts'
import { dist, laterVersion, version } from '../pages/built.ts'
import type { Frame } from '../pages/frame.ts'
import { aRound, type Store } from '../pages/held.ts'
import { keepsCopy } from '../pages/kit.ts'
import { dice, pause } from './dice.ts'
import {
  answer,
  clicked,
  done,
  hurry,
  hush,
  look,
  pace,
  press,
  raised,
  rest,
  waitsFor,
  write,
  type Sight,
} from './hands.ts'
import { heldThere, onFile, type Entry, type Place, type Standing } from './told.ts'
import { weatherOn, type Weather } from './weather.ts'

/** What one tab shows, and what was typed there and not saved yet, by its box. */
interface Sheet {
  store: Store
  device: Device
  visit: string | null
  typed: Map<string, string>
  /** Another tab has or had this store open, too: a store has one draft, and whichever of them wrote last has it. */
  shares: boolean
  /** Begun beside a call that was there. */
  isAnew: boolean
  /** Its call may have been merged into another one elsewhere, where it is saved from then on. */
  isMerged?: boolean
  /** What was held of its call was thrown away in another tab: it may take for saved what stands nowhere. */
  isBereft?: boolean
  /** Boxes that another sheet has saved since they were typed into: its figure is the later one when this sheet is loaded anew. */
  over: Set<string>
  /** Boxes that another sheet has saved since this one was filled, also before somebody typed into them here. */
  met: Set<string>
  /** Parts whose place on the shelf was changed there and not saved yet, and whether they stay on it. */
  marks: Map<string, boolean | 'either'>
  /** Came back from a draft just as they landed: the page may have been too early to see that, and states them anew. */
  doubtful: string[]
}
interface Tab {
  name: string
  page: Page
  device: Device
  sheet: Sheet | null
}
interface Device {
  name: string
  on: BrowserContext
  drafts: Map<string, Draft>
}
/** A document that was made, and what the rep has done with it since. */
interface Paper {
  visit: string
  signed: boolean
  submitted: boolean
  held: boolean
  /** The rep was told that a save has taken its last line off, or has said that nothing was sold. */
  empty?: boolean
}
/** Left on the device by whoever went without saving. `sure`: nobody else can have written over it. */
interface Draft {
  visit: string | null
  typed: Map<string, string>
  sure: boolean
}

const isHeld = (words: string) =>
  /^(Saved on this device|Updated the count already saved on this device)|closed on this device/.test(words)
const metElsewhere = 'another device has written there, too'
const isSent = (words: string) => /^(Saved|Completed)/.test(words) && !isHeld(words)
const isPar = (box: string) => box.endsWith(' par')
const isLine = (box: string) => box !== 'notes'
/** Joins shelves by a call, and comes off them. */
const [newParts, oldPart] = [['N1', 'N2', 'N3'], 'D1']

/** What every day's devices are updated to. */
let later = ''

/** Answers how often the rep was told that something is saved. */
export async function playVisits({ site, device: aDevice }: Frame, seed: number, steps: number): Promise<number> {
  // The line throws its own: how many requests go out is up to the machine, and the rep does the same all the same.
  const [throws, lineThrows] = [dice(seed), dice(seed + 1)]
  const below = (n: number) => Math.floor(throws() * n)
  const oneOf = <T>(list: readonly T[]): T => list[below(list.length)]!
  const chance = (share: number) => throws() < share
  const log: string[] = []
  const say = (what: string) => void log.push(what)
  const fault = (what: string): never => {
    throw new Error(what)
  }

  const update = (later ||= laterVersion())
  const { backend } = site
  const round = await aRound(backend, ['Alder', 'Birch'])
  for (const part_no of newParts) await aRow(backend, 'rn_products', { distributor_id: round.distributor, part_no })
  for (const { id } of round.stores)
    await aRow(backend, 'rn_account_settings', {
      distributor_id: round.distributor,
      account_id: id,
      account_no: '4410',
    })
  for (const { id } of round.stores)
    await aRow(backend, 'rn_account_products', {
      distributor_id: round.distributor,
      account_id: id,
      part_no: oldPart,
      sort: 9,
    })
  const now = Date.now()
  // Counts of yesterday are asked about: no day ends while this is played.
  const hour = Number(new Date(now).toLocaleTimeString('sv', { timeZone: 'America/Denver' }).slice(0, 2))
  const timezoneId = hour > 0 && hour < 23 ? 'America/Denver' : 'America/New_York'
  const devices = await Promise.all(
    ['tablet', 'phone'].map(async (name): Promise<Device> => {
      const on = await aDevice({ who: round.rep, serviceWorkers: 'allow', timezoneId })
      await hurry(on, now)
      const first = await on.newPage()
      await first.goto('install.html')
      await keepsCopy(first, pace)
      await first.close()
      return { name, on, drafts: new Map() }
    }),
  )

  /** What a save may have written though nobody heard of it. */
  const arrived = new Set<string>()
  /** Orders that it may have emptied, by call and part: no figure tells of those. */
  const blanked = new Set<string>()
  /** The call that somebody asked last to be deleted. */
  let deleted: string | null = null
  const sky = weatherOn(site.line, lineThrows, ({ method, path, body }) => {
    if (method === 'DELETE') deleted = /rn_visits\?.*\bid=eq\.([\w-]+)/.exec(path)?.[1] ?? deleted
    for (const [text] of body.toString().matchAll(/note \d+|\d+\.[27]?5|\b50\d{4}\b/g)) arrived.add(text)
  })
  const filesSky = weatherOn(site.files, dice(seed + 2), () => {})
  const turn = async (to: Weather) => {
    say(`the line is ${to}`)
    await Promise.all([sky.turn(to), filesSky.turn(to)])
  }

  // ———— what was told ————

  const entries = new Map<string, Entry>()
  /** What was told of a part's place on a shelf: by its store and its number. */
  const shelves = new Map<string, boolean | 'either'>()
  const papers = new Map<string, Paper>()
  /** Paper that a colleague has had signed: of two signatures the first one that arrives stays. */
  const colleagues = new Set<string>()
  /** All that was read after saves and raises. */
  const read: string[] = []
  /** Boxes that a device has saved, by its name, the store and the box. */
  const savedOn = new Set<string>()
  let tabs: Tab[] = []
  let [opened, told] = [0, 0]

  const settle = (text: string, fate: Entry['fate'], why: string) => {
    const entry = entries.get(text)
    if (!entry) return
    // What arrived unheard may stand, though its rep knows nothing of it, and so may what another sheet has a copy of.
    const mayStand = entry.copies > 1 || (entry.fate === 'typed' && arrived.has(text))
    Object.assign(entry, { fate: fate === 'gone' && mayStand ? 'either' : fate, why })
  }
  const savedOf = (store: Store) =>
    [...entries.values()].filter(entry => entry.store === store.id && entry.fate === 'saved')

  /** What stands on one sheet only tells best which call it is. */
  const ownFirst = (boxes: [string, string][]) =>
    boxes.sort(([, a], [, b]) => (entries.get(a)?.copies ?? 9) - (entries.get(b)?.copies ?? 9))

  /** On file or held on the device. What leaves the device is on file by then. */
  async function standing(): Promise<Standing> {
    const held = []
    for (const device of devices) {
      const { page } = tabs.find(tab => tab.device === device) ?? (await open(device))
      held.push(
        ...(await page.evaluate(async () =>
          (await window.rnOutbox!.all()).flatMap(job => (job.kind === 'visit-save' ? job.payload : [])),
        )),
      )
    }
    return heldThere(await onFile(backend, round.distributor), held)
  }

  const inBox = (all: Standing, box: string) =>
    [...all]
      .filter(([, at]) => at.some(place => place.box === box))
      .map(([text]) => text)
      .join(', ')

  function mustStand(all: Standing, store: Store, after: string): void {
    const lost = savedOf(store).filter(({ text }) => !all.has(text))
    if (lost.length)
      fault(
        `${after}: ${lost
          .map(
            ({ text, box, why, visit }) =>
              `${text} in ${box} of ${store.name} (${why}; call ${visit}) stands nowhere, only ${inBox(all, box)}`,
          )
          .join(', ')}`,
      )
  }

  /** The page has said that what the sheet held is saved: `sent` was typed before, `since` while it was saving. */
  async function heard(
    tab: Tab,
    words: string,
    sent: Map<string, string>,
    since: Map<string, string>,
    shown: Sight['boxes'],
  ): Promise<void> {
    const { store } = tab.sheet!
    const all = await standing()
    told += 1
    read.push(words)
    const isBorn = !tab.sheet!.visit
    const places = (text: string, box: string) =>
      entries.has(text) ? (all.get(text)?.filter(place => place.box === box) ?? []) : []
    // The last keys before the page had put the call together went along.
    for (const [box, text] of since) {
      if (places(text, box).length) since.delete(box)
      // Of two figures that were typed into a box meanwhile perhaps the first one only.
      const went = places(text, box).length ? text : passing.get(box)?.find(one => places(one, box).length)
      if (!went) continue
      entries.get(went)!.fate = 'typed'
      sent.set(box, went)
    }
    for (const [box, text] of since) {
      const over = savedOf(store).filter(
        entry => entry.box === box && (isPar(box) || entry.visit === tab.sheet!.visit) && !all.has(entry.text),
      )
      if (!entries.has(text) || passing.get(box)?.includes(''))
        for (const entry of over) settle(entry.text, 'gone', 'written over while it was saved')
    }
    const missing = [...sent].filter(([box, text]) => entries.get(text)?.fate === 'typed' && !places(text, box).length)
    if (missing.length)
      fault(
        `told “${words}”, but ${missing.map(([box, text]) => `${text} is not in ${box} of ${store.name}, only ${inBox(all, box)}`).join('; ')}`,
      )
    const { visit: begunOn, isMerged } = tab.sheet!
    const landedOn = () => ownFirst([...sent]).flatMap(([box, text]) => (isPar(box) ? [] : places(text, box)))[0]?.visit
    // A call that says nothing yet is told by its moment alone.
    const [newest] = await backend.sql<{ id: string }>(
      'select id from rn_visits where account_id = $1 order by updated_at desc limit 1',
      [store.id],
    )
    const latest = isSent(words) ? newest?.id : undefined
    const known = isMerged ? (landedOn() ?? latest ?? begunOn) : (begunOn ?? landedOn())
    const visit = known ?? latest ?? null
    say(`  on call ${visit}`)
    for (const [box, text] of sent) {
      // It came back with its line, untouched, and another tab has written over it.
      if (entries.has(text) && !places(text, box).length) continue
      // Or will have, once what it holds is sent.
      const { fate, why } = entries.get(text) ?? { fate: 'typed', why: '' }
      // Typed over while it was saved is typed, too.
      const isUntouched = fate !== 'typed' && !why.startsWith('typed over')
      for (const entry of savedOf(store)) {
        const isOfCall = isPar(box) || entry.visit === visit
        // What is held of a call that was merged away goes onto the other one.
        if (entry.text === text || entry.box !== box || !(isOfCall || (isMerged && isHeld(words)))) continue
        // What is held gives way to what another device sends before it.
        const isElsewhere = isHeld(words) && !entry.tab.includes(tab.device.name)
        // A box that reads as when its sheet was opened leaves what another tab has written there since.
        settle(
          entry.text,
          // Notes of two sheets that don't know of each other are joined.
          isOfCall && !isElsewhere && !isUntouched && (entry.tab === tab.name || (entries.has(text) && box !== 'notes'))
            ? 'gone'
            : 'either',
          `written over by ${text || 'nothing'}`,
        )
      }
      if (isUntouched) continue
      settle(text, 'saved', words)
      // Held while another device has written the same box: whose figure is the later one is told by the whole call, not by the box.
      const others = devices.filter(device => device !== tab.device)
      if (isHeld(words) && others.some(({ name }) => savedOn.has(`${name} ${store.id} ${box}`)))
        settle(text, 'either', metElsewhere)
      if (isHeld(words) && tab.sheet!.isBereft) settle(text, 'either', 'its line was thrown away in another tab')
      if (entries.has(text)) Object.assign(entries.get(text)!, { visit, tab: tab.name })
    }
    // Without signal a call begun anew takes the place of the one that is held for its store and day, and the rep is told.
    if (isBorn && tab.sheet!.isAnew && words.startsWith('Updated')) {
      for (const entry of savedOf(store))
        if (!isPar(entry.box) && !all.has(entry.text)) settle(entry.text, 'gone', 'its call was replaced')
    }
    for (const text of tab.sheet!.doubtful) {
      const { box, fate } = entries.get(text)!
      if (!all.has(text)) continue
      if (fate === 'gone') settle(text, 'either', 'stated anew')
      for (const entry of savedOf(store))
        if (entry.box === box && !all.has(entry.text)) settle(entry.text, 'either', `perhaps ${text} by now`)
    }
    savedAgain(store, shown)
    // Whatever is saved after the typing wins over a draft of the same store.
    for (const { drafts } of devices) forget(drafts, store, 'either', 'saved since')
    for (const [part, stays] of tab.sheet!.marks) shelves.set(`${store.id} ${part}`, stays)
    writtenOver(tab.sheet!, [...sent.keys()])
    // Held, and without a figure that would tell it: what is typed next is for that call, not for a new one.
    const shares = tab.sheet!.shares || !visit
    Object.assign(tab.sheet!, { visit, typed: since, over: new Set(), met: new Set(), marks: new Map(), shares })
    mustStand(all, store, `after “${words}” in ${tab.name}`)
  }

  /** Whoever saves a sheet whose call was thrown away or merged in another tab wants what he sees. */
  function savedAgain(store: Store, shown: Sight['boxes']): void {
    for (const [box, text] of Object.entries(shown)) {
      // Where a stock level comes from, an old draft or the list, its box doesn't tell.
      if (isPar(box) && entries.get(text)?.fate === 'either')
        for (const entry of savedOf(store))
          if (entry.box === box) settle(entry.text, 'either', `perhaps ${text} by now`)
      if (['discarded', 'merged away'].includes(entries.get(text)?.why ?? ''))
        settle(text, 'either', 'saved again elsewhere')
    }
    // What was lost has no box, and comes back with its line.
    for (const { text, box, store: at, why } of entries.values())
      if (at === store.id && box.endsWith(' lost') && why === 'discarded')
        settle(text, 'either', 'saved again elsewhere')
  }

  /** A save was cut off, or refused somewhere on its way: what it writes over may stand or not. */
  function unheard(sheet: Sheet, sent: Map<string, string>, shown: Sight['boxes'], words = ''): void {
    const { store, visit, marks, isAnew, isMerged, device } = sheet
    savedAgain(store, shown)
    writtenOver(sheet, [...sent.keys()])
    if (isAnew && !visit)
      for (const { text, box, tab } of savedOf(store))
        if (!isPar(box) && tab.includes(device.name)) settle(text, 'either', 'its call was perhaps replaced')
    for (const part of marks.keys()) shelves.set(`${store.id} ${part}`, 'either')
    for (const [box, text] of sent) {
      arrived.add(text)
      if (!text) blanked.add(`${visit} ${box}`)
    }
    // The call is on file: another device may write over it before this sheet's shelf is saved, too.
    if (words.startsWith('Visit saved, but'))
      for (const [box, text] of sent) if (!isPar(box)) settle(text, 'either', 'saved without its shelf')
    for (const entry of savedOf(store)) {
      const over = sent.get(entry.box)
      const isThere = isPar(entry.box) || !visit || isMerged || entry.visit === visit
      if (over !== undefined && over !== entry.text && isThere)
        settle(entry.text, 'either', 'a save over it was not heard of')
    }
  }

  function forget(drafts: Device['drafts'], store: Store, fate: 'gone' | 'either', why: string): void {
    for (const text of drafts.get(store.id)?.typed.values() ?? [])
      if (entries.get(text)?.fate === 'typed') settle(text, fate, why)
    drafts.delete(store.id)
  }

  /** A store has one draft on a device. Of the one whose place another takes only the boxes that were emptied may come back. */
  function giveWay(drafts: Device['drafts'], store: Store): void {
    const left = drafts.get(store.id)
    const emptied = new Map([...(left?.typed ?? [])].filter(([, text]) => !text))
    forget(drafts, store, 'either', 'another draft took its place')
    if (emptied.size) drafts.set(store.id, { visit: left!.visit, typed: emptied, sure: false })
  }

  /** Others have the same boxes in hand. */
  function writtenOver(own: Sheet, boxes: string[]): void {
    for (const box of boxes) savedOn.add(`${own.device.name} ${own.store.id} ${box}`)
    for (const { sheet } of tabs)
      if (sheet && sheet !== own && sheet.store === own.store) {
        for (const box of boxes) sheet.met.add(box)
        // Which of two figures is the later one is told by the whole call.
        for (const box of sheet.met) sheet.over.add(box)
      }
  }

  /** A sheet is left as it is: what was typed there stays on the device. */
  function leave(tab: Tab): void {
    const {
      sheet,
      device: { drafts },
    } = tab
    tab.sheet = null
    for (const box of sheet?.over ?? []) {
      const text = sheet!.typed.get(box)
      if (text && entries.get(text)?.fate === 'typed') settle(text, 'either', 'another sheet has saved that box since')
    }
    for (const part of sheet?.marks.keys() ?? []) shelves.set(`${sheet!.store.id} ${part}`, 'either')
    if (!sheet?.typed.size) return
    giveWay(drafts, sheet.store)
    // Notes alone are not looked for.
    drafts.set(sheet.store.id, {
      visit: sheet.isMerged ? null : sheet.visit,
      typed: new Map([...(drafts.get(sheet.store.id)?.typed ?? []), ...sheet.typed]),
      sure: !sheet.shares && !sheet.isMerged && [...sheet.typed.keys()].some(isLine),
    })
  }

  // ———— what a rep does ————

  async function open(device = oneOf(devices)): Promise<Tab> {
    const page = await device.on.newPage()
    page.on('dialog', dialog => void dialog.accept().catch(() => {}))
    const tab = { name: `tab ${++opened} (${device.name})`, page, device, sheet: null }
    tabs.push(tab)
    say(`${tab.name} opens`)
    await page.goto(`visit.html?t=${round.territory}`)
    // The device's first page has no copy yet to say who has signed in. With signal it comes by itself.
    while (
      !(await page
        .locator('.view.on')
        .waitFor({ timeout: 5000 })
        .then(
          () => true,
          () => false,
        ))
    )
      await turn('good')
    await done(page)
    return tab
  }

  async function close(tab: Tab): Promise<void> {
    say(`${tab.name} is closed`)
    // The last quarter of a second may be lost with a tab.
    await rest(400)
    tabs = tabs.filter(other => other !== tab)
    leave(tab)
    await tab.page.close()
  }

  const besideOn = (device: Device, store: Store): Sheet[] =>
    tabs.flatMap(({ device: its, sheet }) => (its === device && sheet?.store === store ? [sheet] : []))

  /** No figure tells of a box that somebody emptied elsewhere. */
  function bringEmptied(
    typed: Sheet['typed'],
    shown: Sight['boxes'],
    left: (Pick<Sheet, 'typed'> | undefined)[],
  ): void {
    for (const one of left)
      for (const [box, text] of one?.typed ?? []) if (!text && !shown[box] && !typed.has(box)) typed.set(box, '')
  }

  /** A sheet shows. Says what it holds, and looks for what was left there. */
  async function arrive(tab: Tab, sight: Sight, isFresh = false, isAnew = isFresh): Promise<void> {
    const store = round.stores.find(({ name }) => name === sight.store)!
    const texts = Object.entries(sight.boxes).filter(([, text]) => entries.has(text))
    const doubtful: string[] = []
    // A save that nobody heard of has landed, or is held: the rep sees it as saved.
    if (texts.some(([, text]) => entries.get(text)!.fate !== 'saved')) {
      const all = await standing()
      for (const [box, text] of texts) {
        const [place] = all.get(text) ?? []
        // What is nowhere else and shows has come from a draft, and goes with the next save, or from an old copy without signal. A stock level
        // may be what the list knew last.
        const isBack = sight.sheet.startsWith('Restored') && !isPar(box) && !sight.state.includes('No signal')
        if (!place && isBack && entries.get(text)!.fate === 'either') settle(text, 'typed', 'offered back')
        if (!place || entries.get(text)!.fate !== 'typed') continue
        settle(text, 'saved', 'found saved')
        if (sight.sheet.startsWith('Restored')) doubtful.push(text)
        Object.assign(entries.get(text)!, { visit: isPar(place.box) && !place.held ? null : place.visit })
      }
    }
    const visit =
      ownFirst(texts)
        .map(([box, text]) => (isPar(box) ? null : entries.get(text)!))
        .find(entry => entry?.fate === 'saved' || entry?.why === metElsewhere)?.visit ?? null
    // A stock level may have landed with its call, but not on the shelf: whoever finds it there has not typed it.
    const isTyped = ([box, text]: [string, string]) =>
      entries.get(text)!.fate === 'typed' && (!isPar(box) || sight.sheet.startsWith('Restored'))
    const typed = new Map(texts.filter(isTyped))
    // A draft brings whole lines back.
    const cameBack = ([, text]: [string, string]) =>
      sight.sheet.startsWith('Restored') && entries.get(text)!.fate === 'either'
    const parts = texts.filter(one => typed.has(one[0]) || cameBack(one)).map(([box]) => box.split(' ')[0]!)
    const laid = Object.entries(sight.boxes).filter(
      ([box]) => typed.has(box) || (isLine(box) && !isPar(box) && parts.includes(box.split(' ')[0]!)),
    )
    const { drafts } = tab.device
    const beside = besideOn(tab.device, store).filter(sheet => sheet !== tab.sheet)
    for (const other of beside) other.shares = true
    tab.sheet = {
      store,
      device: tab.device,
      visit,
      typed: new Map(laid),
      shares: beside.length > 0,
      isAnew,
      over: new Set(),
      met: new Set(),
      marks: new Map(),
      doubtful,
    }
    // It may stand on the sheet of another tab, too. Whoever saves both has two calls, as he sees on the list.
    const both = new Set([...typed.values(), ...(sight.boxes.notes?.split('\n') ?? [])])
    for (const other of beside)
      for (const text of new Set(other.typed.values())) if (text && both.has(text)) entries.get(text)!.copies += 1
    // The store's draft, which may be another tab's, brings the boxes back that were emptied there.
    if (sight.sheet.startsWith('Restored')) {
      bringEmptied(tab.sheet.typed, sight.boxes, [...beside, drafts.get(store.id)])
      // Also where another device has saved since, and no draft is reckoned with any more.
      for (const { box, tab: by } of savedOf(store))
        if (
          / (count|order)$/.test(box) &&
          by.includes(tab.device.name) &&
          !sight.boxes[box] &&
          !tab.sheet.typed.has(box)
        )
          tab.sheet.typed.set(box, '')
    }
    say(`  ${store.name}: ${texts.map(entry => entry.join(' ')).join(', ') || 'nothing'} ${sight.sheet}`)
    const draft = drafts.get(store.id)
    if (isFresh) {
      if (typed.size) fault(`a new call shows what was thrown away: ${[...typed].join(', ')}`)
      return forget(drafts, store, 'gone', 'started anew')
    }
    if (!draft) return
    // Where boxes were emptied alone no figure on the sheet tells whose call it is.
    if (sight.sheet.startsWith('Restored') && !typed.size) tab.sheet.visit ??= draft.visit
    const own = [...draft.typed].filter(([, text]) => entries.get(text)?.fate === 'typed')
    if (own.some(([box, text]) => sight.boxes[box] === text)) {
      // Where another sheet has written into the line since, its figures are the later ones.
      const isLater = (box: string) =>
        Object.entries(sight.boxes).some(
          ([other, text]) =>
            other.split(' ')[0] === box.split(' ')[0] &&
            ['saved', 'either'].includes(entries.get(text)?.fate ?? '') &&
            draft.typed.get(other) !== text,
        )
      const all = await standing()
      const lost = own.filter(
        ([box, text]) => isLine(box) && sight.boxes[box] !== text && !isLater(box) && !all.has(text),
      )
      if (draft.sure && lost.length)
        fault(`only a part of what was typed on ${store.name} came back: ${lost.join(', ')} is missing`)
      tab.sheet.visit ??= draft.visit
      // An emptied box comes back empty. A stock level may show because its call has it, though another tab's draft took this one's place.
      for (const [box, text] of draft.typed)
        if (sight.boxes[box] === text && (draft.sure || !isPar(box))) tab.sheet.typed.set(box, text)
      drafts.delete(store.id)
    } else if (draft.sure && draft.visit === visit && !sight.state.includes('No signal')) {
      const all = await standing()
      const lost = own.filter(([box, text]) => isLine(box) && !all.has(text))
      if (lost.length) fault(`${lost.join(', ')} was typed on ${store.name}, never saved, and is not offered`)
    }
  }

  async function openStore(tab: Tab): Promise<void> {
    const store = oneOf(round.stores)
    // A device's first page may have been opened without signal.
    if (!(await tab.page.locator(`#pickRows tr.click[data-account="${store.id}"]`).count())) return reload(tab)
    const anew = tab.page.locator(`#pickRows [data-new="${store.id}"]`)
    const isFresh = chance(0.15) && (await anew.count()) > 0
    say(`${tab.name} opens ${store.name}${isFresh ? ' anew' : ''}`)
    await hush(tab.page)
    if (!isFresh) await press(tab.page, `#pickRows tr[data-account="${store.id}"] td:nth-child(2)`)
    // The call beside which it would begin may have ended by now, and the list is drawn again.
    else if (!(await clicked(anew))) return say('  which is not offered any more')
    const sight = await done(tab.page)
    // What was typed there and never saved makes way.
    if (sight.confirms) await press(tab.page, '#rnConfYes')
    await shown(tab, sight.confirms ? await done(tab.page) : sight, isFresh)
  }

  /** A store was asked for: its call shows, or a question which one is meant. */
  async function shown(tab: Tab, sight: Sight, isFresh = false): Promise<void> {
    if (!sight.question) return sight.view === 'sheet' ? arrive(tab, sight, isFresh) : say(`  ${sight.list}`)
    const store = round.stores.find(({ name }) => sight.question.startsWith(name))!
    const choice = oneOf(sight.answers)
    say(`  ${sight.question}: ${choice}`)
    const before = savedOf(store)
    const draft = tab.device.drafts.get(store.id)
    // What was typed on a new call waits for that one, and a new call takes the place of what was typed on another, as the question says.
    if (draft && (draft.visit ? /^Start/ : /^(Open|Merge)/).test(choice)) draft.sure = false
    await answer(tab.page, choice)
    const after = await done(tab.page)
    if (choice.startsWith('Merge')) await merged(tab.device, store, before, after.sheet || after.list)
    if (after.view === 'sheet') await arrive(tab, after, false, choice.startsWith('Start a new'))
  }

  /** Of two figures for a part the newer call's stands. Nothing else may go. */
  async function merged(device: Device, store: Store, before: Entry[], words: string): Promise<void> {
    // All that is carried across is saved from here.
    for (const { box } of before) savedOn.add(`${device.name} ${store.id} ${box}`)
    for (const { sheet } of tabs) if (sheet?.store === store) sheet.isMerged = true
    // What was typed on one of the calls may have landed unheard before.
    for (const { drafts } of devices) if (drafts.has(store.id)) drafts.get(store.id)!.sure = false
    const all = await standing()
    const stands = (text: string): Place | undefined => all.get(text)?.[0]
    const isThere = (part: string) =>
      [...all].some(
        ([text, at]) =>
          entries.get(text)?.store === store.id && at.some(({ box }) => !isPar(box) && box.startsWith(`${part} `)),
      )
    for (const entry of before) {
      const place = stands(entry.text)
      if (place && !isPar(entry.box)) entry.visit = place.visit
      else if (!place && /Merged|may not be merged/.test(words) && isThere(entry.box.split(' ')[0]!))
        settle(entry.text, 'gone', 'merged away')
    }
    mustStand(all, store, `after “${words}”`)
  }

  /** What boxes held for a moment while somebody typed last: a save may have met them so. */
  const passing = new Map<string, string[]>()
  let written = 0
  /** Each kind of figure in a range of its own, so that nothing reckoned from them is taken for typed. */
  const figures: Record<string, () => string> = {
    count: () => `${written}.25`,
    par: () => `${written}.75`,
    order: () => String(100_000 + written),
    notes: () => `note ${written}`,
  }

  function overtyped(last: string | undefined, text: string): void {
    if (last !== undefined && last !== text && entries.get(last)?.fate === 'typed')
      settle(last, 'gone', `typed over by ${text || 'nothing'}`)
  }

  async function type(tab: Tab): Promise<Map<string, string>> {
    const shown = (await look(tab.page)).boxes
    const { store, typed } = tab.sheet!
    const now = new Map<string, string>()
    passing.clear()
    const added = newParts.filter(part => `${part} order` in shown)
    for (let n = 1 + below(3); n > 0; n--) {
      const column = oneOf(['count', 'count', 'count', 'order', 'order', 'par', 'notes'])
      const part = oneOf([...store.shelf.map(({ part_no }) => part_no), ...(column === 'par' ? [] : added)])
      const box = column === 'notes' ? 'notes' : `${part} ${column}`
      written += 1
      const text = column !== 'par' && chance(0.08) ? '' : figures[column]!()
      const order = `${part} order`
      const before = (await look(tab.page)).boxes
      // On paper that somebody has signed it is fixed.
      if (!(await write(tab.page, box, text))) continue
      if (text)
        entries.set(text, {
          text,
          store: store.id,
          box,
          fate: 'typed',
          why: 'typed',
          visit: null,
          tab: tab.name,
          copies: 1,
        })
      if (now.has(box)) passing.set(box, [...(passing.get(box) ?? []), now.get(box)!])
      overtyped(now.get(box), text)
      now.set(box, text)
      // The order follows the count until somebody decides it.
      const after = (await look(tab.page)).boxes
      if (isLine(box) && column !== 'order' && after[order] !== before[order]) now.set(order, after[order]!)
    }
    say(`${tab.name} types ${[...now].map(entry => entry.join(' ')).join(', ')}`)
    giveWay(tab.device.drafts, store)
    for (const [box, text] of now) {
      tab.sheet!.over.delete(box)
      overtyped(typed.get(box), text)
      typed.set(box, text)
    }
    return now
  }

  /** A part joins the shelf, or another one comes off it, or stays after all. */
  async function changeShelf(tab: Tab): Promise<void> {
    const { page, sheet } = tab
    const { store, typed, marks } = sheet!
    const { boxes } = await look(page)
    const part = oneOf(newParts)
    if (chance(0.5) && !(`${part} order` in boxes)) {
      written += 1
      const [box, text] = [`${part} order`, figures.order!()]
      say(`${tab.name} adds ${part} ${text}`)
      await page.locator('#addPart').fill(part)
      await page.locator('#addQty').fill(text)
      await press(page, '#addBtn')
      entries.set(text, {
        text,
        store: store.id,
        box,
        fate: 'typed',
        why: 'typed',
        visit: null,
        tab: tab.name,
        copies: 1,
      })
      typed.set(box, text)
      marks.set(part, true)
    } else if (`${oldPart} count` in boxes) {
      const row = page.locator('#sheetRows tr', { hasText: oldPart })
      if (!(await row.locator('[data-drop]').count())) return
      await row.locator('[data-drop]').click()
      const stays = !(await row.evaluate(({ classList }) => classList.contains('dropped')))
      say(`${tab.name} ${stays ? 'keeps' : 'drops'} ${oldPart}`)
      // A mark that came back from a draft and is taken off again leaves what another sheet has made of the part since.
      if (!marks.delete(oldPart)) marks.set(oldPart, stays ? 'either' : false)
    }
  }

  async function save(tab: Tab): Promise<void> {
    const { page } = tab
    if (!tab.sheet!.typed.size && chance(0.8)) return
    const isSure = ({ sheet }: Tab) => !!sheet?.typed.size && !(sheet.isAnew && !sheet.visit)
    const rival = tabs.find(other => other !== tab && isSure(other))
    if (rival && isSure(tab) && chance(0.2)) return saveTogether([tab, rival])
    await hush(page)
    const sheet = tab.sheet!
    const { boxes } = await look(page)
    const sent = new Map(sheet.typed)
    say(`${tab.name} saves`)
    await page.locator('#saveVisit').click()
    const luck = throws()
    let since = new Map<string, string>()
    if (luck < 0.3) since = await type(tab).catch(() => new Map())
    else if (luck < 0.4) {
      await pause(below(40))
      unheard(sheet, sent, boxes)
      return luck < 0.35 ? reload(tab) : close(tab)
    }
    const sight = await done(page, 'sheetMsg')
    say(`  “${sight.sheet}”`)
    if (isSent(sight.sheet) || isHeld(sight.sheet)) await heard(tab, sight.sheet, sent, since, boxes)
    else unheard(sheet, sheet.typed, boxes, sight.sheet)
    await drawnAgain(tab, boxes)
    for (const [box, text] of tab.sheet!.typed) {
      const shows = (await look(page)).boxes[box]
      if (entries.has(text) && shows !== text)
        fault(`${text} was typed into ${box} of ${sheet.store.name} while it was saved, and the box shows “${shows}”`)
    }
  }

  /** After a save the sheet is drawn anew, with what has been typed on the call in another tab of the device. */
  async function drawnAgain({ page, sheet, device }: Tab, before: Sight['boxes']): Promise<void> {
    const { boxes } = await look(page)
    const { store, typed } = sheet!
    // A draft that was left for the list. Without an answer the sheet stays as it was.
    const doubtful = Object.entries(boxes).filter(
      ([box, text]) => !isPar(box) && entries.get(text)?.why === 'saved since' && before[box] !== text,
    )
    const all = doubtful.length ? await standing() : null
    for (const [, text] of doubtful) if (!all!.has(text)) settle(text, 'typed', 'offered back')
    const laid = Object.entries(boxes).filter(
      ([box, text]) => entries.get(text)?.fate === 'typed' && typed.get(box) !== text,
    )
    const parts = laid.map(([box]) => box.split(' ')[0]!)
    for (const [, text] of laid) entries.get(text)!.copies += 1
    for (const [box, text] of Object.entries(boxes))
      if (parts.includes(box.split(' ')[0]!) && !typed.has(box)) typed.set(box, text)
    bringEmptied(typed, boxes, [...besideOn(device, store), device.drafts.get(store.id)])
  }

  /** Of two figures for one box nobody can tell which one is the later. */
  async function saveTogether(both: Tab[]): Promise<void> {
    say(`${both.map(({ name }) => name).join(' and ')} save at once`)
    await Promise.all(both.map(({ page }) => hush(page)))
    const shown = await Promise.all(both.map(({ page }) => look(page)))
    const sent = both.map(({ sheet }) => new Map(sheet!.typed))
    const isOne = both[0]!.sheet!.store === both[1]!.sheet!.store
    const either = sent.flatMap(typed =>
      [...typed].flatMap(([box, text]) =>
        isOne && sent.every(other => other.has(box)) ? (entries.get(text) ?? []) : [],
      ),
    )
    for (const entry of either) Object.assign(entry, { fate: 'either', why: 'two saves at once' })
    await Promise.all(both.map(({ page }) => page.locator('#saveVisit').click()))
    const sights = await Promise.all(both.map(({ page }) => done(page, 'sheetMsg')))
    for (const [i, tab] of both.entries()) unheard(tab.sheet!, sent[i]!, shown[i]!.boxes, sights[i]!.sheet)
    for (const [i, tab] of both.entries()) {
      const words = sights[i]!.sheet
      say(`  “${words}”`)
      if (isSent(words) || isHeld(words)) await heard(tab, words, sent[i]!, new Map(), shown[i]!.boxes)
    }
    for (const [i, tab] of both.entries()) await drawnAgain(tab, shown[i]!.boxes)
    for (const entry of either) Object.assign(entry, { fate: 'either', why: 'two saves at once' })
  }

  async function toList(tab: Tab): Promise<void> {
    const { page } = tab
    await hush(page)
    const sent = new Map(tab.sheet!.typed)
    const { boxes } = await look(page)
    await press(page, '#crumbSheet .toPick')
    let sight = await done(page)
    if (!sight.question) {
      say(`${tab.name} goes to the list`)
      return leave(tab)
    }
    const choice = oneOf(sight.answers)
    say(`${tab.name} goes to the list: ${choice}`)
    await answer(page, choice)
    if (choice === 'Go back') return
    if (choice.startsWith('Save')) {
      sight = await done(page, 'sheetMsg')
      say(`  “${sight.sheet}”`)
      if (isSent(sight.sheet) || isHeld(sight.sheet)) await heard(tab, sight.sheet, sent, new Map(), boxes)
      else return unheard(tab.sheet!, sent, boxes, sight.sheet)
    }
    await page.locator('#v-pick.on').waitFor()
    leave(tab)
  }

  async function reload(tab: Tab): Promise<void> {
    say(`${tab.name} is loaded anew`)
    leave(tab)
    await tab.page.reload()
    await shown(tab, await done(tab.page))
  }

  async function back(tab: Tab): Promise<void> {
    say(`${tab.name} goes back`)
    leave(tab)
    await tab.page.evaluate(() => {
      history.back()
    })
    await rest(300)
    await shown(tab, await done(tab.page))
  }

  /** It goes with its call, or may have. */
  function forgetPaper(visit: string | null): void {
    for (const [id, paper] of papers) if (paper.visit === visit) papers.delete(id)
  }

  /** What was held without signal may have taken the id of another call of that store and day. */
  async function whereItStands(store: Store): Promise<void> {
    const all = await standing()
    for (const entry of savedOf(store)) {
      const places = all.get(entry.text) ?? []
      if (!isPar(entry.box) && !places.some(({ visit }) => visit === entry.visit))
        entry.visit = places[0]?.visit ?? entry.visit
    }
  }

  /** The rep was told that this call is gone, or that what was held of it is; then what it was before stands again. */
  async function thrownAway(visit: string, store: Store): Promise<void> {
    forgetPaper(visit)
    // A draft goes with the call that it was typed on, also where a tab still shows that.
    for (const { sheet } of tabs) if (sheet?.visit === visit) Object.assign(sheet, { visit: null, shares: true })
    for (const { drafts } of devices) forget(drafts, store, 'either', 'its call was discarded')
    for (const shelf of shelves.keys()) if (shelf.startsWith(store.id)) shelves.set(shelf, 'either')
    const all = await standing()
    for (const entry of entries.values()) {
      // A stock level belongs to the store.
      const isLevel = isPar(entry.box) && entry.store === store.id
      if (entry.visit !== visit && !isLevel) continue
      if (entry.fate === 'gone' && all.has(entry.text))
        settle(entry.text, 'either', 'stands again, until another device sends')
      // Another device may still show what was written over before.
      else if (['saved', 'gone'].includes(entry.fate) && !all.has(entry.text)) settle(entry.text, 'gone', 'discarded')
    }
  }

  /** It could not be done, or nobody heard that it was. */
  function notDiscarded(visit: string | null, store: Store): void {
    forgetPaper(visit)
    for (const { drafts } of devices) forget(drafts, store, 'either', 'its call was perhaps discarded')
    for (const entry of entries.values())
      if (entry.fate === 'saved' && entry.visit === visit && !isPar(entry.box))
        settle(entry.text, 'either', 'perhaps discarded')
  }

  async function cancel(tab: Tab): Promise<void> {
    const { page, sheet } = tab
    const { store, typed } = sheet!
    await hush(page)
    await press(page, '#cancelVisit')
    let sight = await done(page, 'sheetMsg pick')
    say(`${tab.name} cancels ${store.name}: ${sight.question} “${sight.sheet}”`)
    if (sight.view !== 'pick' && !sight.question && !sight.confirms) return
    if (sight.confirms) await press(page, '#rnConfYes')
    if (sight.question) {
      const choice = oneOf(sight.answers.filter(words => !words.startsWith('Open the')))
      say(`  ${choice}`)
      deleted = null
      await whereItStands(store)
      await answer(page, choice)
      if (choice === 'Go back') return
      if (choice.startsWith('Leave')) {
        await page.locator('#v-pick.on').waitFor()
        return leave(tab)
      }
      sight = await done(page, 'sheetMsg pickMsg')
      say(`  “${sight.sheet}${sight.list}”`)
      // Another tab may have written all that stands on it.
      const visit = sheet!.visit ?? deleted
      if (!sight.list.startsWith('Discarded')) return notDiscarded(visit, store)
      if (visit) await thrownAway(visit, store)
    }
    await page.locator('#v-pick.on').waitFor()
    for (const text of typed.values()) if (entries.get(text)?.fate === 'typed') settle(text, 'gone', 'discarded')
    tab.sheet = null
  }

  async function noSale(tab: Tab): Promise<void> {
    const { page, sheet } = tab
    for (const [box, text] of Object.entries((await look(page)).boxes)) {
      if (!box.endsWith(' order') || !(Number(text) > 0)) continue
      if (!(await write(page, box, ''))) return
      const last = sheet!.typed.get(box)
      if (last && entries.get(last)?.fate === 'typed') settle(last, 'gone', 'typed over')
      sheet!.typed.set(box, '')
    }
    await hush(page)
    say(`${tab.name} sold nothing`)
    await press(page, '#noSaleBtn')
    // A colleague may have had its paper signed.
    const refusal = page.locator('#sheetMsg', { hasText: "so it can't be closed as No sale" })
    await page.locator('#mLost.on').or(refusal).first().waitFor()
    if (await refusal.count()) return
    await page.locator('#lostWhy').selectOption('Store closed')
    const part = oneOf(sheet!.store.shelf).part_no
    const lost = `${part} lost`
    let instead = ''
    if (chance(0.5)) {
      written += 1
      const text = `${written}.5`
      // The call may have lost a sale before, which stands in the first row.
      instead = `${await page.locator('#lostRows [data-part]').first().inputValue()} lost`
      sheet!.typed.set(instead, '')
      await page.locator('#lostRows [data-part]').first().fill(part)
      await page.locator('#lostRows [data-qty]').first().fill(text)
      entries.set(text, {
        text,
        store: sheet!.store.id,
        box: lost,
        fate: 'typed',
        why: 'typed',
        visit: null,
        tab: tab.name,
        copies: 1,
      })
      sheet!.typed.set(lost, text)
    }
    const { boxes } = await look(page)
    await press(page, '#saveLost')
    const sight = await done(page, 'lostMsg pickMsg')
    say(`  “${sight.list}”`)
    if (sight.view !== 'pick') {
      unheard(sheet!, sheet!.typed, boxes)
      settle(sheet!.typed.get(lost) ?? '', 'either', 'perhaps lost')
      for (const box of [lost, instead]) sheet!.typed.delete(box)
      return press(page, '#lostCancel')
    }
    await heard(tab, sight.list, new Map(sheet!.typed), new Map(), boxes)
    for (const paper of papers.values()) if (paper.visit === sheet!.visit) paper.empty = true
    // What is typed on a call that was closed elsewhere is not offered on another one.
    for (const other of tabs) if (other.sheet?.store === sheet!.store) other.sheet.shares = true
    tab.sheet = null
  }

  /** The order becomes paper: here, where it is signed at once, or on the server, where the page goes to it. */
  async function invoice(tab: Tab): Promise<void> {
    const { page, sheet } = tab
    await hush(page)
    const [sent, { boxes }] = [new Map(sheet!.typed), await look(page)]
    await press(page, '#toSummary')
    let sight = await done(page, 'sum sheetMsg')
    if (sight.view !== 'sum') return say(`${tab.name} has nothing to invoice: “${sight.sheet}”`)
    // The van has to be counted first, where it would give more than the distributor allows.
    if (await page.locator('#sumInvoice').isDisabled()) {
      say(`${tab.name} may not invoice`)
      await press(page, '#sumBack')
      return page.locator('#v-sheet.on').waitFor()
    }
    await press(page, '#sumInvoice')
    sight = await raised(page)
    say(`${tab.name} invoices ${sheet!.store.name}: ${sight.view} “${sight.sheet}” “${sight.sum}”`)
    const isRaised = sight.view === 'doc'
    if (isRaised || isSent(sight.sheet) || isHeld(sight.sheet))
      await heard(tab, sight.sheet || 'Saved.', sent, new Map(), boxes)
    else unheard(sheet!, sent, boxes, `${sight.sheet}${sight.sum}`)
    if (sight.confirms) await press(page, '#rnConfNo')
    if (isRaised) {
      const id = new URL(page.url()).searchParams.get('i')!
      const [doc] = await backend.sql<{ visit: string }>('select visit_id as visit from rn_invoices where id = $1', [
        id,
      ])
      if (!papers.has(id)) papers.set(id, { visit: doc!.visit, signed: false, submitted: false, held: false })
      read.push(await page.locator('#arrive').innerText())
      leave(tab)
      await page.goto(`visit.html?t=${round.territory}`)
      await page.locator('.view.on').waitFor()
      return
    }
    if (sight.view === 'held') {
      await sign(tab)
      await press(page, '#heldBack')
    } else if (sight.view === 'sum') await press(page, '#sumBack')
    await page.locator('#v-sheet.on').waitFor()
  }

  async function sign({ name, page }: Tab): Promise<void> {
    const visit = await page.evaluate(async () => {
      const shown = document.querySelectorAll('#heldDocs article').length
      return (await window.rnOutbox!.all()).flatMap(job =>
        job.kind === 'invoice' && job.payload.docs?.length === shown
          ? [{ visit: job.payload.visitId, ids: job.payload.docs.map(({ head }) => head.id) }]
          : [],
      )
    })
    // With two calls' paper on the device the screen does not tell whose it is.
    if (visit.length !== 1) return
    const [{ visit: call, ids }] = visit as [(typeof visit)[number]]
    for (const id of ids)
      if (!papers.has(id)) papers.set(id, { visit: call, signed: false, submitted: false, held: true })
    const paper = papers.get(ids[0]!)!
    const toldNow = () =>
      page
        .waitForFunction(
          () =>
            /^(Recorded|Submitted|This device)/.exec(document.getElementById('heldDocMsg')!.textContent)?.[0] ??
            /^This device/.exec(document.getElementById('hsMsg')!.textContent)?.[0],
          null,
          { polling: 10 },
        )
        .then(words => words.jsonValue())
    if (!paper.signed && chance(0.7)) {
      await hush(page)
      await press(page, '#heldDocs [data-act=sign]')
      // Without signal its prices may never have been read.
      const question = page.locator('#rnConfYes')
      await page.locator('#hsBy').or(question).and(page.locator(':visible')).first().waitFor()
      if (await question.isVisible()) await press(page, '#rnConfYes')
      await page.locator('#hsBy').fill('Pat')
      await press(page, '#hsPaper')
      paper.signed = (await toldNow()) === 'Recorded'
      say(`${name} has it signed: ${paper.signed}`)
      if (!paper.signed) return press(page, '#hsCancel')
    }
    if (paper.signed && !paper.submitted && chance(0.6)) {
      await hush(page)
      await press(page, '#heldDocs [data-act=submit]')
      await press(page, '#rnConfYes')
      paper.submitted = (await toldNow()) === 'Submitted'
      say(`${name} submits it: ${paper.submitted}`)
    }
  }

  /** A colleague has a customer sign what was raised here. */
  async function signedElsewhere(): Promise<void> {
    const signed = await backend.sql<{ id: string; document_no: string }>(
      `update rn_invoices set signed_on_paper = true, signed_at = now() where id in (
        select id from rn_invoices where distributor_id = $1 and status = 'draft' and not signed_on_paper and signature is null limit 1)
      returning id, document_no`,
      [round.distributor],
    )
    for (const { id, document_no } of signed) {
      say(`a colleague has ${document_no} signed`)
      colleagues.add(id)
    }
  }

  async function heldWork(tab: Tab): Promise<void> {
    const { page } = tab
    await hush(page)
    const jobs = await page.evaluate(async () =>
      (await window.rnOutbox!.all()).map(({ id, kind, label }) => ({
        id,
        kind,
        visit: label.visit_id,
        account: label.account,
      })),
    )
    if (!jobs.length) return
    const job = oneOf(jobs)
    const isDiscard = chance(0.4) && job.kind === 'visit-save'
    const button = page.locator(`#heldList [data-${isDiscard ? 'discard' : 'send'}="${job.id}"]`)
    if (!(await button.count())) return
    say(`${tab.name} ${isDiscard ? 'discards' : 'sends'} the count held for ${job.account}`)
    const store = round.stores.find(({ name }) => name === job.account)!
    if (isDiscard) await whereItStands(store)
    // It may go by itself at this very moment.
    if (!(await clicked(button))) return
    if (!isDiscard) {
      await done(page, 'heldMsg pickMsg')
      return
    }
    // Its paper is asked about first.
    if (
      await page.evaluate(
        async visit =>
          (await window.rnOutbox!.all()).some(({ kind, label }) => kind === 'invoice' && label.visit_id === visit),
        job.visit,
      )
    ) {
      await press(page, '#rnConfYes')
    }
    await press(page, '#rnConfYes')
    await page.waitForFunction(async id => !(await window.rnOutbox!.get(id)), job.id)
    await thrownAway(job.visit, store)
    for (const { sheet, device } of tabs) if (sheet?.store === store && device === tab.device) sheet.isBereft = true
    // It may have been on its way just then.
    for (const entry of entries.values())
      if (entry.visit === job.visit && entry.why === 'discarded') entry.fate = 'either'
  }

  async function cancelFromList(tab: Tab): Promise<void> {
    const { page } = tab
    const button = page.locator('#openList [data-cancel]').first()
    if (!(await button.count())) return
    const visit = (await button.getAttribute('data-cancel'))!
    const account = await button.getAttribute('data-account')
    const store = round.stores.find(({ id }) => id === account)!
    await hush(page)
    // Somebody else may have ended it by now.
    if (!(await clicked(button))) return
    // What has been sent meanwhile is told there, too.
    await page.waitForFunction(
      () =>
        document.querySelector('#mAsk.on') ||
        document.getElementById('pickMsg')!.textContent.startsWith('Could not read'),
      null,
      { polling: 10 },
    )
    let sight = await done(page)
    if (!sight.question) return
    const choice = oneOf(sight.answers.filter(words => !words.startsWith('Open the')))
    say(`${tab.name} cancels call ${visit} on the list: ${choice}`)
    deleted = null
    await whereItStands(store)
    await answer(page, choice)
    if (!choice.startsWith('Discard')) return
    sight = await done(page, 'pickMsg')
    say(`  “${sight.list}” ${deleted}`)
    if (sight.list.startsWith('Discarded')) await thrownAway(visit, store)
    else notDiscarded(visit, store)
  }

  type Act = [weight: number, act: (tab: Tab) => Promise<unknown>]
  const anywhere: Act[] = [
    [2, () => turn(oneOf(['good', 'good', 'slow', 'rough', 'rough', 'silent', 'away', 'away']))],
    [2, () => rest(below(9000))],
    [0.7, reload],
    [0.8, signedElsewhere],
    [
      1.5,
      async () => {
        if (tabs.length < 4) await open()
      },
    ],
    [0.3, close],
    [
      0.2,
      async () => {
        for (const tab of tabs) await close(tab)
      },
    ],
  ]
  const onSheet: Act[] = [
    [8, type],
    [1.5, changeShelf],
    [1, invoice],
    [6, save],
    [3, toList],
    [0.5, back],
    [0.4, cancel],
    [0.4, noSale],
  ]
  const onList: Act[] = [
    [9, openStore],
    [2, heldWork],
    [0.7, cancelFromList],
  ]

  function drawn(acts: Act[]): Act[1] {
    let left = throws() * acts.reduce((sum, [weight]) => sum + weight, 0)
    return acts.find(([weight]) => (left -= weight) < 0)![1]
  }

  /** Ends the day as a rep would: with signal, and with everything sent. */
  async function finish(): Promise<void> {
    await turn('good')
    for (const tab of tabs) await close(tab)
    const last = []
    for (const device of devices) {
      const { page } = await open(device)
      for (let i = 0; !(await page.locator(`link[href^="${version(update).mark}"]`).count()); i++) {
        if (i > 20) fault('the update never came into use')
        await page.reload()
      }
      for (let i = 0; await page.evaluate(() => window.rnOutbox!.count()); i++) {
        if (i > 60) fault('some work never went')
        await rest(3000)
        const failed = page.locator('#heldList li', { hasText: /Would not send|Not signed yet/ }).locator('[data-send]')
        if (await failed.count())
          await failed
            .first()
            .click({ timeout: 2000 })
            .catch(() => {})
      }
      await rest(3000)
      last.push({ page, device })
    }
    const all = await onFile(backend, round.distributor)
    for (const store of round.stores) mustStand(all, store, 'in the end')
    const wrong = [...entries.values()].flatMap(({ text, box, fate, why, copies }) => {
      const places = all.get(text) ?? []
      if (places.length > copies) return `${text} stands ${places.length} times`
      return places.length && fate === 'gone' ? `${text} in ${box} came back (${why})` : []
    })
    if (wrong.length) fault(wrong.join('\n'))
    for (const row of await backend.sql<{ shelf: string; active: boolean }>(
      `select account_id || ' ' || part_no as shelf, active from rn_account_products where distributor_id = $1`,
      [round.distributor],
    )) {
      const stays = shelves.get(row.shelf) ?? 'either'
      if (stays !== 'either' && stays !== row.active)
        fault(`${row.shelf} was told to be ${stays ? 'on' : 'off'} the shelf`)
      shelves.delete(row.shelf)
    }
    const papersNow = await backend.sql<{
      id: string
      visit: string
      merged: string[]
      status: string
      kind: string
      signer: string | null
      inked: boolean
      lines: number
    }>(
      `select id, visit_id as visit, (select merged from rn_visits where id = visit_id), status, kind, received_by as signer, signed_at is not null as inked, (select count(*)::int from rn_invoice_lines where invoice_id = i.id) as lines
        from rn_invoices i where distributor_id = $1`,
      [round.distributor],
    )
    const docs = papersNow.filter(({ status }) => status !== 'void')
    for (const [id, { visit, signed, submitted, held, empty }] of papers) {
      // The call orders nothing of it any more.
      if (!signed && papersNow.some(one => one.id === id && one.status === 'void' && !one.lines)) continue
      // What nobody has signed for gives its order to the paper that another device has raised meanwhile.
      const others = held && !signed ? docs.filter(one => one.visit === visit) : []
      const doc = docs.find(one => one.id === id) ?? others[0]
      // Held while its call was closed without a sale elsewhere, it was never made.
      if (!doc && held && !signed && empty) continue
      if (
        !doc ||
        (!doc.lines && !empty) ||
        // It goes along where its call was merged into another one.
        (doc.visit !== visit && !doc.merged.includes(visit)) ||
        (signed && doc.signer !== 'Pat' && !colleagues.has(doc.id)) ||
        (submitted && doc.status !== 'signed')
      ) {
        fault(
          `paper ${id} of ${visit}, signed: ${signed}, submitted: ${submitted}, is on file as ${JSON.stringify(doc)}`,
        )
      }
    }
    // Without signal nobody knows what another device has raised since. What is ordered beyond signed paper goes onto more of it.
    const twice = docs
      .filter(({ id, inked }) => papers.get(id)?.held === false && !inked)
      .filter((doc, _, raised) =>
        raised.some(other => other !== doc && other.visit === doc.visit && other.kind === doc.kind),
      )
    if (twice.length) fault(`billed twice: ${JSON.stringify(twice)}`)
    // A call and its paper agree, or somebody was told.
    const apart = await backend.sql<{ visit: string; part: string; ordered: number; billed: number[] }>(
      `with paper as (select id, visit_id from rn_invoices where distributor_id = $1 and status <> 'void')
        select visit_id as visit, part_no as part, coalesce(sum(ordered), 0)::float as ordered, coalesce(array_agg(qty::float) filter (where qty <> 0), '{}') as billed
        from (select visit_id, part_no, ordered, null as qty from rn_visit_lines where visit_id in (select visit_id from paper)
          union all select visit_id, part_no, null, qty from paper join rn_invoice_lines on invoice_id = paper.id) l
        group by 1, 2`,
      [round.distributor],
    )
    const listed = await Promise.all(last.map(({ page }) => page.locator('#fixedList').innerText()))
    const unsaid = apart.filter(({ visit, part, ordered, billed }) => {
      const agrees = [...billed, billed.reduce((sum, qty) => sum + qty, 0)].includes(ordered)
      const tells = (words: string) =>
        words.includes(part) && /still says|on no document yet|were not raised again|was not raised again/.test(words)
      // Whoever left before the answer finds on the call what it still owes.
      const entry = entries.get(String(ordered))
      const isUnheard =
        entry?.why === 'found saved' ||
        (entry?.fate !== 'saved' && arrived.has(String(ordered))) ||
        (!ordered && blanked.has(`${visit} ${part} order`))
      return !agrees && !isUnheard && ![...read, ...listed].some(tells)
    })
    if (unsaid.length) fault(`call and paper differ, and nobody was told: ${JSON.stringify(unsaid)}`)
    const missing = [...shelves].filter(([, stays]) => stays === true)
    if (missing.length) fault(`never joined the shelf: ${missing.join(', ')}`)
    for (const [
      {
        page,
        device: { drafts },
      },
      store,
    ] of last.flatMap(one => round.stores.map(store => [one, store] as const))) {
      const draft = drafts.get(store.id)
      const kept = await page.evaluate(id => localStorage.getItem(`rn.draft.${id}`) ?? '', store.id)
      const lost = [...(draft?.sure ? draft.typed : [])].filter(
        ([, text]) => entries.get(text)?.fate === 'typed' && !all.has(text) && !kept.includes(text),
      )
      if (lost.length) fault(`typed on ${store.name} and offered no more: ${lost.join(', ')}`)
    }
  }

  try {
    for (let step = 0; step < steps; step++) {
      if (step === Math.floor(steps / 2)) {
        say('the application is updated')
        await site.update(update)
      }
      const tab = tabs.length ? oneOf(tabs) : await open()
      await drawn([...anywhere, ...(tab.sheet ? onSheet : onList)])(tab)
    }
    await finish()
    return told
  } catch (error) {
    for (const { name, page } of tabs) {
      say(`${name} waits for ${await waitsFor(page).catch(String)}`)
      say(`${name} shows ${page.url()}: ${await page.locator('body').innerText({ timeout: 1000 }).catch(String)}`)
    }
    throw new Error(
      `Seed ${seed}: ${error instanceof Error ? error.message : String(error)}\n${log.slice(-110).join('\n')}`,
      { cause: error },
    )
  } finally {
    await Promise.all([sky.end(), filesSky.end()])
    await site.update(dist)
    for (const { on } of devices) await on.close()
  }
}
