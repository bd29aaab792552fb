// A walk: a random series of acts with a store's calls, on the real pages. After each act, the books of the store are checked. The same seed draws
// the same walk.
import { wrongStock } from '../backend/make.ts'
import type { TestSite } from '../pages/kit.ts'
import { dice, luckBy } from '../soak/dice.ts'
import { acts, heldOn, newsOn, play, raise, resume, send, signAndSubmit, toPast, type Act, type Rep } from './acts.ts'
import { auditor, brief, callsOf, owedOn, type Call, type Fault } from './books.ts'
import { aDevice, rest } from './hands.ts'
import { aWorld, kinds, type Kind, type Part } from './store.ts'

export interface Walk {
  /** What kind of store it is played at. */
  store: Kind
  acts: Act[]
}
interface Played {
  faults: Fault[]
  log: string[]
}
/** What comes up too seldom by chance: work without signal, second calls, a colleague, and lost answers. Some walks have much of it. */
type Leaning = 'away' | 'another' | 'mate' | 'unheard'

/**
 * A walk whose acts are drawn while it is played, because they depend on what there is. They are added to `acts`, so the walk can be played again.
 */
interface Drawn extends Walk {
  leans: Leaning[]
  next: (calls: Call[], isAway: boolean) => Act
  /** How many acts it has in the end. */
  length: number
}

/** How likely each act is, by the calls and documents that there are. Acts that aren't possible have 0. */
function weights(
  calls: Call[],
  isAway: boolean,
  { store, acts: first, leans }: Drawn,
): Partial<Record<Act['do'], number>> {
  const docs = calls.flatMap(call => call.docs).filter(({ status }) => status !== 'void')
  const on = (test: (doc: (typeof docs)[number]) => boolean, weight: number) =>
    !isAway && docs.some(test) ? weight : 0
  const open = calls.filter(({ status }) => status === 'open').length
  const withSignal = isAway ? 0 : 1
  const isSpecial = first.some(({ part }) => part === 'SPECIAL') ? withSignal : 0
  const isAsked = calls.some(({ parts }) => parts.SPECIAL?.asked) ? isSpecial : 0
  return {
    order: 8,
    save: 3,
    raise: 7,
    signSubmit: isAway ? 4 : on(({ inked }) => !inked, 5),
    sign: on(({ inked }) => !inked, 2),
    submit: on(({ inked, status }) => inked && status !== 'signed', 3),
    clear: on(({ inked }) => inked, 0.7),
    deleteDraft: on(({ status }) => status === 'draft', 1),
    void: on(({ status }) => status !== 'draft', 1),
    undo: on(({ status }) => status === 'signed', 1),
    pull: on(({ driven, status }) => driven && status === 'ordered', 3),
    carry: on(({ driven, status }) => driven && status === 'ordered', 0.7),
    past: calls.length > open ? 2 * withSignal : 0,
    another: open && store !== 'throw' ? (leans.includes('another') ? 5 : 0.5) : 0,
    merge: open > 1 ? 6 * withSignal : 0,
    price: docs.length ? 0.7 : 0,
    stock: 0.7,
    reload: 0.5,
    noSale: 0.7,
    discard: open ? 0.5 : 0,
    away: (leans.includes('away') ? 5 : 0.5) * withSignal,
    back: isAway ? 3 : 0,
    arrive: isAsked * 3,
    decline: isAsked * 0.7,
    withdraw: isAsked * 0.7,
    ask: isSpecial * 0.7,
    turnDown: isSpecial * 0.7,
  }
}

/** Acts on one of several documents. */
const numbered = ['sign', 'signSubmit', 'submit', 'clear', 'deleteDraft', 'void', 'carry']
/** Acts that send one request, so that its answer can be lost. */
const sending = ['save', 'raise', 'sign', 'signSubmit', 'submit', 'merge', 'past']
/** Acts that a colleague may do on another device. */
const onDevice = ['order', 'save', 'raise', 'sign', 'signSubmit', 'submit', 'merge', 'discard', 'deleteDraft', 'void']

