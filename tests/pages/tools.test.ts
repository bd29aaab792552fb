import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, aVan, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { quiet, settles } from './kit.ts'
import { late, losing, refusing } from './line.ts'

const { site, open } = frame()

let north: Row
let van: Row
let alder: Row
let admin: Login

/** The van had 10 units, and 4 of them were sold to Alder Ford on a call with 3 lines. The call also has a draft. */
beforeEach(async () => {
  const { backend } = site
  const { id: distributor_id } = await aDistributor(backend)
  north = await aTerritory(backend, distributor_id, { name: 'North' })
  van = await aVan(backend, north)
  alder = await aStore(backend, north, { name: 'Alder Ford' })
  admin = await backend.login({ role: 'distributor_admin', distributor_id })
  const call = await aCall(backend, alder, { visit_date: '2026-10-09' })
  for (const part_no of ['5068', '5070', '5072'])
    await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no, ordered: 4 })
  const sale = await aDocument(backend, alder, { visit_id: call.id, status: 'signed', document_no: 'A1' })
  await aDocument(backend, alder, { visit_id: call.id, status: 'draft' })
  const moved = { distributor_id, location_id: van.id, part_no: '5068' }
  await aRow(backend, 'rn_stock_moves', { ...moved, qty: 10, reason: 'purchase' })
  await aRow(backend, 'rn_stock_moves', { ...moved, qty: -4, reason: 'sale', invoice_id: sale.id })
})

/** The calls and documents of Alder Ford, and what the van holds. */
async function left(): Promise<number[]> {
  const [row] = await site.backend.sql(
    `select (select count(*)::int from rn_visits where account_id = $1) as calls,
       (select count(*)::int from rn_invoices where account_id = $1) as documents,
       (select sum(qty)::int from rn_stock_moves where location_id = $2) as hand`,
    [alder.id, van.id],
  )
  return Object.values(row!)
}

const count = (page: Page, label: string) => page.locator('#counts tr', { hasText: label }).locator('.n')
const clear = (page: Page, label: string) => page.getByRole('button', { name: `Clear ${label}` })
const last = (page: Page) => page.locator('#log > :last-child')
const remove = (page: Page) => page.getByRole('button', { name: 'Delete', exact: true })

async function confirm(page: Page): Promise<void> {
  await page.getByLabel('Type DELETE to confirm.').fill(' DELETE ')
  await remove(page).click()
}

test('documents go with the stock that they moved, after a word typed exactly', async () => {
  const page = await open('app.html', { who: admin })
  await page.getByRole('link', { name: 'Test data' }).click()
  await page.getByLabel('Account').selectOption('Alder Ford')
  await clear(page, 'Invoices').click()
  await page.locator('#mRemove.on').waitFor()
  expect(await words(page, '#removeBody')).toContain(
    'From Alder Ford. This cannot be undone. 2 documents, 1 of them signed for. Their stock movements go with them,',
  )
  await page.getByLabel('Type DELETE to confirm.').fill('delete')
  expect(await remove(page).isDisabled()).toBe(true)
  await confirm(page)
  await settles(() => last(page).innerText()).toBe('✓ cleared every invoice, OEM slip and credit memo from Alder Ford')
  await settles(() => count(page, 'Invoices').innerText()).toBe('0')
  expect(await clear(page, 'Invoices').count()).toBe(0)
  expect(await left()).toEqual([1, 0, 10])
})

test('a call goes with its paper, but not with a signature that nobody was asked about', async () => {
  const page = await open(`tools.html?t=${north.id}&a=${alder.id}`, { who: admin })
  const [, draft] = await site.backend.sql('select id from rn_invoices where account_id = $1 order by status desc', [
    alder.id,
  ])
  const ask = async () => {
    await page.getByRole('button', { name: 'Delete the visit of 2026-10-09' }).click()
    await page.locator('#mRemove.on').waitFor()
  }
  await ask()
  expect(await words(page, '#removeBody')).toContain(
    'Alder Ford — 3 lines, and the 2 documents it raised (1 signed for). Their stock movements go too,',
  )
  // The rep has the draft signed while the question is open here.
  await site.backend.sql(`update rn_invoices set status = 'signed', document_no = 'A2' where id = $1`, [draft!.id])
  await confirm(page)
  await settles(() => last(page).innerText()).toBe(
    '✗ Stock movements not cleared, so nothing was deleted: Somebody has signed one of these documents meanwhile.',
  )
  expect(await left()).toEqual([1, 2, 6])

  // The rep saves the call again while the question is open once more.
  await ask()
  expect(await words(page, '#removeBody')).toContain('(2 signed for)')
  await site.backend.sql('update rn_visits set updated_at = now() where account_id = $1', [alder.id])
  await confirm(page)
  await settles(() => last(page).innerText()).toBe('✗ The call has changed since you opened it.')
  expect(await left()).toEqual([1, 2, 6])

  await ask()
  // The call and its documents are deleted, but the answer is lost.
  site.line.by(losing('rpc/rn_purge_documents'))
  await confirm(page)
  await settles(() => last(page).innerText()).toBe('✓ deleted the visit of 2026-10-09 and its 2 documents')
  await page.getByText('No visits recorded.').waitFor()
  expect(await left()).toEqual([0, 0, 10])
})

