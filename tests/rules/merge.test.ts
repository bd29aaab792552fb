/*
 * Pins down what becomes of a call saved on one device when another device has left a different
 * state behind. A job carries its own rows and, under `known`, the state it started from; the
 * difference between the two is what was changed here, and that is laid over what stands now.
 * mergedInto is told by a flag whether the save is late, while mergedIntoNewer works out the order
 * from times. Waiting saves are folded together by withHeldSave, and afterSending supplies the
 * known state for a save that follows another.
 */
import { expect, test } from 'vitest'
import {
  afterSending,
  mergedInto,
  mergedIntoNewer,
  withHeldSave,
  withoutHeldShelf,
  type CallState,
} from '../../public/data/merge.ts'
import type { VisitJob } from '../../public/data/replay.ts'
import { inDoubt } from '../../public/data/save-rows.ts'

/**
 * Part number to counted quantity; null is a line that exists without a count.
 */
type Counts = Record<string, number | null>

/**
 * The part number doubles as the row id, so rows of the same part also match by id across the
 * states of one test.
 */
const stand = (notes: unknown, counts: Counts): CallState => ({
  head: { notes },
  rows: Object.entries(counts).map(([part_no, counted]) => ({ id: part_no, part_no, counted, ordered: null })),
})

// `now` is the outcome when this save is the newer one, `late` when it is the older; without
// `late` both must agree. Where A went from 1 to 2 here and to 3 there, the newer save leaves 2
// and the late one leaves 3. A line removed here disappears unless the other side has changed it
// and this save is late, or it was known without a count and has been counted there since.
test.each<[what: string, known: Counts, own: Counts, stands: Counts, now: Counts, late?: Counts]>([
  ['each changed a part of his own', { A: 1, B: 1 }, { A: 2, B: 1 }, { A: 1, B: 3 }, { A: 2, B: 3 }],
  ['both changed one part: the later stands', { A: 1 }, { A: 2 }, { A: 3 }, { A: 2 }, { A: 3 }],
  ['each added a part', {}, { A: 2 }, { B: 3 }, { B: 3, A: 2 }],
  ['taken off here', { A: 1, B: 1 }, { B: 1 }, { A: 1, B: 1 }, { B: 1 }],
  ['taken off here and changed there', { A: 1 }, {}, { A: 3 }, {}, { A: 3 }],
  ['its order taken off here, and counted there', { A: null }, {}, { A: 3 }, { A: 3 }],
  ['taken off there', { A: 1, B: 1 }, { A: 1, B: 2 }, { B: 1 }, { B: 2 }],
  ['taken off there and changed here', { A: 1 }, { A: 2 }, {}, { A: 2 }, {}],
])('a call worked on in two places: %s', (_, known, own, stands, now, late = now) => {
  const job = { ...stand('mine', own), parRows: [], known: { at: null, ...stand('', known) } } as unknown as VisitJob
  const lay = (isLate: boolean) => {
    const { head, rows } = mergedInto(job, stand('theirs', stands), { at: null, ...stand('theirs', stands) }, isLate)
    return [head.notes, Object.fromEntries(rows.map(({ part_no, counted }) => [part_no, counted]))]
  }
  // Neither side's notes replace the other's: both were written onto an empty text, so they are
  // joined, own notes first, whichever save is older.
  expect([lay(false), lay(true)]).toStrictEqual([
    ['mine\ntheirs', now],
    ['mine\ntheirs', late],
  ])
})

