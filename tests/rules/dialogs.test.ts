import { afterEach, describe, expect, test, vi } from 'vitest'
import {
  base64,
  mailLink,
  rnEml,
  rnFillMail,
  RN_VISIT_MAIL_DEFAULT,
  RN_VISIT_MAIL_FIELDS,
} from '../../public/session/mail/eml.ts'
import { numberIn, toCents } from '../../public/session/figures.ts'
import { typeKey } from '../../public/session/keypad/keys.ts'
import { rnManagerGroups, rnNoticeCovers, rnRepeatWords } from '../../public/session/dates/repeats.ts'
import { rnCleanName, rnSignerNames } from '../../public/data/signers.ts'

afterEach(() => {
  vi.useRealTimers()
})

test.each([
  ['12', '57', '57'],
  ['12', '⌫', ''],
  ['12', '..5', '0.5'],
  ['12', '3.5.⌫', '3.'],
  ['12', '±4±', '4'],
  ['', '7±', '-7'],
])('a box with %j after the keys %s', (held, keys, typed) => {
  expect(keys.split('').reduce((text, key, i) => typeKey(key, text, i === 0), held)).toBe(typed)
})

test('money rounds half a cent up', () => {
  expect([12.346, 1.005, 1000.005, 0.004, 1200, 0.1 + 0.2 - 0.3, 3e21].map(toCents)).toEqual([
    12.35, 1.01, 1000.01, 0, 1200, 0, 3e21,
  ])
})

test('a typed figure may have a decimal comma, commas of thousands and a sign for money; a calculation is no figure', () => {
  const figures = {
    '12,50': 12.5,
    ',5': 0.5,
    '-0,125': -0.125,
    '0,500': 0.5,
    '1,250': 1250,
    '1,250,000.75': 1_250_000.75,
    '1.250': 1.25,
    '1.250,75': 1250.75,
    '$1,250.50 ': 1250.5,
    '1 250': 1250,
    '5 %': 5,
    '3.': 3,
  }
  for (const [typed, figure] of Object.entries(figures)) expect([typed, numberIn(typed)]).toEqual([typed, figure])
  const others = ['', ' ', '-', '.', '12+3', '3*12', '3x12', '1/2', '12e5', '1.2.3', '12,34.5', '12 5', 'Infinity']
  expect(others.filter(typed => numberIn(typed) !== null)).toEqual([])
})

describe('a notice', () => {
  test.each([
    ['once', '2026-03-05 2026-03-05', null, null, '2026-03-05'],
    [
      'every week until a Tuesday',
      '2026-03-02 2026-03-04',
      'weekly',
      '2026-03-31',
      '2026-03-02 03-03 03-04 03-09 03-10 03-11 03-16 03-17 03-18 03-23 03-24 03-25 03-30 03-31 04-01',
    ],
    ['every two weeks until its own first day', '2026-03-05 2026-03-05', 'biweekly', '2026-03-05', '2026-03-05'],
    [
      'every two weeks, over the change to summer time',
      '2026-03-01 2026-03-01',
      'biweekly',
      '2026-04-15',
      '2026-03-01 03-15 03-29 04-12',
    ],
    ['every month from the last day', '2026-01-31 2026-01-31', 'monthly', null, '2026-01-31 02-28 03-31 04-30'],
    [
      'every month over its end',
      '2026-01-30 2026-02-02',
      'monthly',
      '2026-03-30',
      '2026-01-30 01-31 02-01 02-02 02-28 03-01 03-02 03-03 03-30 03-31 04-01 04-02',
    ],
  ])('covers its days: %s', (_, span, repeat, repeat_until, days) => {
    const [from_date, to_date] = span.split(' ') as [string, string]
    const year = Array.from({ length: 120 }, (__, i) => new Date(Date.UTC(2026, 0, 1 + i)).toISOString().slice(0, 10))
    const covered = year.filter(day => rnNoticeCovers({ from_date, to_date, repeat, repeat_until }, day))
    expect(covered.map((day, i) => (i ? day.slice(5) : day)).join(' ')).toBe(days)
  })

  test('says how it repeats', () => {
    const repeating = (repeat: string | null, repeat_until: string | null = null) => ({ repeat, repeat_until })
    expect(
      [null, repeating(null), repeating('monthly'), repeating('biweekly', '2026-03-06')].map(rnRepeatWords),
    ).toEqual(['', '', 'every month', 'every 2 weeks until 3/6/2026'])
  })

  test('is offered for the territories that each manager oversees today', () => {
    vi.useFakeTimers({ now: new Date('2026-03-05T22:00:00') })
    const person = (id: string, name: string | null, territory_id: string, role = 'sales_manager') => ({
      id,
      role,
      name,
      email: `${id}@marsh.com`,
      territory_id,
    })
    const covers = (person_id: string, scope_id: string, ends_on: string | null = null, role = 'sales_manager') => ({
      person_id,
      role,
      scope_id,
      ends_on,
    })
    expect(
      rnManagerGroups(
        [
          person('sam', 'Sam', '05'),
          person('kit', null, '01'),
          person('rae', 'Rae', '12', 'fieldhand'),
          person('lee', 'Lee', '99'),
        ],
        [
          covers('sam', '12', '2026-03-05'),
          covers('sam', '01', '2026-03-04'),
          covers('sam', '05'),
          covers('sam', '99'),
          covers('kit', '12', null, 'fieldhand'),
          covers('rae', '05'),
        ],
        [{ id: '01' }, { id: '05' }, { id: '12' }],
      ),
    ).toEqual([
      { name: 'Sam', ids: ['12', '05'] },
      { name: 'kit@marsh.com', ids: ['01'] },
    ])
  })
})

