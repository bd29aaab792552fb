import { describe, expect, test } from 'vitest'
import { CHECKS, FIELDS } from '../../public/accounts/settings/fields.ts'
import { contactsAsked, settingsAsked } from '../../public/app/requests/account.ts'
import { countOpen, saveWords, warehouseLine, warehouseOf } from '../../public/app/stock/words.ts'
import { rnPayWeek, rnSetWeekEnd } from '../../public/session/dates/dates.ts'
import { logoSize } from '../../public/app/settings/logo.ts'
import { isPast, ntcWhen } from '../../public/app/notices/rows.ts'
import {
  outcome,
  requestInWords,
  whatIsAsked,
  type Act,
  type Kind,
  type Request,
} from '../../public/app/requests/words.ts'
import {
  caseLimitsProblem,
  isPrefix,
  proposedPrefix,
  readRules,
  rulesShown,
  weekEndWords,
  withAddress,
} from '../../public/app/settings/values.ts'

describe('the settings', () => {
  test('a distributor’s name proposes its prefix', () => {
    const proposals = [
      'V & O Distributing',
      'Marsh Supply',
      'Marsh',
      '& — &',
      'One two three four five',
      ' 3 Rivers (West) ',
    ].map(proposedPrefix)
    expect(proposals).toEqual(['VOD', 'MS', '', '', 'OTTF', '3RW'])
    expect(['VO', 'VO-D', 'V', 'ABCDEFGH', 'ABCDEFGHI', 'vod'].map(isPrefix)).toEqual([
      true,
      false,
      false,
      true,
      false,
      false,
    ])
  })

  test('which days still belong to the week before is what happens to their work', () => {
    expect(weekEndWords('0')).toBe('What is done on Monday and Tuesday still counts in the week that ended on Sunday.')
    rnSetWeekEnd(0)
    expect(['2026-10-05', '2026-10-06', '2026-10-07'].map(rnPayWeek)).toEqual([
      '2026-10-04',
      '2026-10-04',
      '2026-10-11',
    ])
    rnSetWeekEnd(5)
  })

  test('shares of a case lie between 0 and 1, in their order', () => {
    expect([caseLimitsProblem(0.5, 0.5), caseLimitsProblem(1, 0)]).toEqual([null, null])
    expect(caseLimitsProblem(0.4, 0.6)).toBe('The lower band cannot be above the upper one.')
    expect(caseLimitsProblem(1.2, 0.1)).toBe('Both are fractions of a case, between 0 and 1.')
    expect(caseLimitsProblem(NaN, 0.1)).toBe('Both are fractions of a case, between 0 and 1.')
  })

  /** What is read from the rules form if somebody changes only these boxes. */
  const typed = (changes: Record<string, string> = {}, row: Parameters<typeof rulesShown>[0] = null) =>
    readRules({
      ...Object.fromEntries(Object.entries(rulesShown(row, false)).filter(([, value]) => typeof value === 'string')),
      ...changes,
    })

  test('the rules show their defaults, and come back from the form as they are stored', () => {
    const shown = rulesShown(null, false)
    expect(shown).toMatchObject({
      spiff_approval: false,
      rep_po_after_close: true,
      reps_pull_own_loads: true,
      promo_budget_pct: '4',
      quarter_1: '22',
      fiscal_month: '11',
      fiscal_day: '1',
    })
    expect(rulesShown({ reps_pull_own_loads: null, drivers_see_prices: false }, true)).toMatchObject({
      reps_pull_own_loads: false,
      drivers_see_prices: false,
    })
    expect(rulesShown({ reps_pull_own_loads: true, fiscal_year_start: 'March' }, true)).toMatchObject({
      reps_pull_own_loads: true,
      fiscal_month: '11',
    })
    const stored = {
      quota_q_bonus_rate: 0.0175,
      quota_annual_rate: 0.005,
      quota_additional_rate: 0,
      quota_oem_q_rate: 0.5,
      quota_q_weights: [0.1, 0.2, 0.3, 0.4],
      quota_oem_reward: null,
      fiscal_year_start: '02-09',
      promo_budget_pct: 0.035,
      short_van_allowance: 3,
      warehouse_email: null,
      salesperson_from: 'creator',
      special_order_turn_down: 'rep',
    }
    expect(typed({}, stored)).toEqual(stored)
    expect(
      typed({
        warehouse_email: ' a@x.org; b@y.org ,',
        short_van_allowance: '-2',
        promo_budget_pct: '0',
        fiscal_day: '31',
      }),
    ).toMatchObject({
      warehouse_email: 'a@x.org, b@y.org',
      short_van_allowance: 0,
      promo_budget_pct: 0,
      fiscal_year_start: '11-31',
    })
  })

  test.each([
    [{ quota_annual_rate: '', fiscal_day: '' }, 'A bonus rate is a percentage of sales between 0 and 50 — 2 means 2%.'],
    [{ quota_oem_q_rate: '50.1' }, 'A bonus rate is a percentage of sales between 0 and 50 — 2 means 2%.'],
    [
      { quarter_1: '25', quarter_2: '25', quarter_3: '25', quarter_4: '24.9' },
      'The four quarters come to 99.9%, not 100%.',
    ],
    [{ quarter_4: '' }, 'The four quarters come to 74%, not 100%.'],
    [{ quarter_1: '-22', quarter_4: '70' }, 'The four quarters come to 100%, not 100%.'],
    [{ fiscal_day: '32', promo_budget_pct: '60' }, 'The fiscal year needs the day of the month it begins on.'],
    [{ promo_budget_pct: '60' }, 'The promo budget is a percentage of V&O sales between 0 and 50 — 4 means 4%.'],
    [{ warehouse_email: 'a@x.org, b@y, c' }, 'The warehouse email does not read as an address: b@y'],
  ])('%o is refused', (changes, why) => {
    expect(typed(changes)).toEqual({ why })
  })

  test('an address is added once', () => {
    expect(withAddress('', 'gil@x.org')).toBe('gil@x.org')
    expect(withAddress('hal@x.org , ', 'gil@x.org')).toBe('hal@x.org, gil@x.org')
    expect(withAddress('hal@x.org, GIL@x.org', 'gil@x.org')).toBe('hal@x.org, GIL@x.org')
  })

  test('a logo is made smaller, never larger', () => {
    expect([logoSize(2000, 400), logoSize(100, 40), logoSize(300, 3000), logoSize(5000, 1)]).toEqual([
      { width: 900, height: 180 },
      { width: 100, height: 40 },
      { width: 30, height: 300 },
      { width: 900, height: 1 },
    ])
  })
})