/** Draws a walk. It begins with orders for two or three parts, and has to do with these mostly. */
export function aWalk(seed: number): Drawn {
  const throws = dice(seed)
  const { below, oneOf } = luckBy(throws)
  const store = throws() < 0.45 ? 'plain' : oneOf(kinds)
  const all: Part[] = [
    'A',
    'A',
    'A',
    'B',
    'B',
    'OEM',
    'OEM',
    'PROMO',
    'SPECIAL',
    'SPECIAL',
    'FEW',
    'MACHINE',
    '0470',
    '470',
  ]
  const own = Array.from({ length: 2 + below(2) }, () => oneOf(all))
  const leans = (['away', 'another', 'mate', 'unheard'] as const).filter(() => throws() < 0.3)

  function next(this: Drawn, calls: Call[], isAway: boolean): Act {
    const choices = Object.entries(weights(calls, isAway, this)) as [Act['do'], number][]
    let left = throws() * choices.reduce((sum, [, weight]) => sum + weight, 0)
    const act: Act = { do: choices.find(([, weight]) => (left -= weight) < 0)![0] }
    if (['order', 'another', 'price', 'stock'].includes(act.do)) {
      act.part = oneOf(own)
      act.n = act.do === 'stock' ? oneOf([-200, -3, 5]) : oneOf([0, 1, 2, 3, 5, 5, 2, 8, -1, -2])
      // The store can't return these parts to the distributor: the manufacturer takes them back.
      if (act.part === 'OEM') act.n = Math.abs(act.n)
    }
    if (numbered.includes(act.do)) act.n = below(2)
    const is = (name: 'no' | 'lost' | 'other' | 'mate' | 'unheard', chance: number) => {
      if (throws() < chance) act[name] = true
    }
    if (['raise', 'past'].includes(act.do)) {
      is('no', 0.15)
      is('lost', 0.5)
      if (store === 'delivered') is('other', 0.5)
    }
    if (['save', 'arrive', 'sign', 'signSubmit'].includes(act.do)) is('other', 0.5)
    if (leans.includes('mate') && onDevice.includes(act.do)) is('mate', 0.4)
    if (sending.includes(act.do) && !isAway) is('unheard', leans.includes('unheard') ? 0.4 : 0.03)
    return act
  }
  const first = own.map((part): Act => ({ do: 'order', part, n: oneOf([2, 3, 5]) }))
  return { store, acts: first, leans, next, length: first.length + 8 + below(8) }
}

export const inWords = ({ do: does, part, n, ...more }: Act): string =>
  [does, part, n, ...Object.keys(more)].filter(one => one !== undefined).join(' ')

/**
 * Does what a patient rep would in the end: makes documents from all that is ordered and not billed, and has them signed. Answers a fault if the
 * pages offer no way to do that. `tell` takes each step.
 */
