import { describe, expect, test } from 'vitest'
import { plainOf, tableOf } from '../../public/session/workbook/paste.ts'
import { payRowsFrom, totalsOf } from '../../public/spiffs/bank/rows.ts'
import { heldNote } from '../../public/spiffs/bank/table.ts'
import { moveLabel, runRows, whoSummary } from '../../public/spiffs/move/runs.ts'
import { entriesOf } from '../../public/spiffs/org/entries.ts'
import { newPeople } from '../../public/spiffs/people/rows.ts'
import { pairsOf } from '../../public/spiffs/rings/pairs.ts'
import type { Payee, Payout } from '../../public/spiffs/state.ts'

process.env.TZ = 'America/Denver'

const names: Record<string, string> = { alder: 'Alder Ford', birch: 'Birch Auto' }
const nameOf = (account: string) => names[account] ?? '(unknown account)'

const payee = (values: Partial<Payee> = {}): Payee => ({
  account_number: '5555444433332222',
  employee_id: null,
  address: null,
  city: null,
  state: null,
  postal_code: null,
  created_at: '2025-01-01T12:00:00Z',
  source: 'manual',
  email: null,
  phone: null,
  dob: null,
  ...values,
})
const paid = (name: string, amount: number, values: Partial<Payout> = {}, person: Payee | null = payee()): Payout => ({
  id: `${name} ${amount}`,
  account_id: 'alder',
  run_id: 'run',
  employee_id: person && name,
  payee_name: name,
  payout_type: 'Spiff',
  method: 'card',
  colour: null,
  qty: 1,
  paid: amount,
  list_week: null,
  rn_account_employees: person,
  rn_spiff_runs: { week_ending: '2026-10-09' },
  ...values,
})
/** Tokens that the rep of the North territory claims back. */
const inNorth = (value: number) => ({ territory_id: 'n', colour: 'black', qty: 1, paid: value })

