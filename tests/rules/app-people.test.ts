import { describe, expect, test } from 'vitest'
import { placePeople, runsOrCovers, toldApart } from '../../public/app/people/places.ts'
import type { Assignment, Person, Store } from '../../public/app/state.ts'
import { groupPlan } from '../../public/app/people/groups.ts'
import {
  internalMissing,
  internalOffer,
  internalQuestion,
  internalStale,
} from '../../public/app/territories/throw-away.ts'
import { deleteRefusal, refusal } from '../../public/page/write-outcome.ts'
import { batches } from '../../public/data/paged.ts'

const today = '2026-09-25'
const person = (name: string, role: string, rest: Partial<Person> = {}): Person => ({
  id: name,
  name,
  email: `${name.toLowerCase()}@marsh.example`,
  role,
  territory_id: null,
  dealer_id: null,
  distributor_id: 'marsh',
  ...rest,
})
const covers = (who: string, role: string, scope_id: string, ends_on: string | null = null): Assignment => ({
  person_id: who,
  person_name: who,
  role,
  scope_kind: 'territory',
  scope_id,
  starts_on: '2026-01-01',
  ends_on,
})
const store = (id: string, territory_id: string, group_id: string | null = null): Store => ({
  id,
  name: id,
  territory_id,
  group_id,
  archived_at: null,
})
const territory = (name: string) => ({ id: name, name, distributor_id: 'marsh' })
const byTerritory = (...stores: Store[]) =>
  new Map(['01', '12'].map(id => [id, stores.filter(one => one.territory_id === id)]))

describe('where people stand', () => {
  const ann = person('Ann', 'distributor_admin', { territory_id: '01' })
  const sam = person('Sam', 'sales_manager')
  const dee = person('Dee', 'driver', { territory_id: '12' })
  const rae = person('Rae', 'fieldhand', { territory_id: '12' })
  const joy = person('Joy', 'fieldhand')
  const pat = person('Pat', 'parts', { dealer_id: 'Alder Ford', territory_id: '12' })
  const lou = person('Lou', 'parts', { dealer_id: 'Far Away Ford', territory_id: '12' })

  test.each([
    ['who runs it', rae, [], true],
    ['who covers it in the present role, today still', sam, [covers('Sam', 'sales_manager', '12', today)], true],
    ['who covered it until yesterday', sam, [covers('Sam', 'sales_manager', '12', '2026-09-24')], false],
    ['who covered it in an earlier role', sam, [covers('Sam', 'fieldhand', '12')], false],
    ['a driver who stands on it', dee, [], false],
    ['a store login that carries it', pat, [], false],
  ])('%s', (_, who, rows, on) => {
    expect(runsOrCovers(who, '12', rows, today)).toBe(on)
  })

  test('the tree holds everybody once, and those who run or cover a territory there as well', () => {
    const places = placePeople(
      [ann, sam, dee, rae, joy, pat, lou],
      {
        TERRS: [territory('01'), territory('12')],
        ACCT_BY: byTerritory(store('Birch Auto', '12'), store('Alder Ford', '12')),
        ASSIGNS: [covers('Sam', 'sales_manager', '12')],
      },
      today,
    )
    const names = (people: Person[]) => people.map(({ name }) => name).join(' ')
    expect([places.admins, places.management, places.warehouse, places.rest].map(names)).toEqual([
      'Ann',
      'Sam',
      'Dee',
      'Joy Lou',
    ])
    expect(
      places.territories.map(({ reps, stores }) => [
        names(reps),
        ...stores.map(one => `${one.store.name}: ${names(one.logins)}`),
      ]),
    ).toEqual([['Ann'], ['Sam Rae', 'Alder Ford: Pat']])
  })

  test('namesakes are told apart by their address, those without a name need none', () => {
    const nameless = person('x', 'fieldhand', { name: null, email: 'Rae' })
    expect(
      toldApart([rae, person('Rae', 'fieldhand', { email: 'rae.2@marsh.example' }), joy, nameless]).map(
        ({ email }) => email,
      ),
    ).toEqual(['rae@marsh.example', 'rae.2@marsh.example', null, null])
  })
})

