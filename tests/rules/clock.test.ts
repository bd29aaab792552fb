import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hearClock, momentNow, rnTrueNow, whenDone } from '../../public/data/clock.ts'
import { rnAwaitsInk, type Job } from '../../public/data/outbox.ts'
import { redate } from '../../public/data/redate.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const minute = 60_000
const day = 1440 * minute
const at = (moment: string) => Date.parse(`2026-${moment}Z`)

/** Sets the device's clock. `wrong`: how far it is ahead of the true time `now`. */
const setClock = (now: number, wrong = 0) => vi.setSystemTime(now + wrong)
function hear(now: number, wrong = 0, took = 300): void {
  setClock(now, wrong)
  hearClock(new Response(null, { headers: { date: new Date(now).toUTCString() } }), Date.now() - took)
}

const morning = at('10-16T13:30')
const noon = at('10-16T18:00')
const evening = at('10-16T23:00')
const in1970 = -morning + 600 * minute

test.each([
  ['right all the time', 0, 0, noon, noon],
  ['a day behind, and still so', -day, -day, noon, noon],
  ['in 1970, and still so', in1970, in1970, noon, noon],
  ['two years ahead, and still so', 730 * day, 730 * day, noon, noon],
  // The act can have happened at any time since the last answer.
  ['a day behind, and set right since', -day, 0, morning, evening],
  ['in 1970, and set right since', in1970, 0, morning, evening],
  ['a day ahead, and set right since', day, 0, morning, evening],
  // Nobody can tell this clock from one that was right.
  ['ten minutes behind, and set right since', -10 * minute, 0, noon - 10 * minute, noon - 10 * minute],
  ['right, and set back by a little since', 0, -day, noon, noon],
  ['right, and set back since', 0, in1970, noon, noon],
])('when something was done with a clock %s', (_, then, now, from, to) => {
  hear(morning)
  setClock(noon, then)
  const made = momentNow()
  hear(evening, now)
  const found = whenDone(made)
  expect(Math.abs(found.from - from)).toBeLessThan(5000)
  expect(Math.abs(found.to - to)).toBeLessThan(5000)
})

test('what an answer has told of a wrong clock dates what was done by it, though that was set right since', () => {
  hear(morning)
  setClock(noon, in1970)
  const made = momentNow()
  hear(evening - minute, in1970)
  hear(evening)
  hear(evening + minute)
  const found = whenDone(made)
  expect(found.to).toBe(found.from)
  expect(Math.abs(found.from - noon)).toBeLessThan(5000)
})

test('what was done stays at its moment while nothing answers, though the clock is set back', () => {
  hear(morning)
  setClock(noon)
  const made = momentNow()
  setClock(noon + 10 * minute, -3 * day)
  expect(whenDone(made)).toMatchObject({ from: whenDone(made).noted, to: whenDone(made).noted })
  expect(Math.abs(whenDone(made).from - noon)).toBeLessThan(5000)
})

test('a clock that is known to be wrong tells the right time without signal, and one that was set back no earlier than the last answer', () => {
  hear(morning, -3 * day)
  setClock(noon, -3 * day)
  expect(Math.abs(rnTrueNow() - noon)).toBeLessThan(2000)
  for (const later of [0, 10 * minute]) {
    setClock(noon + later, in1970)
    expect(Math.abs(rnTrueNow() - morning - later)).toBeLessThan(2000)
  }
  // An answer that took long tells the time only roughly, so it doesn't change a clock that is right.
  hear(evening, 0, 20_000)
  hear(evening, 0, 300)
  expect(Math.abs(rnTrueNow() - evening)).toBeLessThan(2000)
})

const begun = { now: morning + 30 * minute, wrong: in1970 }
test.each([
  { clock: 'in 1970 at the last answer, and put right since', before: in1970, told: noon },
  { clock: 'a day ahead at the last answer, and put right since', before: day, told: noon },
  { clock: 'in 1970 since, and then put right', begun, told: noon },
  // Nobody can tell how long ago the last answer was.
  { clock: 'in 1970 since, and then set to before it', begun, wrong: morning - noon - 20 * minute, told: morning },
  { clock: 'a day behind, and without an answer for three', before: -day, now: noon + 3 * day, wrong: -day },
  { clock: 'right, and without an answer for two months', now: noon + 60 * day },
])('without signal the time is told by a clock that was $clock', one => {
  const { before = 0, now = noon, wrong = 0, told = now } = one
  hear(morning, before)
  for (const set of [one.begun, { now, wrong }]) {
    if (!set) continue
    setClock(set.now, set.wrong)
    rnTrueNow()
  }
  expect(Math.abs(rnTrueNow() - told)).toBeLessThan(2000)
  const made = momentNow()
  hear(now + minute, wrong)
  // The next answer settles when the act happened, whatever the device took the time for.
  const { from, to } = whenDone(made)
  expect(to).toBe(from)
  expect(Math.abs(from - now)).toBeLessThan(2000)
})

test('time never runs back after an answer, which tells whole seconds only', () => {
  hear(morning + 200, 0, 0)
  const told = [0, 300, 600, 900, 1200].map(later => {
    setClock(morning + 200 + later)
    return rnTrueNow()
  })
  expect(told).toEqual(told.toSorted((a, b) => a - b))
})

test('a call that gets its day takes its paper, ink and money along, into that day’s week, and leaves what was chosen', () => {
  const shift = { was: '2026-10-16', day: '2026-10-19', by: 3 * day, latest: at('10-19T20:00') }
  const known = { head: { visit_date: '2026-10-16' } }
  const moment = '2026-10-16T18:00:00.123456Z'
  expect(
    redate(
      {
        head: { visit_date: '2026-10-16', week_ending: '2026-10-16', updated_at: moment },
        known,
        docs: [
          {
            head: { doc_date: '2026-10-16', week_ending: '2026-10-30' },
            ink: { signed_at: '2026-10-16T22:00:00.000Z' },
          },
          { payment: { received_on: '2026-10-17', week_ending: '2026-10-16' }, ink: null },
        ],
      },
      shift,
    ),
  ).toEqual({
    head: { visit_date: '2026-10-19', week_ending: '2026-10-23', updated_at: '2026-10-19T18:00:00.123456Z' },
    known,
    docs: [
      { head: { doc_date: '2026-10-19', week_ending: '2026-10-30' }, ink: { signed_at: '2026-10-19T20:00:00.000Z' } },
      { payment: { received_on: '2026-10-17', week_ending: '2026-10-16' }, ink: null },
    ],
  })
})

test.each([
  ['in the afternoon', [13, 7], [13, 17], true],
  ['once midnight has passed', [13, 23], [14, 1], true],
  ['the next morning', [13, 17], [14, 8], false],
])('paper that nobody has signed stays on the device where the signal returns %s', (_, made, now, stays) => {
  const [at, then] = [made, now].map(([date, hour]) => new Date(2026, 9, date, hour).getTime())
  hear(then!)
  const paper = { kind: 'invoice', at, payload: { docs: [{ ink: null }] } } as unknown as Job
  expect(rnAwaitsInk(paper)).toBe(stays)
})
