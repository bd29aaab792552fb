// Weeks of two reps whose signal comes back every few days. They work the same stores from the same van, on the real pages, and have their documents
// signed there. Some of their clocks are wrong. In the end all is sent, and the database has to hold what they did.
import { aRow } from '../backend/make.ts'
import { aShop, aWorld, type Part, type World } from '../walks/store.ts'
import { acts, go, raise, send, signAndSubmit, type Rep } from '../walks/acts.ts'
import { aDevice, press, rest, shows, talk } from '../walks/hands.ts'
import type { TestSite } from '../pages/kit.ts'
import { dice, pause } from './dice.ts'
import { hurry, look, shift, waitsFor, write } from './hands.ts'
import { weatherOn } from './weather.ts'

type Store = World['store']
type Counts = Partial<Record<Part, number>>

interface Tablet extends Rep {
  /** Its rep's first name. */
  name: string
  throws: () => number
  /** The weather on its line. */
  sky: ReturnType<typeof weatherOn>
  /** In milliseconds: how much later than here its days are (`later`), and by how much its clock is wrong (`strays`). And its time zone. */
  clock: { later: number; strays: number; zone: string }
  /** When it had signal last, by its true time. */
  heardAt: number
  /** What the rep can know of the van: what was on it at the last signal, less what this tablet has sold since. */
  aboard: Counts
  /** What the Visits list has told of documents that bill something else than their call orders. */
  read: string[]
}

/** The last figure of each part, by the tablet that has written it. Where there are two, either may stand. */
type Figures = Partial<Record<Part, Record<string, number>>>

interface Call {
  store: string
  /** The true day. */
  day: string
  /** The day that its tablet took for that, and the time on its clock. */
  shown: string
  at: number
  /** The days that the database may have for it. */
  days: string[]
  /** Its day is certain: the rep has answered which one it was, or the call has been sent. */
  isSettled?: boolean
  isOpen: boolean
  /** It had ended when both tablets had signal last, so both know that. */
  isOver?: boolean
  /** The tablets that have worked on it. */
  by: Set<string>
  counted: Figures
  /** All figures that were ever counted on it. No other call has these, so they tell which one it is. */
  marks: Set<number>
  ordered: Figures
  papers: Signed[]
  billed: Counts
  /** Tablets and the parts that they have billed, as in "Rae A". */
  billedBy: Set<string>
  /**
   * The tablet whose documents reached the database, while the answer was lost. The other one has gone on with the call, and isn't told what the
   * store then signs on this one.
   */
  unheard?: string
}

/** A document, as it was signed. Where the store has signed twice for the same goods, either name in `by` may stand. */
interface Signed {
  by: string[]
  kind: string
  lines: Counts
  /** How the document has changed the stock of the van. */
  moved: Counts
  paid: number[]
}
/** A document in the database. */
type Paper = Omit<Signed, 'by'> & { by: string }

const day = 86_400_000
const prices: Counts = { A: 20, B: 5, FEW: 11 }
const minute = 60_000
/** By how much clocks are wrong. Somebody has set them wrongly, or the battery was empty, and they began anew in 1970. */
const wrongBy = [
  -10 * minute,
  10 * minute,
  -300 * minute,
  -day,
  day,
  -3 * day,
  2 * day,
  -365 * day,
  365 * day,
  -Infinity,
]
const zones = ['America/Denver', 'America/Denver', 'America/New_York', 'Asia/Tokyo']
const kindOf = (part: Part, n: number) => (n < 0 ? 'credit' : part === 'OEM' ? 'oem' : 'product')
const inShort = (call?: Call) =>
  JSON.stringify(call, (_, value) => (value instanceof Set ? [...value] : (value as unknown)))
const partsOf = (counts: Counts) => Object.entries(counts) as [Part, number][]
const inWords = (counts: Counts) =>
  partsOf(counts)
    .sort(([a], [b]) => a.localeCompare(b))
    .map(([part, n]) => `${part} ${n}`)
    .join(', ')

