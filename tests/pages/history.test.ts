import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { givePassword, requestsOn, settles } from './kit.ts'
import { gate, late, pathOf, refusing } from './line.ts'

const { site, open } = frame()

let distributor: string
let admin: Login

beforeEach(async () => {
  ;({ id: distributor } = await aDistributor(site.backend))
  admin = await site.backend.login({ role: 'distributor_admin', distributor_id: distributor })
})

/** Writes what dealers bought, for every dealer number and month of the two ranges. `cost` is SQL for the amount. */
const bought = (
  numbers: [from: number, to: number],
  months: [from: string, to: string],
  cost: string,
  code = "'T1'",
  make = 'null',
) =>
  site.backend.sql(
    `insert into rn_history_months (distributor_id, territory_code, dealer_name, year, month, visits, cost, segment, manufacturer)
     select $1, ${code}, 'Dealer ' || n, extract(year from m), extract(month from m), 1, ${cost}, 'dealership', ${make}
     from generate_series(${numbers.join()}) n, generate_series('${months[0]}-01'::date, '${months[1]}-01', interval '1 month') m`,
    [distributor],
  )

const title = (page: Page) => page.locator('#title')
const named = (page: Page, name: string) => page.locator('#body').getByRole('button', { name, exact: true })
const today = { now: '2026-10-15T09:00' }

test('a part year is compared with the same months of the last one, rung by rung, and Back walks up again', async () => {
  const code = "case when n <= 6 then 'T1' else 'T2' end"
  await bought([1, 10], ['2025-01', '2025-12'], '80', code)
  await bought([1, 10], ['2026-01', '2026-08'], '100', code)
  await bought([1, 4], ['2026-09', '2026-09'], '100', code)
  // A German tablet groups thousands by points: figures stay as the distributor writes them.
  const page = await open('history.html?d=T1%7CNobody', { who: admin, locale: 'de-DE', ...today })
  await settles(() => title(page).innerText()).toBe('Dashboard — dealerships in every territory')
  const tiles = () => words(page, '#tiles')
  expect(await tiles()).toContain(
    'Purchases 2026 to date $8,000 Jan – Aug · Sep partial, left out · invoiced by V&O Same months 2025 $6,400',
  )
  expect(await tiles()).toContain('+25%')

  await page.getByRole('button', { name: 'Territories', exact: true }).click()
  await named(page, 'T1').click()
  await settles(() => title(page).innerText()).toBe('Dashboard — dealerships in territory T1')
  expect(await words(page, '#hRank tfoot')).toBe('Total $4,800 $3,840 +25% $5,760 52')
  await named(page, 'Dealer 3').click()
  await page.reload()
  await settles(() => title(page).innerText()).toBe('Dashboard — Dealer 3')
  expect(Object.fromEntries(new URL(page.url()).searchParams)).toMatchObject({ c: 'T1', d: 'T1|Dealer 3' })
  expect(await tiles()).toContain('$800 Jan – Aug · Sep partial')
  await page.goBack()
  await settles(() => title(page).innerText()).toBe('Dashboard — dealerships in territory T1')
  await page.goBack()
  await settles(() => title(page).innerText()).toBe('Dashboard — dealerships in every territory')

  // With a fifth buyer, September has half as many buyers as the busiest month, and counts as complete. The device's copy is out of date now.
  await bought([5, 5], ['2026-09', '2026-09'], '100', code)
  await page.reload()
  await settles(tiles).toContain('$8,500 Jan – Sep · invoiced by V&O Same months 2025 $7,200')
  expect(await tiles()).toContain('+18%')

  // Without signal the copy serves, and says which figures are missing from it.
  await site.line.cut()
  await page.reload()
  await settles(tiles).toContain('$8,500 Jan – Sep')
  expect(await words(page, '#liveNote')).toContain('so these figures are the runsheets alone')
})