describe('what the bank pays', () => {
  const rowsOf = (...lines: Payout[]) =>
    payRowsFrom(lines, nameOf).map(({ deal, name, amt, method, type }) => `${deal}: ${name} ${amt} ${method} ${type}`)

  test('is a row a person, type and method, to the cent', () => {
    expect(
      rowsOf(
        paid('Bo', 0.1),
        paid('Bo', 0.2),
        paid('Bo', 4, { payout_type: 'Ford' }),
        paid('Bo', 5, { method: 'check' }),
        paid('Amy', 6.5, { account_id: 'birch' }),
        paid('Amy', -6.5, { account_id: 'birch' }),
        paid('Cy', -6.5, { account_id: 'gone' }),
        paid('Bo', 9, { method: 'cash' }),
        paid('Bo', 9, { method: null }),
      ),
    ).toEqual([
      '(unknown account): Cy -6.5 Card Spiff',
      'Alder Ford: Bo 0.3 Card Spiff',
      'Alder Ford: Bo 4 Card Ford',
      'Alder Ford: Bo 5 Check Spiff',
    ])
  })

  test('stands apart where the list of its week may have been copied without it, or another one with it', () => {
    const lines = [
      paid('Bo', 7),
      paid('Bo', 20, { list_week: '2026-10-09' }),
      paid('Cy', 5, { list_week: '2026-10-02' }),
      // Money that was taken back has no row of its own, because the bank might skip a minus.
      paid('Amy', 20, { list_week: '2026-10-09' }),
      paid('Amy', -20),
      paid('Dee', 20, { list_week: '2026-10-09' }),
      paid('Dee', 3, { list_week: '2026-10-02' }),
      paid('Dee', -5),
    ]
    const apart = (isTurnedIn: boolean) =>
      payRowsFrom(lines, nameOf, isTurnedIn).map(({ name, amt, note }) => [name, amt, note])
    const moved = ['Cy', 5, 'moved here from 10/02/2026, which is turned in']
    const corrected = [
      ['Dee', 15, ''],
      ['Dee', 3, moved[2]],
    ]
    expect(apart(true)).toEqual([['Bo', 20, ''], ['Bo', 7, 'counted after it was turned in'], moved, ...corrected])
    expect(apart(false)).toEqual([['Bo', 27, ''], moved, ...corrected])
  })

  // $20 were turned in, and $23 are due. `had`: what earlier copies have.
  test.each([
    { when: 'one copy', had: [15], rows: ['15', '8 not copied yet'] },
    { when: 'two copies', had: [20, 15], rows: ['15', '5 missing in an earlier copy', '3 not copied yet'] },
    { when: 'a copy without the payee', had: [0], rows: ['23 not copied yet'] },
    { when: 'copies with as much or more', had: [23, 30], rows: ['23'] },
    { when: 'no known copy', had: null, rows: ['20', '3 counted after it was turned in'] },
    { when: 'a copy of a week that is still open', had: [15], isOpen: true, rows: ['23'] },
    {
      when: 'a copy and a move from another week',
      had: [15],
      moved: 5,
      rows: ['20', '3 counted after it was turned in', '5 moved here from 10/02/2026, which is turned in'],
    },
    {
      when: 'a copy of all, with a move from another week',
      had: [28],
      moved: 5,
      rows: ['20', '3', '5 moved here from 10/02/2026, which is turned in'],
    },
  ])('is divided by what a copy lacks: $when', ({ had, isOpen, moved, rows }) => {
    const lines = [
      paid('Bo', 20, { list_week: '2026-10-09' }),
      paid('Bo', 3),
      paid('Bo', moved ?? 0, { list_week: '2026-10-02' }),
      paid('Bo', 4, { payout_type: 'Ford', list_week: '2026-10-09' }),
    ]
    const copied = (key: string) => (key === '["Bo","Spiff","card"]' ? had : null)
    const told = payRowsFrom(lines, nameOf, !isOpen, copied).map(({ type, amt, note }) => [
      type,
      `${amt} ${note}`.trim(),
    ])
    expect(told.filter(([type]) => type === 'Spiff').map(([, words]) => words)).toEqual(rows)
    expect(told.filter(([type]) => type === 'Ford')).toEqual([['Ford', '4']])
  })

  test('comes to the same by method and by pot, whoever is held back', () => {
    const rows = payRowsFrom(
      [
        paid('Amy', 8),
        paid('Bo', 4, { payout_type: 'Ford' }),
        paid('Cy', 1.25, { payout_type: null }, payee({ account_number: '  ' })),
        paid('Dee', 1, {}, payee({ account_number: '5.55544E+15' })),
        paid('Alder Ford', 20, { payout_type: 'Rebate', method: 'check' }, null),
      ],
      nameOf,
    )
    expect(totalsOf(rows)).toEqual({ card: 14.25, check: 20, spiff: 9, oem: 5.25, rebate: 20, all: 34.25 })
    const note = heldNote(rows).markup.replace(/<[^>]*>|\s+/g, ' ')
    expect(note).toContain('2 cannot be paid yet — no account number: Cy at Alder Ford, Dee at Alder Ford. They stay')
    expect(note).toContain('1 to be paid by check: Alder Ford.')
  })
})

test('the clipboard gets bare rows, and a table in which account numbers are text', () => {
  const rows = [
    [
      { text: 'Bo & "Ray" <2>', isText: false },
      { text: '4444333322221111', isText: true },
    ],
    [
      { text: 'Amy', isText: false },
      { text: '', isText: true },
    ],
  ]
  expect(plainOf(rows)).toBe('Bo & "Ray" <2>\t4444333322221111\nAmy\t')
  expect(tableOf(rows).markup).toMatch(
    /^<table><tr><td>Bo &amp; &quot;Ray&quot; &lt;2&gt;<\/td><td [^>]*style="mso-number-format:'\\@'">4444333322221111<\/td><\/tr><tr>.*<\/table>$/,
  )

  const formula = [['=IMPORTDATA("//a.b")', '-12.50', '+@SUM(1)'].map(text => ({ text, isText: false }))]
  expect(plainOf(formula)).toBe('IMPORTDATA("//a.b")\t-12.50\tSUM(1)')
  expect(tableOf(formula).markup).toContain('<td>IMPORTDATA(')
  // When text is pasted, quotes around a whole cell are taken off, and a single quote at the beginning takes in the rows below. So `plainOf` leaves
  // out the first quote.
  const quoted = ['"=IMPORTDATA(A1)"', '"Quick Amy'].map(text => [{ text, isText: false }])
  expect(plainOf(quoted)).toBe('IMPORTDATA(A1)"\nQuick Amy')
})