test('the question names the stores whose documents go, though somebody chooses another one while these are read', async () => {
  await aStore(site.backend, north, { name: 'Birch Auto' })
  const page = await open(`tools.html?t=${north.id}`, { who: admin })
  const { asked, land } = late(site.line, 'rn_invoices?')
  await clear(page, 'Visits').click()
  await asked
  await page.getByLabel('Account').press('b')
  await quiet(page, () => 1)
  land()
  await page.locator('#mRemove.on').waitFor()
  expect(await words(page, '#removeBody')).toContain(
    'From territory North — all 2 accounts. This cannot be undone. The 2 documents these calls raised go too,',
  )
})

test('what could not be read is neither counted nor cleared', async () => {
  site.line.by(refusing('rn_account_tallies'))
  const page = await open(`tools.html?t=${north.id}`, { who: admin })
  await settles(() => last(page).innerText()).toBe('✗ out of order')
  expect(await count(page, 'Invoices').innerText()).toBe('—')
  expect(await count(page, 'Contacts').innerText()).toBe('0')
  expect(await page.getByRole('button', { name: /^(Clear|Delete)/ }).count()).toBe(0)

  site.line.by(refusing('rpc/rn_purge_documents', 'POST'))
  await page.getByRole('button', { name: 'Refresh' }).click()
  await clear(page, 'Visit lines').click()
  await page.locator('#mRemove.on').waitFor()
  expect(await words(page, '#removeBody')).toContain(
    'From territory North — all 1 account. This cannot be undone. The 2 documents these calls raised go too,',
  )
  await confirm(page)
  await settles(() => last(page).innerText()).toBe(
    '✗ Stock movements not cleared, so nothing was deleted: out of order',
  )
  expect(await left()).toEqual([1, 2, 6])
})

test('the newest calls show, and more when asked for', async () => {
  const { distributor_id } = north
  await aStore(site.backend, north, { name: 'Birch Auto' })
  await site.backend.sql(
    `insert into rn_visits (distributor_id, account_id, visit_date, status)
     select $1, $2, date '2026-09-01' - n, 'complete' from generate_series(1, 120) n`,
    [distributor_id, alder.id],
  )
  const page = await open(`tools.html?t=${north.id}&a=${alder.id}`, { who: admin })
  const rows = page.locator('#callRows tr')
  await settles(() => rows.count()).toBe(100)
  expect(await words(page, '#callRows tr:first-child')).toMatch(/^Alder Ford 2026-10-09 /)
  await settles(() => count(page, 'Visit lines').innerText()).toBe('3')
  expect(await count(page, 'Visits').innerText()).toBe('121')
  await page.getByRole('button', { name: 'See 21 more' }).click()
  await settles(() => rows.count()).toBe(121)
  expect(await page.locator('#moreCalls').isVisible()).toBe(false)
  // For all accounts together, each list shows only its latest twelve.
  await page.getByLabel('Account').selectOption('— all accounts —')
  await settles(() => rows.count()).toBe(12)
})

test('a rep has no business there, and nothing is read for him', async () => {
  const asked: string[] = []
  site.line.by(({ path }, pass) => {
    asked.push(path.split('?')[0]!)
    return pass()
  })
  const { distributor_id, id: territory_id } = north
  const page = await open('tools.html', {
    who: await site.backend.login({ role: 'fieldhand', distributor_id, territory_id }),
  })
  await page.locator('#noAccess').waitFor()
  expect(await words(page, '#noAccess')).toBe(
    'No access Clearing test data is a distributor admin job. You are fieldhand. Back',
  )
  expect(asked.filter(path => path.startsWith('/rest/') && path !== '/rest/v1/profiles')).toEqual([])
})