test('what dealers bought stands without what they sold, which comes last', async () => {
  await bought([1, 2], ['2026-01', '2026-03'], '100')
  const sold = { product_code: 'K7', product_name: 'Flush', monthly: [50, 50, 50], total: 150 }
  const seller = { distributor_id: distributor, territory_code: 'T1', dealer_name: 'Dealer 3', year: 2026 }
  await aRow(site.backend, 'rn_history_products', { ...seller, ...sold })
  const isOut = refusing('rpc/rn_history_bundle')
  site.line.by((call, pass) => (pathOf(call).includes('p_part=rv') ? isOut(call, pass) : pass()))
  const page = await open('history.html', { who: admin, ...today })
  await settles(() => words(page, '#body')).toContain('reported selling could not be read: out of order')
  expect(await words(page, '#tiles')).toMatch(/^Purchases 2026 to date \$600 .* Revenue guide — .* Dealerships 2 /)
  const revenue = page.getByRole('button', { name: 'Revenue guide' })
  expect(await revenue.isDisabled()).toBe(true)

  site.line.by()
  await page.reload()
  await settles(() => words(page, '#hProds tbody')).toContain('K7 Flush')
  expect(await words(page, '#tiles')).toMatch(/Revenue guide \$150 .* Dealerships 3 /)
  await revenue.click()
  await settles(() => words(page, '#hRank tbody')).toMatch(/^1 Dealer 3/)
})

test('dealers are put into a group by hand, which a reload keeps; one that somebody else deleted loses no ticks', async () => {
  await bought([1, 5], ['2026-01', '2026-01'], '100', undefined, "case when n > 2 then 'Toyota' end")
  const { land } = late(site.line, 'rn_history_bundle')
  const page = await open('history.html', { who: admin, ...today })
  await page.locator('#groupsOpen:disabled').waitFor()
  land()
  await page.locator('#groupsOpen').click()
  await page.getByLabel('Find').fill('toyota')
  await page.getByRole('button', { name: 'Tick all shown', exact: true }).click()
  await page.getByRole('button', { name: 'Save group' }).click()
  await settles(() => words(page, '#groupMsg')).toBe('Give the group a name.')
  await page.getByLabel('Group name').fill('Toyota stores')
  await page.getByRole('button', { name: 'Save group' }).click()
  await settles(() => title(page).innerText()).toBe('Dashboard — group Toyota stores')
  await page.reload()
  await settles(() => title(page).innerText()).toBe('Dashboard — group Toyota stores')
  expect(await words(page, '#hRank tfoot')).toContain('$300')

  const edit = async (tab: Page) => {
    await tab.getByRole('button', { name: 'Edit group' }).click()
    await tab.getByLabel('Dealer 1').check()
  }
  const other = await open(page.url().split('/').at(-1)!, page.context())
  await edit(other)
  // While the other page has the group open, somebody takes Dealer 5 out of it. Saving there must not put it back.
  await page.getByRole('button', { name: 'Edit group' }).click()
  await page.getByLabel('Dealer 5').uncheck()
  await page.getByRole('button', { name: 'Save changes' }).click()
  await settles(() => words(page, '#hRank tfoot')).toContain('$200')
  await other.getByRole('button', { name: 'Save changes' }).click()
  await settles(() => words(other, '#hRank tbody')).toMatch(/Dealer 1.*Dealer 3.*Dealer 4/)
  expect(await other.locator('#hRank tbody tr').count()).toBe(3)
  // If two people rename the group, the second one is told.
  await other.getByRole('button', { name: 'Edit group' }).click()
  await other.getByLabel('Group name').fill('Asian makes')
  await site.backend.sql(`update rn_report_groups set name = 'Toyotas' where name = 'Toyota stores'`)
  await other.getByRole('button', { name: 'Save changes' }).click()
  await settles(() => words(other, '#groupMsg')).toContain('This has changed since you opened it: name is Toyotas now.')
  await other.getByRole('button', { name: 'Save changes' }).click()
  await settles(() => title(other).innerText()).toBe('Dashboard — group Asian makes')

  await other.getByRole('button', { name: 'Edit group' }).click()
  await other.getByLabel('Dealer 2').check()
  await page.reload()
  await page.getByRole('button', { name: 'Edit group' }).click()
  await page.getByRole('button', { name: 'Delete group' }).click()
  await page.locator('dialog').getByRole('button', { name: 'Delete' }).click()
  await settles(() => title(page).innerText()).toBe('Dashboard — dealerships in every territory')
  expect(new URL(page.url()).searchParams.get('g')).toBeNull()
  await other.getByRole('button', { name: 'Save changes' }).click()
  await settles(() => words(other, '#groupMsg')).toBe('Could not save: this group has been deleted.')
  expect(await other.getByLabel('Dealer 2').isChecked()).toBe(true)
})