// The columns are the known notes, the own ones, those that stand there and the result. The known
// part is replaced inside the standing text: 'ring Pat' edited to 'ring Pat at 9' turns 'ring Pat,
// rear door' into 'ring Pat at 9, rear door', each on its own line. Whole lines are compared, so
// 'ring Patty' does not count as containing 'ring Pat'. inDoubt holds two texts, either of which
// may be the one that was stored.
test.each([
  ['typed on a blank call', '', 'ring Pat', 'rear door', 'ring Pat\nrear door'],
  ['went on with', 'ring Pat', 'ring Pat at 9', 'ring Pat\nrear door', 'ring Pat at 9\nrear door'],
  ['shortened', 'ring Pat at 9', 'ring Pat', 'ring Pat at 9\nrear door', 'ring Pat\nrear door'],
  ['emptied', 'ring Pat', '', 'ring Pat\nrear door', 'rear door'],
  ['landed before', 'ring Pat', 'ring Pat at 9', 'ring Pat at 9\nrear door', 'ring Pat at 9\nrear door'],
  [
    'landed before, beside what they were',
    'ring Pat',
    'ring Sam',
    'ring Sam\nring Pat\nrear door',
    'ring Sam\nrear door',
  ],
  ['changed where somebody went on with them', 'ring Pat', 'ring Sam', 'ring Patty', 'ring Sam\nring Patty'],
  ['typed as the beginning of those', '', 'ring Pat', 'ring Patty', 'ring Pat\nring Patty'],
  ['left alone', 'ring Pat', 'ring Pat', 'rear door', 'rear door'],
  ['added to, though written over there', 'ring Pat', 'rear door\nring Pat', 'ring Sam', 'rear door\nring Sam'],
  [
    'gone on with after a save without an answer',
    inDoubt('ring Pat', 'ring Pat\nring Sam'),
    'ring Pat\nring Sam\nring Sue',
    'ring Pat\nring Sam\nrear door',
    'ring Pat\nring Sam\nring Sue\nrear door',
  ],
  [
    'shortened after such a save',
    inDoubt('ring Pat', 'ring Pat\nring Sam'),
    'ring Pat',
    'ring Pat\nring Sam\nrear door',
    'ring Pat\nrear door',
  ],
  ['so added before', 'ring Pat', 'rear door\nring Pat', 'rear door\nring Sam', 'rear door\nring Sam'],
])('notes that another call has brought along stay beside those that were %s here', (_, known, own, stands, now) => {
  const there = stand(stands, {})
  // The `merged` mark says that another call was brought into this one. With it the notes come out
  // the same whether the save is late or not, hence the loop over both flags.
  Object.assign(there.head, { merged: ['another'] })
  const job = { ...stand(own, {}), parRows: [], known: { at: null, ...stand(known, {}) } } as unknown as VisitJob
  for (const isLate of [false, true])
    expect(mergedInto(job, there, { at: null, ...there }, isLate).head.notes).toBe(now)
})

test('of a stock level that two sheets hold, the one that was changed last stands', () => {
  const job = (pars: Counts, shelf?: Counts) => {
    const rows = (of: Counts) => Object.entries(of).map(([part_no, par]) => ({ part_no, par, active: true }))
    return {
      ...stand('', {}),
      parRows: rows(pars),
      ...(shelf && { known: { at: null, ...stand('', {}), shelf: rows(shelf) } }),
    } as unknown as VisitJob
  }
  const parsOf = ({ parRows }: VisitJob) => Object.fromEntries(parRows.map(({ part_no, par }) => [part_no, par]))
  // Against its known shelf this sheet left A at 1, raised B from 1 to 2 and added C. So B and C
  // are its own changes, while A carries nothing new.
  const own = job({ A: 1, B: 2, C: 3 }, { A: 1, B: 1 })
  // The held 9 survives for A, which was not changed here, and for D, which this sheet lacks; B
  // and C keep the later figures.
  expect(parsOf(withHeldSave(own, job({ A: 9, B: 9, C: 9, D: 9 })))).toEqual({ A: 9, B: 2, C: 3, D: 9 })
  // With no held level for A, the unchanged 1 is dropped instead of being sent as if it were a
  // change.
  expect(parsOf(withHeldSave(own, job({ D: 9 })))).toEqual({ B: 2, C: 3, D: 9 })
  // The other sheet's levels and this sheet's first save have been sent since, so only its later changes are left.
  expect(parsOf(withoutHeldShelf(own))).toEqual({ B: 2, C: 3 })
})

test.each<[what: string, stands: Counts, now: Counts]>([
  ['saved something else', { A: 1, C: 9 }, { A: 2, C: 9, B: 4 }],
  ['saved on top of the first', { A: 2, B: 3, C: 9 }, { A: 2, B: 4, C: 9 }],
  ['changed the same', { A: 7, C: 9 }, { A: 7, C: 9, B: 4 }],
])('a count that was held twice, and arrives after another device has %s', (_, stands, now) => {
  const job = (own: Counts, known: object) => ({ ...stand('', own), parRows: [], known }) as unknown as VisitJob
  const first = job({ A: 2, B: 3 }, { at: null, ...stand('', { A: 1 }) })
  // The first save may or may not have landed, so the known state after sending has to fit both.
  // If A still stands at 1, the 2 from the first save is laid down again; if it stands at 7,
  // somebody else changed it and the late save gives way. B becomes 4 over a missing line as well
  // as over the first save's 3.
  const { rows } = mergedInto(
    job({ A: 2, B: 4 }, afterSending(first)),
    stand('', stands),
    { at: null, ...stand('', stands) },
    true,
  )
  expect(Object.fromEntries(rows.map(({ part_no, counted }) => [part_no, counted]))).toEqual(now)
})