describe('inventory and notices', () => {
  test('the warehouse is the active one, and counts what lies there', () => {
    const place = (id: string, kind: string, active: boolean | null) => ({ id, kind, active, name: id })
    const [van, old, house] = [
      place('van', 'territory', true),
      place('old', 'warehouse', false),
      place('Main', 'warehouse', null),
    ]
    expect([warehouseOf([van, old]), warehouseOf([van, old, house])]).toEqual([undefined, house])
    expect(
      warehouseLine(house, [
        { location_id: 'Main', parts: '1' },
        { location_id: 'van', parts: 9 },
      ]),
    ).toBe('Main · 1 part on hand. Every load a van receives comes off it.')
    expect(
      warehouseLine(house, [
        { location_id: 'Main', on_hand: -2 },
        { location_id: 'Main', on_hand: 0 },
        { location_id: 'Main', on_hand: '4.000' },
      ]),
    ).toContain('1 part on hand')
    expect(warehouseLine(house, [])).toContain('nothing counted yet')
  })

  test('a count is told in the territories’ order, from its first day', () => {
    const territories = ['01', '05', '12'].map(name => ({ id: name, name }))
    const open = (...ids: string[]) =>
      countOpen(territories, new Map(ids.map((id, i) => [id, `2026-09-${25 - i}T12:00:00`])))
    expect([open(), open('12', '01'), open('12', '05', '01')]).toEqual([
      null,
      { where: '01, 12', since: '9/24' },
      { where: 'every territory', since: '9/23' },
    ])
    expect([saveWords(0, 3, false), saveWords(0, 3, true), saveWords(1, 3, true), saveWords(3, 3, false)]).toEqual([
      'Save',
      'Close the count',
      'Open the count on 1 territory',
      'Open the count on every territory',
    ])
  })

  test('a notice is past when its last day is, and a series when it has ended', () => {
    const notice = (
      from_date: string,
      to_date: string,
      repeat: string | null = null,
      repeat_until: string | null = null,
    ) => ({ from_date, to_date, repeat, repeat_until })
    expect([ntcWhen(notice('2026-03-02', '2026-03-02')), ntcWhen(notice('2026-03-02', '2026-03-04'))]).toEqual([
      '3/2/2026',
      '3/2/2026 – 3/4/2026',
    ])
    const past = [
      notice('2026-09-20', '2026-09-24'),
      notice('2026-09-20', '2026-09-25'),
      notice('2025-09-20', '2025-09-20', 'weekly'),
      notice('2025-09-20', '2025-09-20', 'weekly', '2026-09-24'),
      notice('2025-09-20', '2025-09-20', 'weekly', '2026-09-25'),
    ]
    expect(past.map(one => isPast(one, '2026-09-25'))).toEqual([true, false, false, true, false])
  })
})