test('new to the bank is who was typed in within three weeks and never paid before, or has no account', () => {
  const added = (created_at: string, values: Partial<Payee> = {}) => payee({ created_at, ...values })
  const lines = [
    // The week ends on 10/9. Three weeks before that, at midday, it is 18:00 UTC.
    paid('In time', 1, {}, added('2026-09-18T18:00:00Z')),
    paid('Too early', 1, {}, added('2026-09-18T17:59:59Z')),
    paid('Paid before', 1, {}, added('2026-10-01T12:00:00Z')),
    paid('From a workbook', 1, {}, added('2026-10-01T12:00:00Z', { source: 'spiff-tab' })),
    paid('Old', 1, {}, payee({ account_number: '' })),
    paid('Old', 1, { payout_type: 'Ford' }, payee({ account_number: '' })),
    paid('Both', 1, {}, added('2026-10-01T12:00:00Z', { account_number: null })),
    paid('Tokens only', 1, { method: 'cash' }, payee({ account_number: '' })),
    paid('A store', 1, { payout_type: 'Rebate', method: 'check' }, null),
  ]
  expect(
    newPeople(lines, '2026-10-09', new Set(['Paid before']), nameOf).map(({ name, why }) => [name, ...why]),
  ).toEqual([
    ['Both', 'new — added 10/1', 'no payout account'],
    ['In time', 'new — added 9/18'],
    ['Old', 'no payout account'],
  ])
})

test('tokens are claimed in pairs of colours, and a pair that nets to none is not', () => {
  const tokens = (colour: string | null, qty: number, value: number) => ({ ...inNorth(value), colour, qty })
  expect(
    pairsOf([tokens('green', 3, 0.75), tokens('black', 12, 6), tokens('platinum', 4, 2), tokens('red', 5, 5)]),
  ).toEqual([
    { label: 'Blk/Plat', count: 16, value: 8 },
    { label: 'Org/Grn', count: 3, value: 0.75 },
  ])
  expect(pairsOf([tokens('orange', 3, 0.75), tokens('green', -3, -0.75), tokens(null, 1, 1)])).toEqual([])
})

test('a run names who is on it, as many as a line holds, and says who goes', () => {
  const run = { id: 'run', account_id: 'alder', run_date: '2026-10-08', week_ending: '2026-10-09', updated_at: '' }
  const lines = ['Dee 4417', 'Amy', 'Bo 12-7', 'Cy', 'Amy'].map((name, i) => paid(name, i))
  const [row, empty] = runRows([run, { ...run, id: 'other' }], lines)
  expect(row!.people.map(({ name, lines: own }) => `${name} ${own.length}`)).toEqual([
    'Amy 2',
    'Bo 12-7 1',
    'Cy 1',
    'Dee 4417 1',
  ])
  expect([whoSummary(row!.lines), whoSummary(empty!.lines)]).toEqual([
    { count: 4, names: 'Amy, Bo, Cy +1 more' },
    { count: 0, names: '' },
  ])
  expect([0, 1, 3, 4].map(ticked => moveLabel(ticked, 4))).toEqual(['Move', 'Move 1 checked', 'Move 3 checked', 'Move'])
})

test('money without a territory is named beside the territories, never dropped', () => {
  const territories = [
    { id: 'n', name: 'North' },
    { id: 's', name: 'South' },
  ]
  const account = (id: string, territory_id: string | null) => ({ id, name: id, archived_at: null, territory_id })
  const entries = entriesOf(
    [
      paid('Amy', 8),
      // The territory that claims this cash is no longer the store's.
      paid('Amy', 0.75, { method: 'cash' }),
      paid('Bo', 3, { account_id: 'birch' }),
      paid('Cy', 2, { account_id: 'gone' }),
    ],
    [inNorth(0.5), { ...inNorth(0.75), territory_id: 's' }, { ...inNorth(4), territory_id: null }],
    territories,
    [account('alder', 'n'), account('birch', null), account('elm', 's')],
    nameOf,
  )
  expect(entries.map(({ terr, rows, cash, accounts }) => [terr.name, totalsOf(rows).all, cash, accounts])).toEqual([
    ['North', 8, 0.5, 1],
    ['South', 0, 0.75, 1],
    ['No territory', 5, 4, 1],
  ])
})
