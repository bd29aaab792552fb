// Special orders asked for on the Inventory tab. An admin looks after territory 12; Rae is its rep.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { settles } from './kit.ts'
import { refusing } from './line.ts'

const { site, open } = frame()

let distributor_id: string
let territory: Row
let store: Row
let admin: Login
let rae: Login

beforeEach(async () => {
  const { backend } = site
  distributor_id = String((await aDistributor(backend)).id)
  territory = await aTerritory(backend, distributor_id, { name: '12' })
  store = await aStore(backend, territory, { name: 'Main St. Motors' })
  admin = await backend.login({ role: 'distributor_admin', distributor_id, territory_id: territory.id, name: 'Ada' })
  rae = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Rae' })
  await aRow(backend, 'rn_products', { distributor_id, part_no: 'S1', description: 'Drum pump', special_order: true })
  for (const part_no of ['0071', '71']) await aRow(backend, 'rn_products', { distributor_id, part_no })
})

async function card(who: Login): Promise<Page> {
  const page = await open(`stock.html?t=${territory.id}`, { who, now: '2026-10-13T09:00' })
  await page.locator('#soHead').click()
  return page
}

async function ask(page: Page, part: string, qty: string): Promise<void> {
  await page.locator('#soPart').fill(part)
  await page.locator('#soQty').fill(qty)
  await page.locator('#soRaise').click()
}

test('asked for in a rep’s name, once, changed and withdrawn', async () => {
  const page = await card(admin)
  await settles(() => words(page, '#soEmpty')).toBe('Nothing has been asked for on this territory yet.')
  await settles(() => page.locator('#soFor option').allInnerTexts()).toEqual(['me', 'Rae'])
  await ask(page, 'S1', '2')
  expect(await words(page, '#soMsg')).toBe('Pick the account this is for.')
  await page.locator('#soAcct').selectOption(store.id)
  await page.locator('#soFor').selectOption('Rae')
  await ask(page, 'S1', `1${'0'.repeat(99)}`)
  await settles(() => words(page, '#soMsg')).toBe(
    'Could not raise the request: 1e+99 on one order? Check the quantity.',
  )
  await ask(page, 'S1', '2')
  await settles(() => words(page, '#soMsg')).toBe(
    "Special order requested: 2 × S1 for Main St. Motors in Rae's name — waiting for a distributor admin to approve it.",
  )
  expect(await words(page, '#soRows')).toMatch(
    /^Main St\. Motors S1 Drum pump 2 — [\d/]+ Rae entered by you waiting for approval Change…$/,
  )
  expect(await words(page, '#soHead')).toBe('Special orders · 1 open')
  await ask(page, 's1', '5')
  await settles(() => words(page, '#soMsg')).toMatch(
    /^Already asked for: 2 × s1 on [\d/]+ — waiting for approval\. Nothing was raised again\.$/,
  )

  const hints = {
    S1: 'S1 — Drum pump',
    '0071': '0071 — not marked special order in the catalogue; the request will still go',
    '00071': 'More than one product answers to “00071” — type the full number, or it goes as typed.',
    nix: 'The catalogue cannot place “nix” — it will be sent exactly as typed.',
  }
  for (const [part, hint] of Object.entries(hints)) {
    await page.locator('#soPart').fill(part)
    expect(await words(page, '#soHint')).toBe(hint)
  }

  const own = await card(rae)
  await settles(() => words(own, '#soRows')).toContain('you entered by Ada')
  expect(await own.locator('#soFor').isVisible()).toBe(false)
  await own.locator('#soRows button').click()
  await own.locator('#rnSoEdit [name=qty]').fill('3')
  await own.locator('#rnSoEdit [name=save]').click()
  await settles(() => words(own, '#soMsg')).toBe('Changed — 3 × S1, still waiting for approval.')
  await own.locator('#soRows button').click()
  for (let tap = 0; tap < 2; tap++) await own.locator('#rnSoEdit [name=withdraw]').click()
  await settles(() => words(own, '#soMsg')).toBe('Withdrawn — the request for S1 is gone.')
})