describe('an e-mail', () => {
  const decode = (lines: string[]) => Buffer.from(lines.join(''), 'base64')

  test('is written as a file that opens as an unsent message with its PDF', () => {
    const pdf = Uint8Array.from({ length: 1000 }, (_, i) => i % 256)
    const mail = { to: 'dana@alder.com,office@alder.com', subject: 'Invoice — Alder', text: `${'a'.repeat(98)}\n` }
    const file = rnEml(mail, 'Reçu "12".pdf', base64(pdf))
    expect(file.replaceAll('\r\n', '')).not.toMatch(/[\r\n]/)
    const boundary = /boundary="(----rn[0-9a-z]+)"/.exec(file)![1]!
    const [head, message, attached, end] = file.split(`--${boundary}`).map(part => part.split('\r\n'))
    expect(head).toEqual([
      'X-Unsent: 1',
      'To: dana@alder.com,office@alder.com',
      `Subject: =?UTF-8?B?${btoa('Invoice \xe2\x80\x94 Alder')}?=`,
      'MIME-Version: 1.0',
      `Content-Type: multipart/mixed; boundary="${boundary}"`,
      '',
      '',
    ])
    expect(message!.slice(0, 4)).toEqual([
      '',
      'Content-Type: text/plain; charset="utf-8"',
      'Content-Transfer-Encoding: base64',
      '',
    ])
    expect(message!.slice(4).map(line => line.length)).toEqual([76, 60, 0, 0])
    expect(decode(message!.slice(4)).toString()).toBe(`${'a'.repeat(98)}\r\n`)
    expect(attached!.slice(0, 5)).toEqual([
      '',
      `Content-Type: application/pdf; name="Re-u '12'.pdf"`,
      'Content-Transfer-Encoding: base64',
      `Content-Disposition: attachment; filename="Re-u '12'.pdf"`,
      '',
    ])
    expect(decode(attached!.slice(5)).equals(pdf)).toBe(true)
    expect(end).toEqual(['--', ''])
  })

  test('takes no header out of an address, and leaves a plain subject as it is', () => {
    const file = rnEml({ to: 'a@b.com\r\nBcc: c@d.com', subject: 'Invoice 12', text: '' }, '', '')
    expect(file.split('\r\n').slice(1, 3)).toEqual(['To: a@b.comBcc: c@d.com', 'Subject: Invoice 12'])
    expect(file).toContain('name="attachment.pdf"')
    expect(mailLink({ to: 'a+b@c.com,d@e.com', subject: 'x&y', text: 'é\n' })).toBe(
      'mailto:a%2Bb%40c.com,d%40e.com?subject=x%26y&body=%C3%A9%0A',
    )
  })

  test('is filled in where there is a value, and shows what was misspelt', () => {
    expect(
      rnFillMail('Hi {contacts}, {Store} {store} {date} {constructor} {n}', {
        contacts: 'Dana & Lee',
        store: null,
        n: 0,
      }),
    ).toBe('Hi Dana & Lee, {Store} {store} {date} {constructor} 0')
    const fields = new Set(`${RN_VISIT_MAIL_DEFAULT.subject}${RN_VISIT_MAIL_DEFAULT.body}`.match(/\{.*?\}/g))
    expect([...fields].sort()).toEqual(RN_VISIT_MAIL_FIELDS.split(' ').sort())
  })
})

test('signers are shown by their bare names', () => {
  expect(
    ['Dana  Whitlock 123456789', 'Lee Park, 4/12/1990', 'Ana Ruiz - #7', '4471 Kim', null].map(rnCleanName),
  ).toEqual(['Dana Whitlock', 'Lee Park', 'Ana Ruiz', '', ''])
  const person = (name: string, kind = 'parts', retired_at: string | null = null) => ({
    name,
    kind,
    retired_at,
    sort: 0,
  })
  const roster = [
    person('Dana W'),
    person('DANA W 99'),
    person('Ana', 'advisor'),
    person('Lee', 'parts', '2026-01-01'),
    person('77'),
    person('Kim'),
  ]
  expect(rnSignerNames(roster)).toEqual(['Dana W', 'Kim'])
})
