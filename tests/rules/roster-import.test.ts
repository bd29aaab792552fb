import { describe, expect, test } from 'vitest'
import { accountOf, autoMatch } from '../../public/roster-import/dealers/match.ts'
import { gather, type PaidPerson } from '../../public/roster-import/paid.ts'
import { planOf, type Person } from '../../public/roster-import/plan/plan.ts'
import { dateOf, payoutOf, zipOf } from '../../public/roster-import/workbook/cells.ts'
import { tabOf } from '../../public/roster-import/workbook/tabs.ts'
import type { Cell } from '../../public/session/index.ts'
import { UNANSWERED } from '../../public/session/workbook/workbook.ts'

const headings = ['Name', 'Account #', 'Date', 'Amount', 'Dealership', 'Name']
const card = '5555444433332222'
const other = '4444333322221111'

describe('a payout account', () => {
  test.each<[Cell, ReturnType<typeof payoutOf>]>([
    ['5555-4444-3333-2222', { account: card }],
    [card, { account: card }],
    // This account was typed as a number, so its last digit is gone.
    [5555444433332220, { refused: 'other' }],
    ['5555444433332220', { account: '5555444433332220' }],
    [5.5e19, { refused: 'other' }],
    [123456789012, { account: '123456789012' }],
    ['123-45-6789', { refused: 'ssn' }],
    [123456789, { refused: 'ssn' }],
    ['12345', { refused: 'other' }],
    ['  ', null],
  ])('%s', (cell, payout) => expect(payoutOf(cell)).toEqual(payout))
})

test('a date is one that the calendar has, and a year of two digits none to come', () => {
  const dates: [Cell, string | null][] = [
    [46_204, '2026-07-01'],
    ['7/1/26', '2026-07-01'],
    ['7/1/27', '1927-07-01'],
    ['07-01-2026', '2026-07-01'],
    ['2026-07-01T00:00:00', '2026-07-01'],
    ['2/30/1990', null],
    ['13/1/2026', null],
    [0, null],
    ['soon', null],
  ]
  expect(dates.map(([cell]) => dateOf(cell, 2026))).toEqual(dates.map(([, date]) => date))
  expect([2134, '84037-1234', '84037 Kaysville', 'Kaysville'].map(zipOf)).toEqual([
    '02134',
    '84037-1234',
    '84037',
    null,
  ])
})

test('a tab is told by its headings, in its first twelve rows, and tax numbers stay unread', () => {
  const blank: Cell[][] = Array.from({ length: 8 }, () => [])
  const paid = tabOf('Payments', [...blank, headings, ['Amy', card, 46_204, 12, 'Alder Ford', 'Somebody else']])
  expect([paid.kind, paid.fields, paid.lines]).toEqual([
    'payments',
    ['name', 'acct', 'date', 'dealer'],
    [{ name: 'Amy', acct: card, date: 46_204, amount: 12, dealer: 'Alder Ford' }],
  ])
  const contacts = tabOf('Contact Info', [
    ['Name', 'TIN (tax id)', 'Account #', 'E-mail'],
    ['Amy', '987-65-4321', card, 'Amy@Alder.example'],
  ])
  expect([contacts.kind, contacts.skipped, JSON.stringify(contacts.lines).includes('987')]).toEqual([
    'contact',
    ['TIN (tax id)'],
    false,
  ])
  expect(tabOf('Late', [...blank, ...blank.slice(4), headings]).kind).toBeNull()
})

const tabs = (payments: Cell[][], contacts: Cell[][] = []) => [
  tabOf('Payments', [headings, ...payments]),
  tabOf('Contact Info', [['Name', 'Account #', 'Email', 'Dealership'], ...contacts]),
]

test('a person is who was paid on one account, by their latest name; a name that stands twice among the contacts tells nobody apart', () => {
  const { people, ...counts } = gather(
    tabs(
      [
        ['Amy Lee', card, '7/1/2026', 1, 'Alder Ford'],
        ['Amy Lee-Ray', card, '7/8/2026', 1, 'ALDER FORD INC'],
        // The bank has sent this payment back.
        ['Amy Lee', other, '7/9/2026', -1, 'Alder Ford'],
        ['Total', null, '7/31/2026', 3, 'Alder Ford'],
        ['Jo Roe', null, '7/8/2026', 1, null],
        ['Ida', '123-45-6789', '7/8/2026', 1, 'Alder Ford'],
        ['Old', other, '12/31/2025', 1, 'Alder Ford'],
        ['Undated', other, null, 1, 'Alder Ford'],
        ['Una', other, { error: '#REF!' }, 1, 'Alder Ford'],
      ],
      [
        ['Amelia Lee', card, 'amy@alder.example', null],
        ['Jo Roe', null, 'jo@one.example', 'Birch Auto'],
        ['JO ROE', null, 'jo@two.example', 'Birch Auto'],
      ],
    ),
    '2026-01-01',
    2026,
  )
  expect(people.map(({ name, acct, dealers, data }) => [name, acct, dealers, data.name, data.email])).toEqual([
    ['Amy Lee-Ray', card, ['Alder Ford', 'ALDER FORD INC'], 'Amelia Lee', 'amy@alder.example'],
    ['Jo Roe', null, [''], 'Jo Roe', null],
    ['Ida', null, ['Alder Ford'], 'Ida', null],
  ])
  expect(counts).toEqual({
    payments: 4,
    inContacts: 1,
    ssns: 1,
    others: [],
    returned: ['Amy Lee'],
    unclear: null,
    undated: 1,
    unread: ['Una: #REF!'],
  })
})