/** Answers how many calls there were. Throws where the database holds something else than what was done. */
export async function playWeeks(site: TestSite, seed: number, days: number): Promise<number> {
  const { backend } = site
  const throws = dice(seed)
  const log: string[] = []
  const trouble: string[] = []
  const wrong: string[] = []
  const world = await aWorld(backend, 'plain')
  const stores = [
    world.store,
    await aShop(backend, world, 'cod', 'Birch'),
    await aShop(backend, world, 'plain', 'Cedar'),
  ]
  for (const [part_no, qty] of [
    ['FEW', 3],
    ['OEM', 2000],
  ] as const)
    await aRow(backend, 'rn_stock_moves', {
      distributor_id: world.distributor_id,
      location_id: world.van.id,
      product_id: world.products[part_no]!.id,
      part_no,
      qty,
      reason: 'count',
    })
  /** What is on the van in the beginning. */
  const first = await stockOfVan()
  const start = Date.now()
  const calls: Call[] = []
  let written = 0

  async function stockOfVan(): Promise<Counts> {
    const rows = await backend.sql<{ part: Part; left: number }>(
      'select part_no as part, sum(qty)::float as left from rn_stock_moves where location_id = $1 group by 1',
      [world.van.id],
    )
    return Object.fromEntries(rows.map(({ part, left }) => [part, left]))
  }

  const people = new Set<World['rep']>()

  /** `own`: makes the dice of this tablet others than those of the other one. */
  async function aTablet(name: string, who: World['rep'], own: number): Promise<Tablet> {
    const luck = dice(seed + own)
    const clock = { later: 0, strays: 0, zone: zones[0]! }
    const device = await aDevice(site, who, trouble, async browser => {
      await hurry(browser, start, true)
      await shift(browser, clock.later, clock.strays)
      // A second tab is always open, and sends held work as well.
      await (await browser.newPage()).goto(`checkin.html?t=${world.territory.id}`)
    })
    return Object.assign(device, {
      clock,
      name,
      throws: luck,
      sky: weatherOn(device.line, dice(seed + own + 2), () => {}),
      aboard: {},
      heardAt: 0,
      read: [],
      backend,
      world,
      heard: [],
      wrong,
      people: people.add(who),
    })
  }
  /** How many of a part have to be on the van, by all that was billed. */
  const leftOf = (part: Part) => calls.reduce((left, { billed }) => left - (billed[part] ?? 0), first[part]!)
  const say = ({ name }: Tablet, what: string) => {
    log.push(`${name}: ${what}`)
  }
  const oneOf = <T>({ throws: luck }: Pick<Tablet, 'throws'>, list: readonly T[]): T =>
    list[Math.floor(luck() * list.length)]!

  /** Another morning. The page is as the rep has left it, or is loaded anew, or the browser has to start. */
  async function wakeUp(tablet: Tablet, today: number): Promise<void> {
    const luck = tablet.throws()
    const { clock } = tablet
    clock.later = (today - days) * day
    // Reps cross the country only while their clock is right.
    if (luck < 0.3 && !clock.strays) clock.zone = oneOf(tablet, zones)
    if (!clock.strays && tablet.throws() < 0.3) {
      // A clock that begins anew shows some hours after the midnight of 1970.
      clock.strays = Math.max(oneOf(tablet, wrongBy), 300 * minute - Date.now() - clock.later)
      say(tablet, `has a clock that is wrong by ${(clock.strays / day).toFixed(2)} days`)
    }
    if (luck < 0.3) await tablet.restart({ timezoneId: clock.zone })
    else await shift(tablet.page.context(), clock.later, clock.strays)
    say(tablet, `day ${today}${luck < 0.3 ? `, starts again in ${clock.zone}` : ''}`)
    if (luck > 0.6) await go(tablet, `visit.html?t=${world.territory.id}`)
    if (!today || tablet.throws() > 0.15) return
    say(tablet, 'has signal for a moment')
    await tablet.sky.turn('good')
    await pause(tablet.throws() * 1000)
    await tablet.sky.turn('away')
  }

  /** The tablet has signal, good or bad, and sends all its work. */
  async function arrive(tablet: Tablet): Promise<void> {
    const weather = oneOf(tablet, ['good', 'slow', 'rough', 'rough'] as const)
    if (tablet.clock.strays && tablet.throws() < 0.5) {
      tablet.clock.strays = 0
      await shift(tablet.page.context(), tablet.clock.later)
      say(tablet, 'has its clock set right')
    }
    await expectDays(tablet)
    say(tablet, `has signal, ${weather}`)
    await tablet.sky.turn(weather)
    await pause(tablet.throws() * 1000)
    if (tablet.throws() < 0.3) {
      say(tablet, 'loses it again')
      await tablet.sky.turn('away')
      if (tablet.throws() < 0.5) await tablet.restart({ timezoneId: tablet.clock.zone })
      await pause(200)
    }
    await tablet.sky.turn('good')
    await go(tablet, `visit.html?t=${world.territory.id}`)
    // The page asks for the day of a call that a wrong clock has dated.
    for (let i = 0; i < 5 && (await press(tablet.page, '#sendHeld')); i++)
      await talk(tablet.page, { yes: true, choice: question => dayOf(tablet, question) }, tablet.heard)
    await send(tablet)
  }

  /** The true time on a tablet. */
  const timeOn = ({ page }: Tablet) => page.evaluate(() => Date.now() - (window.strays ?? 0))

  /**
   * Notes for each call on which days the database may have it. That is its true day. If the tablet's clock was wrong, and still showed a time since
   * the last signal, nobody can notice, and it may also be the day that the tablet took for it.
   */
  async function expectDays(tablet: Tablet): Promise<void> {
    const now = await timeOn(tablet)
    for (const call of calls) {
      if (!call.by.has(tablet.name) || call.days.length) continue
      call.days = [call.day]
      if (call.at > tablet.heardAt && call.at < now) call.days.push(call.shown)
    }
  }

  /** The button to press when a page asks on which day something was. */
  function dayOf(tablet: Tablet, question: string): RegExp {
    // When a sale was doesn't matter here, because the van isn't counted.
    if (question.startsWith('When did ')) return /^(Today|\d)/
    const asked = /Which day was the call at (.+?)\? ?It is dated (\d\d)\/(\d\d)(?:\/(\d+))?/.exec(question)
    const [, store, month, date, year = '\\d+'] = asked ?? []
    const shown = new RegExp(`^${year}-${month}-${date}$`)
    const dated = calls.filter(
      one => one.by.has(tablet.name) && one.store === store && shown.test(one.shown) && !one.isSettled,
    )
    // If two calls show this date, the page asks about the one that was on another day.
    const call = dated.find(one => one.day !== one.shown) ?? dated[0]
    if (!call) return /^Open the most recent/
    call.isSettled = true
    call.days = [call.day]
    return new RegExp(call.day.replace(/^(\d+)-(\d+)-(\d+)$/, '(^|, )$2/$3(/$1)?$'))
  }

  /** After both tablets have sent their work: reads what the list tells of it, and waits until all stores can be opened without signal. */
  async function makeReady(tablet: Tablet): Promise<void> {
    await go(tablet, `visit.html?t=${world.territory.id}`)
    tablet.read.push(...(await tablet.page.locator('#fixedList li').allInnerTexts()))
    await tablet.page.locator('#warmMsg', { hasText: `${stores.length} of ${stores.length} ready` }).waitFor()
    tablet.aboard = await stockOfVan()
    tablet.heardAt = await timeOn(tablet)
    for (const call of calls) {
      if (call.by.has(tablet.name)) call.isSettled = true
      call.isOver = !call.isOpen
    }
  }

  /** Opens a store, and answers the call that shows: the store's open one, or a new one. */
  async function open(tablet: Tablet, store: Store): Promise<Call> {
    const { page, name } = tablet
    await go(tablet, `visit.html?t=${world.territory.id}&a=${store.id}`)
    const [date, at] = await page.evaluate(() => [
      new Date(Date.now() - (window.strays ?? 0)).toLocaleDateString('sv-SE'),
      Date.now(),
    ])
    const shown = Object.entries((await look(page)).boxes).flatMap(([box, n]) =>
      box.endsWith(' count') && n ? +n : [],
    )
    const own = calls.filter(call => call.store === store.name)
    let call = own.find(({ marks }) => shown.some(n => marks.has(n)))
    const left = own.find(({ isOpen, by }) => isOpen && by.has(name))
    // The sheet may not show a call that has ended. But if two tablets have worked on it, it may have ended on the other one only.
    const hasEnded = call && !call.isOpen && call.by.size < 2 && (call.isOver || call.by.has(name))
    if (call ? hasEnded : shown.length || left)
      wrong.push(`${name} opens ${store.name} on ${date}, where ${shown.join()} shows in place of ${inShort(left)}`)
    if (!call) {
      call = {
        store: store.name as string,
        day: date,
        shown: await page.locator('#visitDate').inputValue(),
        at,
        days: [],
        isOpen: true,
        by: new Set(),
        counted: {},
        marks: new Set(),
        ordered: {},
        papers: [],
        billed: {},
        billedBy: new Set(),
      }
      calls.push(call)
    }
    call.by.add(name)
    return call
  }

  /** Counts some parts, and orders them or gives them back. */
  async function count(tablet: Tablet, call: Call, parts: Part[] = ['A', 'B', 'OEM', 'FEW', 'FEW']): Promise<void> {
    const { page, name, throws: luck } = tablet
    for (let n = 1 + Math.floor(luck() * 3); n > 0; n--) {
      const part = oneOf(tablet, parts)
      const some = { A: [1, 2, 7], B: [1, 3, -1], OEM: [12], FEW: [5] }[part as string]!
      const figure = ++written
      ;(call.counted[part] ??= {})[name] = figure
      call.marks.add(figure)
      await write(page, `${part} count`, String(figure))
      await write(page, `${part} order`, String(oneOf(tablet, some)))
    }
    await note(tablet, call)
  }

  /** Notes and answers what the sheet orders. */
  async function note({ page, name }: Tablet, call: Call): Promise<Counts> {
    const boxes = Object.entries((await look(page)).boxes)
    const orders = boxes.flatMap(([box, n]) => (box.endsWith(' order') ? [[box.split(' ')[0] as Part, Number(n)]] : []))
    for (const [part, n] of orders as [Part, number][])
      if (n || call.ordered[part]) (call.ordered[part] ??= {})[name] = n
    return Object.fromEntries(orders.filter(([, n]) => n))
  }

  /** Makes documents of what is ordered, as far as the van has it, and has them signed, paid and submitted. */
  async function bill(tablet: Tablet, call: Call): Promise<void> {
    const { page, name, heard } = tablet
    let order = await note(tablet, call)
    const { FEW: few = 0 } = order
    if (partsOf(order).length) await raise(tablet, {})
    const isWarned = heard.some(words => /short/.test(words) && words.includes('FEW'))
    // The page has to warn where the van lacks some. If the call was billed before, these goods have left the van already.
    if (!call.papers.length && (isWarned ? few <= leftOf('FEW') : few && few > tablet.aboard.FEW!))
      wrong.push(`${name} sells ${few} of FEW and was ${isWarned ? '' : 'not '}warned`)
    // If the order takes more than the distributor allows (two beyond what the van has), the page refuses the invoice, and the rep orders fewer.
    for (const fewer of [Math.max(0, tablet.aboard.FEW! + 2), 0]) {
      if (!(await shows(page, '#sumInvoice:disabled'))) break
      await press(page, '#sumBack')
      await write(page, 'FEW order', String(fewer))
      order = await note(tablet, call)
      if (partsOf(order).length) await raise(tablet, {})
    }
    if (!partsOf(order).length) {
      await acts.noSale(tablet)
      call.isOpen = false
    } else if (await shows(page, '#v-held.on')) await signHere(tablet, call, order)
    else if (page.url().includes('invoice.html')) {
      const store = stores.find(one => one.name === call.store)!
      await signAndSubmit({ ...tablet, world: { ...world, store } }, {})
      for (const [part, n] of partsOf(order)) {
        // Only what no earlier document bills is new. Sales and returns count apart.
        const before = call.papers.reduce((sum, { lines: { [part]: of = 0 } }) => (of * n > 0 ? sum + of : sum), 0)
        order[part] = n > 0 ? Math.max(0, n - before) : Math.min(0, n - before)
        if (!order[part]) delete order[part]
      }
      const total = partsOf(order).reduce((sum, [part, n]) => sum + Math.max(0, n) * (prices[part] ?? 0), 0)
      noteSigned(tablet, call, order, 'Pat', store === stores[1] ? total : 0)
    } else if (
      !heard.some(words =>
        /^No signal(, and this call was opened from the copy|\. What was already raised)/.test(words),
      )
    )
      wrong.push(`no paper at ${call.store}: ${heard.slice(-2).join(' / ')}`)
  }

  /** There is signal for seconds before the store signs. Meanwhile the rep sees the documents or the list, or the page has crashed. */
  async function signalPasses(tablet: Tablet, call: Call): Promise<void> {
    const { page, throws: luck, heard, clock, heardAt } = tablet
    // If a clock is days behind, and still shows a time since the last signal, nobody can notice. Today's documents then pass for those of an earlier
    // day: they would be sent, and could only be signed with signal. They stay while the rep sees them.
    const isUnnoticed = clock.strays <= -day && (await timeOn(tablet)) + clock.strays > heardAt
    const where = isUnnoticed ? 'there' : oneOf(tablet, ['there', 'on the list', 'nowhere'] as const)
    say(tablet, `has signal before ${call.store} signs, and is ${where}`)
    if (where === 'on the list') await go(tablet, `visit.html?t=${world.territory.id}`)
    if (where === 'nowhere') await page.goto('about:blank')
    await tablet.sky.turn('good')
    await pause(luck() * 2000)
    await tablet.sky.turn('away')
    if (where === 'there') return
    await go(tablet, `visit.html?t=${world.territory.id}&a=${stores.find(({ name }) => name === call.store)!.id}`)
    if (!(await press(page, '#heldDocsLine a')))
      wrong.push(`${tablet.name} can't sign at ${call.store} any more: ${heard.slice(-3).join(' / ')}`)
    await rest(page)
  }

  /** The store signs the held documents on the tablet, and pays. */
  async function signHere(tablet: Tablet, call: Call, order: Counts): Promise<void> {
    const { page, heard } = tablet
    if (!call.unheard && tablet.throws() < 0.5) await signalPasses(tablet, call)
    const by = `Pat ${++written}`
    let paid = 0
    const sign = page.locator('#heldDocs [data-act=sign]')
    const submit = page.locator('#heldDocs [data-act=submit]')
    while (await sign.count()) {
      await sign.first().click()
      await page.locator('#hsBy').fill(by)
      if (await shows(page, '#hsAmount')) {
        paid = Number(by.slice(4)) + 0.25
        await page.locator('#hsAmount').fill(String(paid))
      }
      await page.locator('#hsPaper').click()
      // The page asks about an amount that is more than what is due.
      if ((await rest(page)).asks === 'rnConfirm') await press(page, '#rnConfYes')
      await submit.click()
      await talk(page, { yes: true }, heard)
      await submit.waitFor({ state: 'detached' })
    }
    noteSigned(tablet, call, order, by, paid)
  }

  /** `by`: who has signed. `paid`: how much money came with the invoice. */
  function noteSigned({ name, aboard }: Tablet, call: Call, order: Counts, by: string, paid: number): void {
    call.isOpen = false
    for (const kind of ['product', 'credit', 'oem']) {
      const own = partsOf(order).filter(([part, n]) => kindOf(part, n) === kind)
      if (!own.length) continue
      const moved = own.map(([part, n]): [Part, number] => [part, -n])
      for (const [part, n] of moved) aboard[part] = (aboard[part] ?? 0) + n
      const money = kind === 'product' && paid ? [paid] : []
      const lines = Object.fromEntries(own)
      // If the store has signed for the same goods on both tablets, there is one document in the end, with the money of both.
      const same = call.unheard && call.papers.find(one => one.kind === kind && inWords(one.lines) === inWords(lines))
      if (same) {
        same.by.push(by)
        same.paid.push(...money)
        continue
      }
      for (const [part, n] of own) {
        call.billed[part] = (call.billed[part] ?? 0) + n
        call.billedBy.add(`${name} ${part}`)
      }
      call.papers.push({ by: [by], kind, lines, moved: Object.fromEntries(moved), paid: money })
    }
  }

  /** A rep counts and orders at a store. Mostly the order is billed at once. */
  async function serve(tablet: Tablet, call: Call): Promise<void> {
    tablet.heard.length = 0
    await count(tablet, call)
    say(tablet, `${call.day} at ${call.store}: ${inWords(await note(tablet, call))}`)
    if (tablet.throws() < 0.2) await acts.save(tablet, { do: 'save' })
    else await bill(tablet, call)
    say(tablet, `  ${[...new Set(tablet.heard)].map(words => words.slice(0, 90)).join(' / ')}`)
  }

  /** Two reps in the same store have the same time zone. */
  async function meet(one: Tablet, other: Tablet): Promise<void> {
    if (other.clock.zone === one.clock.zone) return
    other.clock.zone = one.clock.zone
    await other.restart({ timezoneId: other.clock.zone })
  }

  /** One rep begins a call, the other opens it as well, and then both go on with it without signal. */
  async function together(): Promise<void> {
    const [one, other] = tablets
    await meet(one, other)
    const store = oneOf({ throws }, stores)
    const call = await open(one, store)
    // A call with documents was shared before, and isn't shared again.
    if (call.papers.length) return
    await count(one, call)
    await acts.save(one, { do: 'save' })
    if ((await open(other, store)) !== call) wrong.push(`${other.name} does not find the call of ${one.name}`)
    say(one, `has begun a call at ${store.name}, which ${other.name} opens, too`)
    await Promise.all(tablets.map(({ sky }) => sky.turn('away')))
    await Promise.all(tablets.map(tablet => serve(tablet, call)))
  }

  /**
   * The held documents of one tablet reach the database, and the answer is lost. The other rep goes on with the call, and may have it billed and
   * signed, too. Only then does the store sign on the first tablet.
   */
  async function unheard(one: Tablet, other: Tablet): Promise<void> {
    await meet(one, other)
    const store = oneOf({ throws }, stores)
    await one.sky.turn('away')
    const call = await open(one, store)
    if (call.papers.length) return
    one.heard.length = 0
    await count(one, call, ['A', 'B', 'OEM'])
    const order = await note(one, call)
    await raise(one, {})
    // There are no documents if the order takes more than the van has.
    if (!(await shows(one.page, '#v-held.on'))) return acts.save(one, { do: 'save' })
    await one.sky.turn('deaf')
    await press(one.page, '#heldSendNow')
    await rest(one.page)
    await one.sky.turn('away')
    // On a slow machine, the page may have given up before the documents arrived.
    const made = await one.page.evaluate(async () =>
      (await window.rnOutbox!.all()).flatMap(({ payload }) =>
        'docs' in payload ? payload.docs!.map(({ head }) => head.id) : [],
      ),
    )
    const landed = await backend.sql('select from rn_invoices where id = any ($1)', [made])
    if (!landed.length) return signHere(one, call, order)
    call.unheard = one.name
    say(one, `has made paper for ${inWords(order)} at ${store.name}, and did not hear of its landing`)
    if ((await open(other, store)) !== call) wrong.push(`${other.name} does not find the call of ${one.name}`)
    other.heard.length = 0
    if (throws() < 0.7) await count(other, call, ['A', 'B'])
    if (throws() < 0.7) await bill(other, call)
    else await acts.save(other, { do: 'save' })
    say(other, `goes on with ${inWords(await note(other, call))}: ${[...new Set(other.heard)].join(' / ')}`)
    await signHere(one, call, order)
  }

  /** Bills all open calls, with signal. */
  async function finish(tablet: Tablet): Promise<void> {
    for (const store of stores) {
      if (!calls.some(call => call.isOpen && call.store === store.name)) continue
      const call = await open(tablet, store)
      tablet.heard.length = 0
      await bill(tablet, call)
      say(tablet, `finishes ${call.day} at ${call.store}: ${tablet.heard.join(' / ')}`)
    }
  }

  /** A document as text, to compare two. */
  const paperOf = ({ kind, lines, moved, paid }: Omit<Signed, 'by'>) =>
    `${kind}: ${inWords(lines)}; moved ${inWords(moved)}; paid ${paid.toSorted((a, b) => a - b).join(' and ')}`

  /** Whether the database has found exactly these documents, with their signatures. */
  function areSigned(papers: Signed[], found: Paper[]): boolean {
    const left = [...found]
    for (const paper of papers) {
      const at = left.findIndex(one => paper.by.includes(one.by) && paperOf(one) === paperOf(paper))
      if (at < 0) return false
      left.splice(at, 1)
    }
    return !left.length
  }

  /** Notes where the database holds something else than what was done. */
  async function audit(): Promise<void> {
    const visits = await backend.sql<{
      id: string
      store: string
      day: string
      counted: Counts
      ordered: Counts
      papers: Paper[]
    }>(
      `select v.id, a.name as store, visit_date::text as day,
        (select coalesce(jsonb_object_agg(part_no, counted::float), '{}') from rn_visit_lines where visit_id = v.id) as counted,
        (select coalesce(jsonb_object_agg(part_no, ordered::float) filter (where ordered <> 0), '{}') from rn_visit_lines where visit_id = v.id) as ordered,
        (select coalesce(jsonb_agg(jsonb_build_object('kind', i.kind, 'by', case status when 'signed' then received_by end,
          'lines', (select jsonb_object_agg(part_no, qty::float) from rn_invoice_lines where invoice_id = i.id),
          'moved', (select coalesce(jsonb_object_agg(part_no, qty::float), '{}') from rn_stock_moves where invoice_id = i.id),
          'paid', array(select amount::float from rn_payments where invoice_id = i.id))), '[]')
          from rn_invoices i where i.visit_id = v.id and (status <> 'void' or exists (select from rn_invoice_lines where invoice_id = i.id))) as papers
      from rn_visits v join accounts a on a.id = v.account_id where v.distributor_id = $1`,
      [world.distributor_id],
    )
    const agrees = (figures: Figures, found: Counts) =>
      (Object.keys({ ...figures, ...found }) as Part[]).every(part =>
        Object.values(figures[part] ?? {}).includes(found[part] ?? 0),
      )
    /** Tablets and the stores of which they have to be told, as in "Rae Birch". */
    const over = new Set<string>()
    for (const call of calls) {
      const at = visits.findIndex(({ counted }) => Object.values(counted).some(n => call.marks.has(n)))
      const [visit] = at < 0 ? [] : visits.splice(at, 1)
      if (
        !visit ||
        visit.store !== call.store ||
        !call.days.includes(visit.day) ||
        !agrees(call.counted, visit.counted) ||
        !agrees(call.ordered, visit.ordered) ||
        !areSigned(call.papers, visit.papers)
      )
        wrong.push(`a call was ${inShort(call)} and is ${JSON.stringify(visit)}`)
      // Both tablets have billed the same part, and more of it than the call orders: the reps have to be told. B is left out. It may be sold on one
      // tablet and taken back on the other, and then neither document bills too much.
      for (const [part, n] of partsOf(call.billed)) {
        const both = tablets.every(({ name }) => call.billedBy.has(`${name} ${part}`))
        if (both && part !== 'B' && n > (visit?.ordered[part] ?? 0))
          for (const { name } of tablets) if ((call.unheard ?? name) === name) over.add(`${name} ${call.store}`)
      }
    }
    if (visits.length) wrong.push(`nobody made ${JSON.stringify(visits)}`)
    const last = await stockOfVan()
    for (const [part, n] of partsOf(last))
      if (n !== leftOf(part)) wrong.push(`${n} of ${part} are left on the van, and should be ${leftOf(part)}`)
    // If only one rep has worked at a store, there is nothing to tell.
    for (const { name } of stores) {
      const joint = calls.filter(({ store, by }) => store === name && by.size > 1)
      for (const tablet of tablets) {
        const told = tablet.read.find(words => words.includes(name as string))
        if (!told && over.has(`${tablet.name} ${name}`))
          wrong.push(`${tablet.name} was not told that ${name} is billed twice`)
        if (told && !joint.length) wrong.push(`${tablet.name} was told “${told}”, and there was nothing to tell`)
      }
    }
  }

  const tablets = [await aTablet('Rae', world.rep, 1), await aTablet('Moe', world.mate, 2)] as const
  try {
    for (let today = 0; today < days;) {
      await Promise.all(
        tablets.map(async tablet => {
          await wakeUp(tablet, today)
          await arrive(tablet)
        }),
      )
      if (throws() < 0.5) await finish(tablets[0])
      await Promise.all(tablets.map(makeReady))
      if (throws() < 0.5) await unheard(...(throws() < 0.5 ? tablets : ([tablets[1], tablets[0]] as const)))
      else if (throws() < 0.6) await together()
      await Promise.all(tablets.map(({ sky }) => sky.turn('away')))
      const back = Math.min(days, today + 3 + Math.floor(throws() * 3))
      await Promise.all(
        tablets.map(async tablet => {
          for (let date = today; date < back; date++) {
            if (date > today) await wakeUp(tablet, date)
            if (tablet.throws() < 0.7) await serve(tablet, await open(tablet, oneOf(tablet, stores)))
          }
        }),
      )
      today = back
    }
    await Promise.all(tablets.map(arrive))
    await Promise.all(tablets.map(makeReady))
    await audit()
    wrong.push(...trouble)
    if (wrong.length) throw new Error(wrong.join('\n'))
    return calls.length
  } catch (error) {
    for (const { name, page } of tablets) {
      log.push(`${name} waits for ${await waitsFor(page).catch(String)}`)
      log.push(`${name} shows ${page.url()}: ${await page.locator('body').innerText({ timeout: 1000 }).catch(String)}`)
    }
    throw new Error(`Seed ${seed}: ${error instanceof Error ? error.message : String(error)}\n${log.join('\n')}`, {
      cause: error,
    })
  } finally {
    for (const tablet of tablets) await tablet.close()
  }
}
