// What differs on an iPad: the pages in WebKit, its browsers' engine.
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { aGrant, aRow } from '../backend/make.ts'
import { frame } from './frame.ts'
import { loginOf, settles } from './kit.ts'
import { aRoute } from './route.ts'
import { readyWebKit, startWebKit, type WebKit } from './webkit.ts'

const { site } = frame()

describe.skipIf(!readyWebKit())('in WebKit', () => {
  let tablet: WebKit
  let route: Awaited<ReturnType<typeof aRoute>>

  beforeEach(async () => {
    tablet = await startWebKit()
    route = await aRoute(site.backend, [{ part_no: 'A1', price: 20, par: 12 }], { phone: '555 0100', terms: 'Net 30' })
    await tablet.open(`${site.url}version.json`)
    await tablet.run(items => Object.assign(localStorage, items), { ...loginOf(route.rep), 'rn.motion': 'off' })
  })
  afterEach(() => tablet.stop())

  const text = (selector: string) =>
    settles(() => tablet.run(found => document.querySelector<HTMLElement>(found)?.innerText.trim(), selector))
  const value = (selector: string) =>
    settles(() => tablet.run(found => document.querySelector<HTMLInputElement>(found)?.value, selector))
  const path = () => settles(() => tablet.run(() => location.pathname))
  const onFile = (columns: string, table: string) =>
    site.backend.sql(`select ${columns} from ${table} where distributor_id = $1`, [route.distributor_id])

  /** Opens a page and waits until a box is filled. Then leaves the page by a tab, and comes back. */
  async function openAndReturn(page: string, box: string, filled: string): Promise<void> {
    await tablet.open(site.url + page)
    await value(box).toBe(filled)
    await tablet.click('nav a[href^="invoice.html"]')
    await path().toBe('/invoice.html')
    await tablet.back()
    await path().toBe(`/${page.split('?')[0]}`)
  }

  test('after Back, the next save keeps what was on file', async () => {
    const { store, territory } = route
    await openAndReturn(`accounts.html?t=${territory.id}&a=${store.id}`, '#f_phone', '555 0100')
    await tablet.click('#cardSettings h2')
    await tablet.type('#f_notes', 'Gate code 7')
    await tablet.click('#cardSettings .saveDetail')
    await text('#cardSettings .saveMsg').toBe('Saved.')
    expect(await onFile('phone, terms, notes', 'rn_account_settings')).toEqual([
      { phone: '555 0100', terms: 'Net 30', notes: 'Gate code 7' },
    ])

    // On the check-in sheet, the whole form has `autocomplete="off"`, and not each box.
    const sheet = `checkin.html?t=${territory.id}`
    await tablet.open(site.url + sheet)
    await tablet.type('#f_ending_mileage', '48211')
    await tablet.click('#save')
    await text('#saveMsg').toMatch(/^Saved/)
    await openAndReturn(sheet, '#f_ending_mileage', '48211')
    await tablet.type('#f_notes', 'New tire')
    await tablet.click('#save')
    await text('#saveMsg').toMatch(/^Saved/)
    expect(await onFile('ending_mileage::float, notes', 'rn_week_checkins')).toEqual([
      { ending_mileage: 48211, notes: 'New tire' },
    ])
  })

  test('a page opens where the device has no copy of it', async () => {
    const title = () => settles(() => tablet.run(() => document.title))
    await tablet.open(`${site.url}install.html`)
    // A page that gets narrower, as on a tablet that is turned, still shows its steps whole.
    const cutOff = (width: string) => {
      document.body.style.width = width
      return [...document.querySelectorAll('li')].filter(step => step.scrollHeight > step.offsetHeight).length
    }
    for (const width of ['800px', '500px']) expect(await tablet.run(cutOff, width)).toBe(0)
    await settles(() => tablet.run(() => !!navigator.serviceWorker.controller)).toBe(true)
    await tablet.open(`${site.url}help.html`)
    await tablet.run(async () => {
      const files = await caches.open('runsheet-shell-v3')
      for (const file of await files.keys()) if (!file.url.endsWith('/versions')) await files.delete(file)
    })
    site.files.by(async ({ path }, pass) =>
      path === '/guide.html' ? { status: 302, headers: { location: '/help.html' }, body: Buffer.alloc(0) } : pass(),
    )
    for (const [page, shown] of [
      ['install.html', 'Install — Fieldhand'],
      ['help.html', 'Help & training — Fieldhand'],
      ['install.html', 'Install — Fieldhand'],
      ['guide.html', 'Help & training — Fieldhand'],
    ] as const) {
      await tablet.open(site.url + page)
      await title().toBe(shown)
    }
  })

  test('a call goes from the count to the signed invoice', async () => {
    const { distributor_id, territory, van } = route
    await aGrant(site.backend, distributor_id, 'fieldhand', 'invoice')
    await aRow(site.backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
    const stock = { distributor_id, location_id: van.id, part_no: 'A1', reason: 'count' }
    await aRow(site.backend, 'rn_stock_moves', { ...stock, qty: 100 })
    await tablet.open(`${site.url}visit.html?t=${territory.id}`)
    await tablet.click('#pickRows tr.click td:nth-child(2)')
    const [counted, order] = ['#sheetRows [data-box=count]', '#sheetRows [data-box=order]']
    await tablet.type(counted, '10,0')
    await value(order).toBe('2')
    await tablet.click(order)
    // A sum isn't calculated. It stays as it was typed.
    await tablet.type(counted, '1+2')
    await value(counted).toBe('1+2')
    await value(order).toBe('')
    await tablet.click(order)
    // A click selects the figure in a box, so typing replaces it.
    await tablet.type(counted, '7')
    await value(order).toBe('5')
    await tablet.click('#toSummary')
    await tablet.click('#sumInvoice')
    await tablet.click('#signDoc')
    await tablet.draw('#signPad', [-100, 20], [0, -20], [100, 20])
    await tablet.click('#signSubmit')
    await path().toBe('/visit.html')
    expect(await onFile('status, signature is not null as signed, invoice_total::float', 'rn_invoice_summary')).toEqual(
      [{ status: 'signed', signed: true, invoice_total: 100 }],
    )
    expect(await onFile('part_no, qty::float', 'rn_invoice_lines')).toEqual([{ part_no: 'A1', qty: 5 }])
  })
})