test('a long list shows fifty at a time, or only those that buy less than last year', async () => {
  await bought([1, 120], ['2025-01', '2025-01'], '100')
  await bought([1, 120], ['2026-01', '2026-01'], 'n')
  const page = await open('history.html', { who: admin, ...today })
  await settles(() => words(page, '#hRank .sub')).toContain('50 of 120 shown')
  await page.getByRole('button', { name: 'See 50 more' }).click()
  await page.getByRole('button', { name: 'See 20 more' }).click()
  expect(await page.locator('#hRank tbody tr').count()).toBe(120)

  const address = page.url()
  const declining = page.locator('#hMovers').getByRole('button', { name: 'Declining' })
  await declining.click()
  await settles(() => words(page, '#hRank .sub')).toContain('50 of 99 shown. Showing declining only · show all.')
  expect(await words(page, '#hLead')).toMatch(/Dealer 99.*Dealer 98/)
  expect(await words(page, '#hLead')).not.toContain('Dealer 100')
  expect(page.url()).toBe(address)
  await declining.click()
  await settles(() => words(page, '#hRank .sub')).toContain('50 of 120 shown.')
})

test('the people of several stores see them all, then one; a rep sees the page of an account as they do', async () => {
  const territory = await aTerritory(site.backend, distributor, { name: '32' })
  const group = await aRow(site.backend, 'account_groups', { distributor_id: distributor, name: 'Elm Group' })
  const [elm] = await Promise.all(
    ['Elm Ford', 'Oak Kia'].map(name => aStore(site.backend, territory, { name, group_id: group.id })),
  )
  await bought([1, 2], ['2026-01', '2026-03'], '100')
  await bought([2, 3], ['2026-04', '2026-10'], '100')
  await site.backend.sql(
    `update rn_history_months set account_id = $1 where dealer_name = 'Dealer 1' and distributor_id = $2`,
    [elm!.id, distributor],
  )
  await aRow(site.backend, 'rn_history_products', {
    distributor_id: distributor,
    territory_code: 'T1',
    dealer_name: 'Dealer 1',
    account_id: elm!.id,
    year: 2026,
    product_code: 'K7',
    product_name: 'Flush',
    monthly: [50, 50, 50],
    total: 150,
  })
  const store = { role: 'manager', distributor_id: distributor, dealer_id: elm!.id, territory_id: territory.id }
  const manager = await site.backend.login(store)
  await aRow(site.backend, 'role_assignments', {
    distributor_id: distributor,
    person_id: manager.id,
    role: 'manager',
    scope_kind: 'group',
    scope_id: group.id,
  })
  const page = await open('history.html', { who: manager, ...today })
  await settles(() => title(page).innerText()).toBe('Your KX Program — all your stores')
  expect(await words(page, '#hRank .sub')).toContain('No card history is matched yet for Oak Kia — it is still yours')
  // The chosen product stays chosen when the person goes on to one store.
  await page.locator('#body [data-product=K7]').first().click()
  // The store is listed under its present name, not under that of its history.
  await named(page, 'Elm Ford').click()
  await settles(() => words(page, '#tiles')).toContain('Dealer Elm Ford')
  expect(new URL(page.url()).search).toBe(`?s=${elm!.id}&p=K7`)
  await page.getByLabel('Store').selectOption('Oak Kia')
  await settles(() => words(page, '#body')).toBe('No history is matched to your account yet.')

  const rep = await site.backend.login({ role: 'fieldhand', distributor_id: distributor, territory_id: territory.id })
  const account = `history.html?a=${elm!.id}&from=${encodeURIComponent(`accounts.html?a=${elm!.id}`)}`
  const other = await open(account, { who: rep, ...today })
  await settles(() => words(other, '#tiles')).toContain('Dealer Elm Ford')
  expect(await title(other).innerText()).toBe('Revenue reporting — Elm Ford')
  // What other dealers have bought since shows both readers that the year's figures reach to September.
  const own = await open(`history.html?s=${elm!.id}`, { who: manager, ...today })
  for (const reader of [own, other]) {
    await reader.getByTitle('What V&O invoiced').click()
    await settles(() => words(reader, '#tiles')).toContain('Purchases 2026 to date $300 Jan – Sep ·')
  }
  const warehouse = await site.backend.login({ role: 'warehouse_manager', distributor_id: distributor })
  const beyond = await open(account, { who: warehouse, ...today })
  await settles(() => words(beyond, '#body')).toBe("Your login can't see what Elm Ford sells.")
  await other.getByRole('button', { name: 'Back to the account' }).click()
  await other.waitForURL(/accounts\.html/)
  await other.goto(`history.html?a=${distributor}`)
  await settles(() => words(other, '#body')).toBe('That account is not one you can see.')
})