async function finish(rep: Rep, tell: (words: string) => Promise<void>): Promise<Fault | null> {
  const { backend, world, heard } = rep
  const rule = 'no way to raise it'
  let before = ''
  for (let i = 0, stuck = 0; i < 12; i++) {
    const calls = await callsOf(backend, world)
    stuck = before === brief(calls) ? stuck + 1 : 0
    before = brief(calls)
    const isLeft = (call: Call) => owedOn(call).length > 0
    const open = calls.findLast(call => call.status === 'open' && isLeft(call))
    const past = calls.findLast(call => isLeft(call) && call.docs.some(({ status }) => status !== 'void'))
    const call = open ?? past
    if (!call) return null
    if (stuck === 4) return { rule, words: `${owedOn(call).join()}: ${heard.slice(-3).join(' / ')}` }
    if (open) await resume(rep, call.id)
    else if (!(await toPast(rep, call.id))) return { rule, words: 'The call is not among past visits.' }
    await raise(rep, { lost: true, other: i % 2 === 1 }, true)
    // If the order was emptied on the sheet, there is nothing to bill, and it only has to be saved.
    if (heard.at(-1)?.startsWith('Nothing is ordered yet')) await acts.save(rep, { do: 'save' })
    // The page refuses the invoice until the van has enough, so it is filled. Special orders have to be requested.
    const full = heard.findLast(words => words.includes('Invoice is refused until'))
    for (const [, part] of full?.matchAll(/(\w+) \(short/g) ?? [])
      await acts.stock(rep, { do: 'stock', part: part as Part, n: 300 })
    if (call.parts.SPECIAL) await acts.ask(rep)
    await tell(`finish: raise the ${open ? 'open' : 'past'} call`)
    await signAndSubmit(rep, {})
    await acts.submit(rep, { do: 'submit' })
    await tell('finish: sign and submit')
  }
  return { rule, words: 'Twelve presses are not enough.' }
}

/** Plays a walk, and answers the first fault for each rule that it breaks. It stops early only when the rule `until` is broken. */
export async function walk(site: TestSite, given: Walk | Drawn, until = ''): Promise<Played> {
  const { backend } = site
  const [log, trouble, faults]: [string[], string[], Fault[]] = [[], [], []]
  const world = await aWorld(backend, given.store)
  const shared = { backend, world, heard: [] as string[], wrong: [] as string[], people: new Set([world.rep]) }
  const rep: Rep = { ...(await aDevice(site, world.rep, trouble)), ...shared }
  let mate: Rep | null = null
  const audit = auditor(backend, world)
  /** Messages since the last audit. There is none while a device holds work: the books aren't complete then. */
  const unaudited: string[] = []
  /** What the lists have told already. */
  const news = new Set<string>()

  const note = (fault: Fault | null) => {
    if (!fault || faults.some(({ rule }) => rule === fault.rule)) return
    faults.push(fault)
    log.push(`  ! ${fault.rule}: ${fault.words}`)
  }
  /** Notes what came of an act, and all faults. `agreed`: the rep has said yes to all questions. */
  async function tell(words: string, agreed = true): Promise<void> {
    const isHeld = rep.isAway || (await heldOn(rep.page)) > 0 || (mate !== null && (await heldOn(mate.page)) > 0)
    // Only after such an act do these messages tell what came of it. Later they are left over.
    const now = /raise|past/.test(words) ? (await rest(rep.page)).said.join(' ') : ''
    const calls = await callsOf(backend, world)
    for (const one of isHeld ? [] : [rep, mate]) {
      const told = one ? await newsOn(one.page) : []
      shared.heard.push(...told.filter(words => !news.has(words)))
      for (const words of told) news.add(words)
    }
    const heard = [...new Set(shared.heard.splice(0))]
    unaudited.push(...heard)
    log.push(
      [words, ...heard.map(line => `      ${line}`), `    = ${brief(calls)}${isHeld ? ' (held)' : ''}`].join('\n'),
    )
    for (const found of shared.wrong.splice(0)) note({ rule: found.split(':')[0]!, words: found })
    for (const stack of trouble.splice(0)) note({ rule: 'page error', words: stack })
    if (!isHeld) for (const fault of await audit(calls, { heard: unaudited.splice(0), now, agreed })) note(fault)
  }
  const isDone = () => faults.some(({ rule }) => rule === until)

  try {
    for (let i = 0; i < ('length' in given ? given.length : given.acts.length) && !isDone(); i++) {
      const act = (given.acts[i] ??= (given as Drawn).next(await callsOf(backend, world), rep.isAway))
      if (act.mate) mate ??= { ...(await aDevice(site, world.mate, trouble)), ...shared }
      if (act.mate) shared.people.add(world.mate)
      await play(act.mate ? mate! : rep, act)
      await tell(inWords(act), !act.no)
    }
    if (isDone()) return { faults, log }
    await acts.back(rep)
    for (const one of [mate, rep]) if (one) await send(one)
    await tell('with signal')
    if (!isDone()) note(await finish(rep, tell))
    const [stock] = await wrongStock(backend)
    if (stock) note({ rule: 'stock is not its movements', words: JSON.stringify(stock) })
  } catch (error) {
    const shown = await rest(rep.page).catch(String)
    note({
      rule: 'stopped',
      words: `${error instanceof Error ? error.stack : String(error)}\n${JSON.stringify(shown)}`,
    })
  } finally {
    await Promise.all([rep.close(), mate?.close()])
  }
  return { faults, log }
}

/** The fewest acts that still break this rule. */
export async function shortened(site: TestSite, { store, acts: all }: Walk, rule: string): Promise<Walk> {
  let best = all
  for (let size = Math.ceil(all.length / 2); size >= 1; size = size === 1 ? 0 : Math.ceil(size / 2)) {
    for (let at = best.length - size; at > -size; at -= size) {
      const fewer = best.filter((_, i) => i < at || i >= at + size)
      const { faults } = await walk(site, { store, acts: fewer }, rule)
      if (faults.some(fault => fault.rule === rule)) best = fewer
    }
  }
  return { store, acts: best }
}