test('who withdraws what a call has requested is told to take it off the call, where that can be done', async () => {
  const { backend } = site
  const ours = { distributor_id, account_id: store.id }
  const call = await aRow(backend, 'rn_visits', { ...ours, visit_date: '2026-10-12', status: 'open' })
  await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no: 'S1', ordered: 2 })
  const withdraw = async () => {
    await aRow(backend, 'rn_special_orders', {
      ...ours,
      part_no: 'S1',
      qty: 2,
      requested_by: rae.id,
      visit_id: call.id,
    })
    const page = await card(rae)
    await page.locator('#soRows button').click()
    for (let tap = 0; tap < 2; tap++) await page.locator('#rnSoEdit [name=withdraw]').click()
    return () => words(page, '#soMsg')
  }
  await settles(await withdraw()).toBe(
    'Withdrawn — the request for S1 is gone. Its visit still orders S1: take it off there, too, or it is requested again.',
  )
  const pulled = { status: 'ordered', ordered_at: '2026-10-12T15:00Z', pulled_at: '2026-10-12T16:00Z' }
  await aDocument(backend, store, { visit_id: call.id, pulled_by: admin.id, ...pulled })
  await settles(await withdraw()).toBe('Withdrawn — the request for S1 is gone.')
})

test('an order that was asked for since the page was opened is listed once the page names it', async () => {
  const page = await card(rae)
  await settles(() => words(page, '#soEmpty')).toBe('Nothing has been asked for on this territory yet.')
  await aRow(site.backend, 'rn_special_orders', {
    distributor_id,
    account_id: store.id,
    part_no: 'S1',
    qty: 2,
    requested_by: admin.id,
  })
  await page.locator('#soAcct').selectOption(store.id)
  await ask(page, 'S1', '2')
  await settles(() => words(page, '#soMsg')).toContain('Already asked for: 2 × S1')
  expect(await words(page, '#soRows')).toContain('Main St. Motors S1')
})

test('an order is open until the store has signed for it, and what could not be read is not none', async () => {
  const { backend } = site
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  const paper = (ink: Row) => aDocument(backend, store, ink)
  const order = (part_no: string, values: Row) =>
    aRow(backend, 'rn_special_orders', {
      distributor_id,
      account_id: store.id,
      part_no,
      qty: 1,
      requested_by: rae.id,
      requested_at: '2026-10-12T12:00:00Z',
      ...values,
    })
  const filled = { status: 'fulfilled', fulfilled_at: '2026-10-12T12:00:00Z', invoiced_at: '2026-10-12T12:00:00Z' }
  await order('P1', { ...filled, invoice_id: (await paper({ signed_on_paper: true })).id })
  const unsigned = await paper({})
  await order('P2', { ...filled, invoice_id: unsigned.id })
  await order('P3', { status: 'declined', declined_at: '2026-10-12T12:00:00Z' })
  await order('P4', { ...filled, invoiced_at: null })
  await order('P5', { ...filled, invoiced_at: null, refused_at: '2026-10-13T12:00:00Z' })
  site.line.by(refusing('rn_special_orders'))
  const page = await card(rae)
  await settles(() => words(page, '#soUnread')).toBe('Could not read the special orders: out of order')
  expect(await page.locator('#soEmpty').isVisible()).toBe(false)
  site.line.by()
  await page.reload()
  await page.locator('#soHead').click()
  const rows = () =>
    page
      .locator('#soRows tr')
      .evaluateAll(all =>
        all
          .map(row => [row.children[1], row.children[6]].map(cell => (cell as HTMLElement).innerText.trim()).join(': '))
          .sort(),
      )
  const outstanding = [
    `P2: filled · on invoice ${unsigned.document_no ?? ''}, not signed yet`,
    'P4: filled · in the warehouse, to deliver Turn down…',
  ]
  await settles(rows).toEqual(outstanding)
  expect(await words(page, '#soAll')).toBe('Show finished and declined too (3)')
  await page.locator('#soAll').click()
  await settles(rows).toEqual(
    ['P1: filled · signed for', ...outstanding, 'P3: declined', 'P5: filled · turned down by the customer'].sort(),
  )
  page.on('dialog', dialog => void dialog.accept('no more trucks'))
  await page.getByRole('button', { name: 'Turn down…' }).click()
  await settles(() => words(page, '#soMsg')).toBe(
    'Turn-down asked — 1 × P4 for Main St. Motors closes when it is approved in Requests.',
  )
  await settles(async () => (await rows()).find(row => row.startsWith('P4'))).toBe(
    'P4: filled · turned down, waiting for approval in Requests',
  )
  expect(await page.locator('#soRows button').count()).toBe(0)
})