test('figures that arrive after somebody else has signed in are not kept on the device', async () => {
  await bought([1, 1], ['2026-01', '2026-01'], '80')
  const other = await site.backend.login({ role: 'distributor_admin', distributor_id: distributor })
  const password = await givePassword(site.backend, other)
  const [asked, figures, reload] = [gate(), gate(), gate()]
  site.line.by(async ({ path }, pass) => {
    if (!path.includes('rn_history_bundle')) return pass()
    asked.open()
    await figures.opened
    return pass()
  })
  const page = await open('history.html', { who: admin, ...today })
  await asked.opened
  // Playwright doesn't look into a page that is about to be loaded again. So the page itself notes what it has drawn.
  await page.evaluate(() => {
    const note = () => {
      if (document.getElementById('tiles')?.textContent.includes('$80'))
        setTimeout(() => localStorage.setItem('test.drawn', 'yes'))
    }
    new MutationObserver(note).observe(document, { subtree: true, childList: true })
  })
  const tab = await open('app.html', page.context())
  await tab.locator('#signout').click()
  site.files.by(async ({ path }, pass) => {
    if (path.startsWith('/history.html')) await reload.opened
    return pass()
  })
  await tab.locator('#email').fill(other.email)
  await tab.locator('#pass').fill(password)
  await tab.locator('#signin').click()
  // On a weak line, the Dashboard goes on for a while until it is loaded again for the other login.
  await settles(() => requestsOn(page).some(request => request.includes('/history.html'))).toBe(true)
  figures.open()
  await settles(() => tab.evaluate(() => localStorage.getItem('test.drawn'))).toBe('yes')
  const kept = await tab.evaluate(
    () =>
      new Promise(done => {
        const opening = indexedDB.open('rn-history', 2)
        opening.onupgradeneeded = () => opening.result.createObjectStore('b')
        opening.onsuccess = () => {
          const keys = opening.result.transaction('b').objectStore('b').getAllKeys()
          keys.onsuccess = () => done(keys.result)
        }
      }),
  )
  expect(kept).toEqual([])
  reload.open()
})