test.each(['8.00 12.00 -8.00', '-8.00 -12.00 8.00', '(8.00) (12.00) 8.00', '-8.00 -12.00 -'])(
  'the bank writes what it pays out as it likes, and what has come back the other way, also on a tab of its own: %s',
  amounts => {
    const [first, second, back] = amounts.split(' ') as [string, string, string]
    const rows: Cell[][] = [
      ['Amy Lee', card, '7/1/2026', first, 'Alder Ford'],
      ['Bo Ray', other, '7/8/2026', second, 'Alder Ford'],
    ]
    const returned: Cell[][] = [['Cy Dunn', null, '7/9/2026', back, 'Alder Ford']]
    for (const read of [tabs([...rows, ...returned]), [...tabs(rows), ...tabs(returned)]]) {
      const { people, returned: left } = gather(read, '', 2026, 'below')
      const known = ['Amy Lee', 'Bo Ray', 'Cy Dunn']
      expect([...people.map(({ name }) => name), ...left]).toEqual(known)
      expect(left).toEqual(back === '-' ? [] : ['Cy Dunn'])
    }
  },
)

test('where most may have come back nobody is taken for paid, until somebody says which amounts were paid out', () => {
  const day = '7/1/2026'
  const rows: Cell[][] = [
    ['Amy Lee', card, day, 8, 'Alder Ford'],
    ['Bo Ray', other, day, -12, 'Alder Ford'],
    ['Cy Dunn', null, day, '5.00-', 'Alder Ford'],
    ['Di Fox', null, day, 'returned', 'Alder Ford'],
    ['Ed Poe', null, day, null, 'Alder Ford'],
    ['Old', null, '12/31/2025', -3, 'Alder Ford'],
  ]
  const told = (...chosen: ['above' | 'below'] | []) => {
    const { people, returned, unclear, unread } = gather(tabs(rows), '2026-01-01', 2026, ...chosen)
    expect([unclear, unread]).toEqual([{ above: ['Amy Lee'], below: ['Bo Ray', 'Cy Dunn'] }, ['Di Fox: returned']])
    return [people.map(({ name }) => name), returned]
  }
  expect([told(), told('above'), told('below')]).toEqual([
    [['Ed Poe'], []],
    [
      ['Amy Lee', 'Ed Poe'],
      ['Bo Ray', 'Cy Dunn'],
    ],
    [['Bo Ray', 'Cy Dunn', 'Ed Poe'], ['Amy Lee']],
  ])
})

test.each<[what: string, ...amounts: Cell[]]>([
  ['formulas without results', { error: UNANSWERED }, { error: '#REF!' }],
  ['ways to pay', 'ACH', 'Bank transfer'],
  ['words of the bank', '25.00 CR', '8.00 CR'],
])('a column of amounts that nobody can read leaves out only those that say so: %s', (_, first, second) => {
  const day = '7/1/2026'
  const odd: Cell[][] = [
    ['Amy Lee', card, day, first, 'Alder Ford'],
    ['Bo Ray', other, day, second, 'Alder Ford'],
    ['Cy Dunn', null, day, 'Returned 7/3', 'Alder Ford'],
  ]
  const readable: Cell[][] = [
    ['Di Fox', null, day, 'US$ 25.00', 'Alder Ford'],
    ['Ed Poe', null, day, 'US$ 8.00', 'Alder Ford'],
    ['Flo Kay', null, day, 'US$ -8.00', 'Alder Ford'],
    ['Gus Orr', null, day, first, 'Alder Ford'],
  ]
  const allReturned: Cell[][] = [
    ['Hal Pym', null, day, 'returned', 'Alder Ford'],
    ['Ivy Roe', null, day, 'VOID', 'Alder Ford'],
  ]
  const { people, returned, unread } = gather(
    [odd, readable, allReturned].flatMap(rows => tabs(rows)),
    '',
    2026,
  )
  expect([people.map(({ name }) => name), returned, unread.map(words => words.split(':')[0])]).toEqual([
    ['Amy Lee', 'Bo Ray', 'Di Fox', 'Ed Poe'],
    ['Flo Kay'],
    ['Cy Dunn', 'Gus Orr', 'Hal Pym', 'Ivy Roe'],
  ])
})