test('of saves that go together, those that were held are older than what another device has saved since, the last one newer', () => {
  const job = (hour: number, own: Counts, known: Counts, waited = true) => {
    const { rows } = stand('', own)
    const head = { notes: '', updated_at: `2026-10-13T0${hour}:00Z` }
    return { head, rows, parRows: [], known: { at: null, ...stand('', known) }, waited } as unknown as VisitJob
  }
  // Two sheets were held, and neither knew the other's figures.
  const held = withHeldSave(job(2, { A: 1, B: 1, C: 6 }, { A: 1, B: 1 }), job(1, { A: 2, B: 1, C: 5 }, { A: 1, B: 1 }))
  // The held pair changed A to 2 at one o'clock, and this last save changed B to 4 at four
  // o'clock. The other device saved both as 3 at three o'clock, so its A beats the held change
  // while B yields to the later one. C is unknown there and is simply added.
  const all = withHeldSave(job(4, { A: 2, B: 4, C: 6 }, { A: 2, B: 1, C: 6 }, false), held)
  const { rows } = mergedIntoNewer(all, { at: '2026-10-13T03:00Z', ...stand('', { A: 3, B: 3 }) })
  expect(Object.fromEntries(rows.map(({ part_no, counted }) => [part_no, counted]))).toEqual({ A: 3, B: 4, C: 6 })
})

test('a line that was emptied there comes back with what was changed here alone, beside the one that may be on another call', () => {
  const line = { id: 'A', part_no: 'A', counted: 1, ordered: 5 }
  const known = { at: null, head: {}, rows: [line] }
  const lay = (own: object, isLate = false) => {
    const job = { head: {}, rows: [{ ...line, ...own }], parRows: [], known } as unknown as VisitJob
    return mergedInto(job, { head: {}, rows: [] }, { at: null, head: {}, rows: [] }, isLate).rows
  }
  // Only the changed count returns; the order of 5 was not touched here, so it stays cleared. The
  // line needs a new id because the old one may already belong to a row on another call.
  const [back] = lay({ counted: 2 })
  expect(back).toMatchObject({ counted: 2, ordered: null })
  expect(back!.id).not.toBe('A')
  // A changed par_at_visit alone is not enough to bring an emptied line back.
  expect(lay({ par_at_visit: 7 })).toEqual([])
  // An older save gives way to the line that was emptied, but a lost sale stays one.
  expect(lay({ counted: 2, lost_qty: 4 }, true)).toMatchObject([{ counted: null, ordered: null, lost_qty: 4 }])
})

test('an order that was held and taken back leaves what somebody else has counted of the part', () => {
  const ordered = { id: 'A', part_no: 'A', counted: null, ordered: 5 }
  const first = { ...stand('', {}), rows: [ordered], parRows: [], known: { at: null, ...stand('', {}) } }
  const job = { ...stand('', {}), parRows: [], known: afterSending(first as unknown as VisitJob) }
  const there = { head: {}, rows: [{ ...ordered, counted: 2, ordered: 3 }] }
  // The known state after sending holds the order of 5, and its absence from the job is what tells
  // that it was taken back. That clears the order, even though 3 stands there now, but leaves the
  // count of 2, which this device never had.
  const { rows } = mergedInto(job as unknown as VisitJob, there, { at: null, ...there })
  expect(rows).toMatchObject([{ part_no: 'A', counted: 2, ordered: null }])
})

test.each<[what: string, sent: string, at: string, ahead: number, counted: number]>([
  ['older than what stands', '09:00', '09:30', 0, 6],
  ['of a device whose clock runs ahead, and older all the same', '12:00', '09:30', 3, 6],
  ['beside a state from the future, than which nothing is older', '09:00', '13:00', 0, 4],
])('a held count that arrives at ten, %s', (_, sent, at, ahead, counted) => {
  const moment = (time: string) => `2026-10-13T${time}:00Z`
  const job = {
    ...stand('', { A: 4 }),
    head: { notes: '', updated_at: moment(sent) },
    parRows: [],
    known: { at: null, ...stand('', { A: 1 }) },
    waited: true,
  } as unknown as VisitJob
  const met = { at: moment(at), ...stand('', { A: 6 }) }
  // The arrival time and the device's clock lead, in milliseconds, are passed in so that the
  // comparison does not hang on the real clock. A save stamped 12:00 by a clock three hours ahead
  // was really made at 09:00 and loses to the state of 09:30. A state stamped 13:00 lies after the
  // arrival at 10:00, so it cannot make the held save older, and the 4 stands.
  const laid = mergedIntoNewer(job, met, Date.parse(moment('10:00')), ahead * 3_600_000)
  expect(laid.rows).toMatchObject([{ part_no: 'A', counted }])
})