describe('a request reads', () => {
  const person = (id: string | null) => id ?? '—'
  const asked = (kind: Kind, columns: object) =>
    ({
      kind,
      status: 'requested',
      requested_by: 'Rae',
      account_name: 'Alder Ford',
      note: null,
      description: null,
      reason: null,
      ...columns,
    }) as unknown as Request
  const terms = { old_terms: null, new_terms: 'COD' }
  const spiff = {
    part_no: 'K7-5',
    old_advisor: '2.00',
    new_advisor: 2,
    old_tech: null,
    new_tech: 1.5,
    old_alt: null,
    new_alt: null,
  }

  test.each([
    ['time_off', { from_date: '2026-10-05', to_date: '2026-10-05' }, ['10/05/2026', 'Rae']],
    [
      'time_off',
      { from_date: '2026-10-05', to_date: '2026-10-07', reason: 'Dentist' },
      ['10/05/2026 – 10/07/2026', 'Rae · Dentist'],
    ],
    ['spiff_change', spiff, ['K7-5', 'tech — → $1.50']],
    ['spiff_change', { ...spiff, new_tech: null, note: 'typo' }, ['K7-5', 'no change · typo']],
    [
      'token_change',
      { colour: 'platinum', old_value: 0.5, new_value: '0.6' },
      ['Alder Ford', 'black/platinum tokens $0.50 → $0.60'],
    ],
    ['token_change', { colour: 'red', old_value: null, new_value: 1 }, ['Alder Ford', 'red tokens — → $1.00']],
    ['login_request', { name: null, email: 'pat@x.org', role: 'parts' }, ['pat@x.org', 'Parts login · pat@x.org']],
    ['term_change', terms, ['Alder Ford', 'terms (none) → COD']],
    [
      'new_account',
      { name: 'Fern Auto', settings: { city: 'Provo', state: 'UT', address: null, terms: 'Net 30' }, contacts: [{}] },
      ['Fern Auto', 'Provo, UT · terms Net 30 · 1 contact'],
    ],
    ['new_account', { name: 'Fern Auto', settings: null, contacts: null }, ['Fern Auto', 'name only']],
    ['special_order', { qty: '2.000', part_no: 'X-1', description: 'Pump' }, ['2 × X-1', 'Pump']],
  ] as const)('%s: %o', (kind, columns, told) => {
    expect(whatIsAsked(asked(kind, columns), person)).toEqual(told)
  })

  test('what became of it, by its status and kind', () => {
    const came = (kind: Kind, columns: object) => outcome(asked(kind, columns), person)
    const [at, day] = [new Date('2026-09-25T12:00').toISOString(), '09/25/2026']
    const approved = { status: 'approved', approved_by: 'Ann', approved_at: at }
    const filled = { status: 'fulfilled', fulfilled_by: 'Gil', fulfilled_at: at }
    expect(came('special_order', { ...approved, stock_order_id: null })).toEqual([
      `Approved by Ann on ${day}`,
      'waiting for the next stock order',
    ])
    expect(came('time_off', approved)).toEqual([`Approved by Ann on ${day}`])
    expect(came('new_account', { ...approved, account_no: null })[1]).toBe('created with no account number yet')
    expect(
      came('term_change', { ...terms, status: 'revoked', revoked_by: 'Ann', revoked_at: at, revoke_reason: 'no' }),
    ).toEqual([`Approval taken back by Ann on ${day}`, 'the account is back to no terms', 'no'])
    expect(came('token_change', { status: 'revoked', revoked_at: at, kept: '$1.10 a token' })[1]).toBe(
      'the account keeps what was set after that: $1.10 a token',
    )
    expect(
      came('spiff_change', { ...spiff, status: 'declined', declined_by: null, declined_at: at, decline_reason: null }),
    ).toEqual([`Declined by — on ${day}`])
    expect(came('special_order', { ...filled, invoiced_at: null, loaded_at: null })).toEqual([
      `Filled by Gil on ${day} · not yet delivered`,
    ])
    expect(came('special_order', { ...filled, invoiced_at: null, loaded_at: at, refused_at: at })).toEqual([
      `Filled by Gil on ${day} · turned down by the customer`,
    ])
    expect(came('special_order', { ...filled, invoiced_at: at, loaded_at: at })).toEqual([
      `Filled by Gil on ${day} · invoiced ${day}`,
    ])
  })

  test.each([
    [
      'term_change',
      { old_terms: 'Net 30', new_terms: 'COD' },
      'approve',
      'the terms change on Alder Ford (Net 30 → COD) (on the account now)',
    ],
    [
      'term_change',
      terms,
      'revoke',
      'the terms change on Alder Ford (none → COD) (the account is back to what it held)',
    ],
    [
      'spiff_change',
      { ...spiff, account_product_id: 'line', kept: 'advisor $3.00' },
      'revoke',
      'the spiff change on K7-5 at Alder Ford (the line keeps what was set after that: advisor $3.00)',
    ],
    [
      'spiff_change',
      { ...spiff, account_product_id: null, kept: 'advisor —' },
      'revoke',
      'the spiff change on K7-5 at Alder Ford (its line is not on the shelf any more)',
    ],
    ['spiff_change', spiff, 'decline', 'the spiff change on K7-5 at Alder Ford'],
    ['time_off', { from_date: '2026-10-05', to_date: '2026-10-07' }, 'approve', 'time off 10/05–10/07 for the rep'],
    ['special_order', { qty: 2, part_no: 'X-1', account_name: null }, 'fulfil', '2 × X-1 for the account'],
  ] as [Kind, object, Act, string][])('%s %o, after %s', (kind, columns, act, words) => {
    expect(requestInWords(asked(kind, columns), act, () => undefined)).toBe(words)
  })
})

describe('an approved account', () => {
  test('takes every setting of its form and nothing else from the request', () => {
    const typed = Object.fromEntries([...FIELDS, ...CHECKS].map(({ column }) => [column, 'typed']))
    const more = { account_id: 'another store', internal_kind: 'writeoff', advisor_count_derived: 4 }
    expect(settingsAsked({ ...typed, ...more }, '0083800')).toEqual({ ...typed, account_no: '0083800' })
    expect([
      settingsAsked({ terms: null, city: '', po_required: false, active: true }, null),
      settingsAsked(null, null),
    ]).toEqual([null, null])
    expect(settingsAsked(null, '7')).toEqual({ account_no: '7' })
  })

  test('takes the contacts that say who they are, in their order', () => {
    const asked = [
      { role_label: '', name: 'A' },
      { role_label: 'Parts', name: '', email: 'p@x.org' },
      { role_label: 'Service' },
      null,
      { role_label: 'Owner', name: 'O', id: 'x' },
    ]
    expect(contactsAsked(asked)).toEqual([
      { role_label: 'Parts', name: null, email: 'p@x.org', sort: 0 },
      { role_label: 'Owner', name: 'O', email: null, sort: 1 },
    ])
    expect(contactsAsked(null)).toEqual([])
  })
})
