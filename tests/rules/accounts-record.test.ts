import { describe, expect, test } from 'vitest'
import { contactsToSave, mergeContacts, proposedRole, whyUntitled } from '../../public/accounts/contacts/records.ts'
import {
  mergeSpiff,
  missingWords,
  newPerson,
  peopleToSave as livePeople,
  type Person,
} from '../../public/accounts/people/roster.ts'
import { proofOf } from '../../public/accounts/retire/proof.ts'
import { boxText, FIELDS, hasAnything, valueToStore } from '../../public/accounts/settings/fields.ts'

const field = (column: string) => FIELDS.find(one => one.column === column)!

test.each([
  ['markup', '67.5', 0.675, '67.5'],
  ['markup', '', null, ''],
  ['markup', '0', 0, '0'],
  ['markup', '-3', -0.03, '-3'],
  ['markup', '66.67', 0.6667, '66.67'],
  ['labor_rate', '154.25', 154.25, '154.25'],
  ['call_frequency_weeks', '2.5', 2, '2'],
  ['call_frequency_weeks', '60', 60, '60'],
  ['phone', '  ', null, ''],
  ['account_no', ' 0052 ', '0052', '0052'],
])('%s typed as "%s" is stored as %s', (column, typed, kept, read) => {
  expect([valueToStore(field(column), typed), boxText(field(column), { [column]: kept })]).toEqual([kept, read])
})

test('a form has something in it once a field says something; 0 does, ticks do not', () => {
  expect([hasAnything({ phone: null, active: false, po_required: true }), hasAnything({ markup: 0 })]).toEqual([
    false,
    true,
  ])
})

describe('contacts', () => {
  const contact = (role_label: string, name: string | null, email: string | null = null) => ({
    id: role_label,
    role_label,
    name,
    email,
  })

  test('are those with somebody behind them, and none is written without a title', () => {
    const rows = [contact(' Owner ', ' Olga ', ''), contact('Accounting', ' ', ''), contact('', 'Lost', '')].map(
      row => ({ ...row, name: row.name!, email: row.email ?? '' }),
    )
    const live = contactsToSave(rows)
    expect(live.map(({ role_label, name }) => [role_label, name])).toEqual([
      ['Owner', 'Olga'],
      ['', 'Lost'],
    ])
    expect([whyUntitled(live), whyUntitled(live.slice(0, 1))]).toEqual([
      expect.stringMatching(/^Lost needs a title/),
      null,
    ])
  })

  test('of a workbook find their person before their title, and fill only blanks unless they replace', () => {
    const onFile = [
      contact('Owner', 'Dana Reed'),
      contact('Parts Manager', 'Pat', 'pat@old.example'),
      contact('Drive Manager', 'Olga'),
    ]
    const card = [
      contact('Accounting', 'dana  REED', 'dana@new.example'),
      contact('Parts Manager', '', 'pat@new.example'),
      contact('Drive Manager', 'Sue', 'sue@new.example'),
      contact('Service Manager', 'Nadia'),
      contact('Other', ''),
    ]
    const folded = (replace: boolean) =>
      mergeContacts(onFile, card, replace).map(({ role_label, name, email }) => [role_label, name, email])
    const service = ['Service Manager', 'Nadia', null]
    expect(folded(false)).toEqual([
      ['Owner', 'Dana Reed', 'dana@new.example'],
      ['Parts Manager', 'Pat', 'pat@old.example'],
      ['Drive Manager', 'Olga', null],
      service,
    ])
    expect(folded(true)).toEqual([
      ['Owner', 'dana  REED', 'dana@new.example'],
      ['Parts Manager', 'Pat', 'pat@new.example'],
      ['Drive Manager', 'Sue', 'sue@new.example'],
      service,
    ])
  })

  test.each([
    ['Parts Manager', 'parts'],
    ['Service WRITER', 'advisor'],
    ['Lead Advisor', 'advisor'],
    ['Fixed Ops Director', 'manager'],
  ])('%s suggests %s', (title, role) => {
    expect(proposedRole(title)).toBe(role)
  })
})

describe('people', () => {
  const person = (name: string, kind: string, values: Partial<Person> = {}): Person => ({
    ...newPerson(kind),
    id: name,
    name,
    ...values,
  })

  test('of a workbook keep their rows, which payouts point at, and leave those alone whom somebody edited', () => {
    const card = { source: 'spiff-tab', account_number: '1', employee_id: '77', phone: '555 0100' }
    const existing = [
      person('Lyle', 'advisor', card),
      person('Kurt', 'technician', card),
      person('Moved', 'parts'),
      person('Gone', 'advisor', card),
    ]
    const merged = mergeSpiff(existing, [
      { name: 'LYLE', kind: 'advisor', account_number: '2', employee_id: '' },
      { name: 'Kurt', kind: 'advisor' },
      { name: ' moved', kind: 'technician' },
    ])
    expect(
      merged.map(({ id, name, kind, account_number, employee_id, phone, source }) => [
        id.length < 9 && id,
        name,
        kind,
        account_number,
        employee_id,
        phone,
        source,
      ]),
    ).toEqual([
      ['Moved', 'Moved', 'parts', '', '', '', 'manual'],
      ['Lyle', 'LYLE', 'advisor', '2', '77', '555 0100', 'spiff-tab'],
      [false, 'Kurt', 'advisor', '', '', '', 'spiff-tab'],
    ])
  })

  test('are not paid on what a workbook has left of their account', () => {
    const amy = person('Amy', 'advisor', { source: 'spiff-tab', account_number: '0441720395', postal_code: '04037' })
    const read = { name: 'Amy', kind: 'advisor', account_number: '441720395', postal_code: '4037' } as const
    expect(mergeSpiff([amy], [read])).toMatchObject([{ account_number: '0441720395', postal_code: '04037' }])
    expect(
      mergeSpiff([{ ...amy, account_number: '441720395' }], [{ ...read, account_number: '0441720395' }]),
    ).toMatchObject([{ account_number: '0441720395' }])
  })

  test('are written with a name only, and missed for what a payout needs', () => {
    const whole = { account_number: '1', employee_id: '2', postal_code: '84601' }
    const all = [
      person('A', 'advisor', whole),
      person('B', 'technician'),
      person('C', 'advisor', { retired_at: '2026-09-01' }),
      person('D', 'parts'),
      person(' ', 'parts'),
    ]
    expect(livePeople(all).map(({ name }) => name)).toEqual(['A', 'B', 'C', 'D'])
    expect([missingWords(all), missingWords(all.slice(2))]).toEqual([
      '1 advisor/technician missing an account number, employee ID or ZIP.',
      '',
    ])
  })
})

test('a copy is proven by its calls, each of which the other account must have; none prove nothing', () => {
  const proof = (calls: number, kept: number, alone: string[] = [], isRetired = false) =>
    proofOf({ calls, kept, alone }, 'Birch', isRetired)
  expect(proof(2, 3)).toEqual({
    holds: true,
    words:
      'All 2 calls on this account already exist on Birch (which has 3). Nothing here is unique, so deleting it destroys no history.',
  })
  const week = [1, 2, 3, 4, 5, 6, 7].map(day => `2026-03-0${day}`)
  expect(proof(7, 1, week).words).toMatch(
    /^Not a duplicate\. 7 calls exist here and not on Birch: 2026-03-01, .*2026-03-06, …\. Move them/,
  )
  expect(proof(0, 0)).toEqual({
    holds: false,
    words:
      "This account has no calls with parts to compare, so it can't be proven a duplicate. Retire this account instead.",
  })
  expect(proof(0, 0, [], true).words).not.toContain('Retire')
})