test('several stores are reached through one group, and none is taken out of its own', () => {
  const [a, b, c] = [store('a', '12', 'g1'), store('b', '12'), store('c', '12', 'g2')]
  const groups = [{ id: 'g1', name: 'Thistledown' }]
  expect(groupPlan([a], groups)).toEqual({ needed: false })
  expect(groupPlan([a, b], groups)).toEqual({ needed: true, conflict: null, reuse: groups[0], add: [b] })
  expect(groupPlan([b, store('d', '05')], groups)).toMatchObject({ reuse: null, add: [{ id: 'b' }, { id: 'd' }] })
  expect(groupPlan([a, b, c], groups)).toMatchObject({
    conflict: expect.stringContaining('different groups (Thistledown and a group)') as string,
  })
})

describe('throw-away accounts', () => {
  const organisation = (...accounts: [name: string, territory: string, kind: string | null][]) => ({
    TERRS: [territory('01'), territory('12')],
    ACCT_BY: byTerritory(...accounts.map(([name, on]) => store(name, on))),
    SETT_BY: new Map(accounts.map(([name, , internal_kind]) => [name, { internal_kind }])),
    VANS: new Map(['01', '12'].map(id => [id, []])),
  })
  const both = organisation(['01 Throw-away', '01', 'writeoff'], ['12 Throw-away', '12', 'writeoff'])

  test.each([
    ['Create the throw-away accounts', organisation(['12 Throw-away', '12', null])],
    ['Create 1 missing throw-away account', organisation(['12 Gifts', '12', 'writeoff'])],
    ['Create 2 missing throw-away accounts', organisation(['12 Promo', '12', 'promo'])],
    [
      'Tidy the throw-away accounts',
      organisation(['01 Throw-away', '01', 'writeoff'], ['12 Write-off', '12', 'writeoff']),
    ],
    [null, organisation(['01 Throw-away', '01', 'writeoff'], ['12 Write-Off', '12', 'writeoff'])],
    [null, { ...organisation(), TERRS: [] }],
    ['Create 1 missing van', { ...both, VANS: new Map([['01', []]]) }],
    ['Create 1 missing throw-away account', { ...organisation(['12 Gifts', '12', 'writeoff']), VANS: new Map() }],
    [null, { ...both, VANS: null }],
  ])('the flag counts, not the name: %s', (offer, given) => {
    expect(internalOffer(given)).toBe(offer)
  })

  test('the question names every account, and every territory that gets a van', () => {
    const given = organisation(['12 Write-off', '12', 'writeoff'], ['12 Promo', '12', 'promo'])
    expect(internalQuestion(internalMissing(given), internalStale(given), given.TERRS).split('\n\n')).toEqual([
      "CREATE 1, flagged as the territory's own so nothing sold to them counts as revenue:\n  01 Throw-away",
      'CREATE 2 vans, without which a territory has no inventory:\n  01\n  12',
      'RENAME 1:\n  12 Write-off → 12 Throw-away',
      'REMOVE 1 equipment and promo account from the earlier shapes (a machine on loan belongs to the equipment register, not an account) — only if nothing is on them:\n  12 Promo',
      'Go ahead?',
    ])
  })
})

describe('what became of a write', () => {
  const rows = (count: number) => ({ data: Array.from({ length: count }), error: null })
  const lost = { data: null, error: { message: '' } }

  test('counts only with the rows that come back', () => {
    expect([refusal(rows(2), 2), refusal(rows(1), 2), refusal(rows(0)), refusal(lost)]).toEqual([
      null,
      'this login may not change this',
      'this login may not change this',
      'the server refused',
    ])
  })

  test.each([
    ['all went', rows(2), rows(9), null],
    ['one was gone before', rows(1), rows(0), null],
    ['one still stands', rows(1), rows(1), 'this login may not change this'],
    ['nobody can say', rows(0), lost, 'the server refused'],
    ['refused', lost, rows(0), 'the server refused'],
  ])('a delete: %s', async (_, answer, left, problem) => {
    expect(await deleteRefusal(answer, 2, () => Promise.resolve(left))).toBe(problem)
  })

  test('a long list of ids travels in lots', () => {
    expect(batches(Array.from({ length: 301 }, (_, i) => i)).map(some => some.length)).toEqual([150, 150, 1])
    expect(batches([])).toEqual([])
  })
})