test('a payout account that has lost its zeros in one row has them from another', () => {
  const whole = '0555444433332222'
  const rows: Cell[][] = [
    ['Amy Lee', whole, '7/1/2026', 1, 'Alder Ford'],
    ['Amy Lee', 555444433332222, '7/8/2026', 1, 'Alder Ford'],
    ['Bo Ray', 444433332222111, '7/8/2026', 1, 'Alder Ford'],
  ]
  const { people } = gather(tabs(rows, [['Robert Ray', '0444433332222111']]), '2026-01-01', 2026)
  expect(people.map(({ data }) => [data.name, data.account_number])).toEqual([
    ['Amy Lee', whole],
    ['Robert Ray', '0444433332222111'],
  ])
})

test('a dealership is matched where one account fits, and never guessed', () => {
  const accounts = ['Alder Kia North', 'Kia', 'Birch Chevrolet of Ogden', 'The Co'].map(name => ({ id: name, name }))
  expect(['Alder Kia', 'Kia', 'Alder Ford', 'birch chevy', 'Inc.'].map(label => autoMatch(label, accounts))).toEqual([
    // Both Alder Kia North and Kia fit this name.
    null,
    null,
    null,
    'Birch Chevrolet of Ogden',
    null,
  ])
  expect(autoMatch('Alder Kia', accounts.slice(0, 1))).toBe('Alder Kia North')
})

describe('a plan', () => {
  const store = { id: 's', name: 'Alder Ford', distributor_id: 'd', archived_at: null }
  const known = { phone: null, dob: null, address: null, city: null, state: null, postal_code: null }
  const onFile = (name: string, values: Partial<Person> = {}): Person => ({
    id: name,
    account_id: 's',
    name,
    kind: 'advisor',
    sort: 0,
    source: 'manual',
    retired_at: null,
    email: null,
    ...known,
    account_number: null,
    ...values,
  })
  const paid = (name: string, acct: string | null, last = '2026-07-01'): PaidPerson => ({
    key: acct ?? `n:${name}`,
    name,
    acct,
    dealers: ['Alder Ford', 'ALDER-FORD'],
    last,
    lastRow: 0,
    data: { ...known, name, account_number: acct, email: 'a@b.example' },
  })
  const acts = (people: PaidPerson[], roster: Person[]) =>
    planOf(people, { accounts: [store], roster, choices: {}, kept: new Map(), kind: 'advisor' }).map(
      ({ act, on, fills }) => [act, on, Object.keys(fills).join()],
    )

  test('adds whom the account lacks, fills blanks, and leaves alone whoever is retired or paid elsewhere', () => {
    expect(
      acts(
        [
          paid('New', card),
          paid('Amy Lee', '1'.repeat(16)),
          paid('Bo', '2'.repeat(16)),
          paid('Cy', '3'.repeat(16)),
          paid('Dee', '4'.repeat(15)),
        ],
        [
          onFile('amy-lee', { account_number: '1111 1111 1111 1111', email: ' ' }),
          onFile('Bo', { account_number: other }),
          onFile('Cy', { retired_at: '2026-01-01' }),
          onFile('Di', { account_number: `0${'4'.repeat(15)}`, email: 'd@b.example' }),
        ],
      ),
    ).toEqual([
      ['add', true, ''],
      ['fill', true, 'email'],
      ['differs', false, 'email'],
      ['retired', false, 'account_number,email'],
      // The sheet has lost the first zero of this account.
      ['none', false, ''],
    ])
  })

  test('a retired store is matched by nobody but the rep, and of two rows of one name the active one counts', () => {
    const retired = { ...store, id: 'old', archived_at: '2026-08-01' }
    const dealer = { key: 'alder ford', label: 'Alder Ford' }
    expect([
      accountOf(dealer, {}, [retired, store]),
      accountOf(dealer, {}, [retired]),
      accountOf(dealer, { 'alder ford': 'old' }, [retired, store]),
    ]).toEqual(['s', null, 'old'])
    const gone = onFile('Amy', { id: 'gone', retired_at: '2026-01-01', account_number: card })
    expect(acts([paid('Amy', card)], [gone, onFile('Amy')])).toEqual([['fill', true, 'account_number,email']])
  })

  test('an accent or an apostrophe makes nobody else, and other letters do', () => {
    const fill = ['fill', true, 'account_number,email']
    expect(
      acts(
        [paid('JOSE NUNEZ', card), paid('DEE OHARA', other), paid('ANN O BRIEN', null), paid('Иван', null)],
        [onFile('José Núñez'), onFile('Dee O’Hara'), onFile('Ann O’Brien'), onFile('Ольга')],
      ),
    ).toEqual([fill, fill, ['fill', true, 'email'], ['add', true, '']])
  })

  test('two who fit are no match', () => {
    expect(acts([paid('Amy', card)], [onFile('Amy'), onFile('AMY', { id: '2' })])).toEqual([
      ['unclear', false, expect.anything()],
    ])
  })

  test.each([
    ['nobody yet', [], 'add'],
    ['somebody without a number', [onFile('Amy')], 'fill'],
  ])('of one name under several numbers the latest counts: %s on file', (_, roster, act) => {
    const people = [paid('Amy', card), paid('Amy', other, '2026-08-01'), paid('Amy', null, '2026-09-01')]
    expect(acts(people, roster).map(([one]) => one)).toEqual(['other', act, 'other'])
  })
})
