// Checks every page, view and dialog for accessibility, in a dark and in a light look, and then on a phone's screen. Add a new one to `sights`.
import { source } from 'axe-core'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { built } from './built.ts'
import { frame } from './frame.ts'
import { jumps } from './jumps.ts'
import { quiet, settles } from './kit.ts'
import { runsheetBook } from './runsheet-book.ts'
import { masterHeadings, workbook } from './workbook.ts'

/** The steps that take more than a press. */
const steps: Record<string, (page: Page) => Promise<unknown>> = {
  'choose a workbook': page =>
    page.setInputFiles('#file', {
      name: 'master.xlsx',
      mimeType: 'application/zip',
      buffer: workbook({ West: [masterHeadings, ['12-5', '12-5', 'Chain lube', null, 'Chains', 12, 1, 2, 6.5]] }),
    }),
  'choose cards': page =>
    page.setInputFiles(
      '#files',
      ['Granary Row Garage 2026.xlsx', 'Somebody else.xlsx'].map(name => ({
        name,
        mimeType: 'application/zip',
        buffer: runsheetBook({ name: '', account_no: '' }),
      })),
    ),
  'drop a runsheet': async page => {
    // This runsheet has a call of today. From the runsheet of an earlier year, only the calls would be taken.
    const calls = [{ date: new Date().toISOString().slice(0, 10), counted: { 5068: 4 } }]
    const buffer = runsheetBook({ account_no: '', calls })
    await page.setInputFiles('#cardFile', { name: 'Main Street Motors.xlsx', mimeType: 'application/zip', buffer })
    await page.locator('#cardRead table').waitFor()
  },
  'choose a tracking workbook': page =>
    page.setInputFiles('#bookFile', {
      name: 'Tracking.xlsx',
      mimeType: 'application/zip',
      buffer: workbook({
        Sales: [
          ['Date', null, null, null, null, null, null, 'Weekly Sales'],
          [45_969, null, null, null, null, null, null, 900],
        ],
      }),
    }),
  'choose a bank sheet': async page => {
    const Payments = [
      ['Name', 'Account #', 'Date', 'Amount', 'Dealership'],
      ['Dot Fox', '4444333322221111', 46_290, 12, 'Elm Honda'],
      ['Ida Moss', '123-45-6789', 46_290, 5, 'Nowhere Motors'],
    ]
    const buffer = workbook({ Payments })
    await page.setInputFiles('#file', { name: 'bank.xlsx', mimeType: 'application/zip', buffer })
  },
  'drop workbooks': async page => {
    const machines = [['Town Motors'], [], [], [], ['Equipment'], ['(2) 937', 'S1', 'soon']]
    const files = {
      'Main Street 2026.xlsx': runsheetBook(),
      'Machines.xlsx': workbook({ Index: [['All']], Town: machines }),
      'Old.numbers': Buffer.from(''),
    }
    await page.setInputFiles(
      '#bulkFiles',
      Object.entries(files).map(([name, buffer]) => ({ name, mimeType: 'application/zip', buffer })),
    )
    await page.locator('#equipReview').waitFor()
    await page.locator('#unknownParts select').first().selectOption('point')
  },
  'open the newest document': async page => {
    // On the first days of a week all documents are folded away, in their week, month and year.
    const newest = page.locator('#listRows .doc a').first()
    while (!(await newest.count())) await page.locator('#listRows [aria-expanded=false]').first().click()
    await newest.click()
  },
  'drop a report': async page => {
    const line = (...[type, code, who, qty, paid]: (string | number)[]) => [
      1,
      'Elm',
      type!,
      code!,
      who!,
      'Service',
      qty!,
      5,
      'X',
      null,
      paid!,
    ]
    const Report = [
      ['Account'],
      line('ADV', 7, 'House', 9, 45),
      line('TEC', 8, '', 2, 10),
      line('PART', 'Part', '', 1, 30),
    ]
    const buffer = workbook({ Report })
    await page.setInputFiles('#spiffFile', { name: 'july.xlsx', mimeType: 'application/zip', buffer })
  },
  'share it out': async page => {
    await page.getByLabel('Who is House?').selectOption('split')
    await page.locator('#spWho_0 + button').click()
  },
  'sign on paper': async page => {
    await page.locator('#signBy').fill('Jo')
    await page.locator('#signPaper').click()
  },
  // On its first days, this year has no sales yet.
  'last year': page => page.locator('#year').selectOption({ index: 1 }),
  'type a phone number': page => page.locator('#f_phone').fill('801 555 0199'),
}

const phone = { width: 390, height: 844 }

const warehouse = 'stock.html?w=00000000-0000-4000-8000-000000000600'
const machines = 'accounts.html?a=00000000-0000-4000-8000-000000000325#equipment'
const lent = 'accounts.html?a=00000000-0000-4000-8000-000000000338#equipment'

/** Who looks, where, and what they press to get there. */
const sights: [who: string, address: string, ...presses: string[]][] = [
  ['nobody', 'app.html'],
  ['nobody', 'app.html', '#forgot'],
  ['nobody', 'visit.html'],
  ['nobody', 'install.html'],
  ['nobody', 'nowhere.html'],

  ['ann', 'app.html'],
  ['joy', 'app.html'],
  ['dee', 'app.html'],
  ['ann', 'app.html?v=orgreq'],
  ['ann', 'app.html?v=orgterr'],
  ['ann', 'app.html?v=orgterr', '#terrNew'],
  ['ann', 'app.html?v=orgterr', '#terrRows [data-act=manage]'],
  ['ann', 'app.html?v=orginv'],
  ['ann', 'app.html?v=orginv', '#countOpen'],
  ['ann', 'app.html?v=orgcal'],
  ['ann', 'app.html?v=orgcal', '#noticeNew'],
  ['ann', 'app.html?v=orginvoice'],
  ['ann', 'app.html?v=orgshop'],
  ['ann', 'app.html?v=orgsettings'],
  ['ann', 'app.html?v=settings'],
  ['ann', 'app.html?v=orgequip'],
  ['ann', 'app.html?v=orgequip', '#eqTree .turn'],
  ['ann', 'app.html?v=orgequip', '#eqReturned', '#eqExpand'],
  ['ann', 'app.html?v=orgequip', '#eqTree [data-print]'],
  ['ann', 'app.html?v=orgusers'],
  ['ann', 'app.html?v=orgusers', '#userExpand'],
  ['ann', 'app.html?v=orgusers', '#userAdd'],
  ['ann', 'app.html?v=orgusers', '#userExpand', '[data-person]'],

  ['ann', 'catalog.html'],
  ['ann', 'catalog.html', '#rows tr'],
  ['ann', 'catalog.html', '#newList'],
  ['ann', 'catalog.html', '#newProduct'],
  ['joy', 'catalog.html', '#rows tr'],
  ['ann', 'import.html'],
  ['ann', 'import.html', 'choose a workbook'],

  ['ann', 'accounts.html'],
  ['joy', 'accounts.html'],
  ['joy', 'accounts.html', '#newAccount'],
  ['joy', 'accounts.html', '#newAccount', '[data-way=import]', 'drop workbooks'],
  ...['Settings', 'Shelf', 'People', 'History'].map((card): [string, string, ...string[]] => [
    'joy',
    'accounts.html',
    '#accountList tbody a',
    `#card${card} h2`,
  ]),
  ['joy', 'accounts.html', '#accountList tbody a', '#cardSettings h2', 'type a phone number', '#backBtn'],
  [
    'joy',
    'accounts.html',
    'text=Thistledown',
    '#cardSpiff h2',
    '[data-group=technician] h3',
    '[data-group=parts] h3',
    '[data-act=documents]',
  ],
  ['joy', 'accounts.html', '#accountList tbody a', '#cardSettings h2', 'drop a runsheet'],
  ['ann', 'accounts.html', '.choices a', '#accountList tbody a', '#cardSettings h2', '#f_people [data-login]'],
  ['ann', 'accounts.html', '.choices a', '#accountList tbody a', '#cardSettings h2', '#retire'],
  ['ann', 'accounts.html', '.choices a', 'text=Throw-away', '#cardPromo h2'],
  ['joy', 'accounts.html', 'text=Granary Row Garage', '#roa'],
  ['joy', machines, '#eqShow', '#eqAdd'],
  ['joy', machines, '#eqLent [data-act=returned]'],
  ['joy', machines, '#eqReturn', '#returnPick input'],
  ['joy', machines, '#eqAgree', '#agreeShowOld'],
  ['joy', machines, '#retList .btn'],
  ['ned', lent, '#agrList .btn', '#paperSign'],
  [
    'rae',
    'accounts.html',
    'text=Sedge Chevrolet',
    '#cardSpiff h2',
    '#cardSpiff h3 button',
    '#cardSpiff [data-act=column]',
  ],

  ['joy', 'accounts.html', '#accountList tbody a', '#cardSpiff h2', 'drop a report'],
  [
    'joy',
    'accounts.html',
    '#accountList tbody a',
    '#cardSpiff h2',
    'drop a report',
    '[data-act=fillGrid]',
    'share it out',
  ],
  ['joy', 'roster-import.html', 'choose a bank sheet'],

  ['ann', 'tools.html', '[data-clear=documents]'],
  ['ann', 'tools.html', 'text=Refresh'],
  ['ann', 'help.html', '[data-section]'],
  ['bea', 'help.html'],
  ['joy', 'help.html', 'figure button'],

  ['ann', 'history.html', '#groupsOpen'],
  ['joy', 'history.html', '[data-chart] [value=bars]'],
  ['ann', 'history.html', 'last year', '#hRank tr.click', '#hProds button[data-price]'],
  ['ann', 'history.html', 'last year', '#hRank tr.click', '#hProds tr.click'],
  ['pat', 'history.html', '#rrSeg [value=month]', '#shopCard h2', '#shopSeg [value=pricing]'],
  ['pat', 'history.html', '#rrRows .plain'],
  ['bea', 'history.html'],

  ['joy', 'visit.html'],
  ['joy', 'visit.html', '#pickRows [data-past]'],
  ['joy', 'visit.html', '#pickRows [data-open]'],
  ['joy', 'visit.html', '#openList [data-cancel]'],
  ['joy', 'visit.html', '#pickRows [data-open]', '#noSaleBtn'],
  ['joy', 'visit.html', '#openList [data-open]', '#toSummary'],
  ['joy', 'visit.html', '#openList [data-open]', '#toSummary', '#sumMore'],

  ['joy', 'invoice.html'],
  ['joy', 'invoice.html', 'open the newest document'],
  ['joy', 'invoice.html', 'open the newest document', '#docMore'],
  ['joy', 'stock.html'],
  ['joy', 'stock.html', '#handCard h2'],
  ['joy', 'stock.html', '#soCard h2'],
  ['joy', 'stock.html', '#loadBtn'],
  ['joy', 'stock.html', '#xferBtn'],
  ['joy', 'writeback.html'],
  ['joy', 'writeback.html', 'choose cards'],
  ['joy', 'print-pack.html'],
  ['gil', 'order.html'],
  ['gil', 'order.html', '#orderRows .why', '#orderPlace'],

  ['gil', warehouse],
  ['gil', warehouse, '#ordersWait button'],
  ['gil', warehouse, '#ordersWait button', '#countPost'],
  ['gil', 'warehouse.html', '#pullRows [data-load]'],
  ['dee', 'warehouse.html'],
  ['dee', 'warehouse.html', 'tr:has-text("pulled")'],
  ['dee', 'warehouse.html', 'tr:has-text("pulled")', '#dropSign'],
  ['dee', 'warehouse.html', 'tr:has-text("pulled")', '#dropSign', 'sign on paper', '#dropDone'],

  // On a weekend, this week has no calls left.
  ['joy', 'calendar.html', '#nextWk', '.call .freq'],
  ['joy', 'calendar.html', '#shiftBtn', '.day h2'],
  ['joy', 'calendar.html'],
  ['joy', 'calendar.html', '#wknd', '#toggleHidden'],
  ['joy', 'calendar.html', '#offBtn'],
  ['joy', 'calendar.html', '#noteBtn'],
  ['rae', 'calendar.html', '#wknd', '.note'],
  ['ann', 'calendar.html'],
  ['ann', 'calendar.html', '#noticeBtn'],

  ['joy', 'checkin.html', '#pastHead'],
  ['joy', 'checkin.html', '#miscAdd', '#print'],
  ['ann', 'checkin.html', '#orgTbl [aria-expanded]'],

  [
    'rae',
    'spiffs.html',
    '#weekBar button',
    '#cAccounts h2',
    '#cMove h2',
    '#moveRows .opener',
    '#cSetup h2',
    '#cRings h2',
  ],
  ['rae', 'spiffs.html', '#cMove h2', '[data-move]'],
  ['ann', 'spiffs.html', '#orgPayTbl [aria-expanded]'],

  ['ann', 'dashboard.html', '#territories a', '#setQuotas'],
  ['ann', 'dashboard.html', '#territories a', 'choose a tracking workbook'],
  ['joy', 'dashboard.html', '#moreBtn'],
  ['ann', 'dashboard.html', '#moreBtn'],
  ['joy', 'accounts.html', '#accountList tbody a', '#toTracker'],
]

/** What the accessibility check finds: a line for each broken rule, with the elements that break it. */
async function faults(page: Page, preset: string): Promise<string[]> {
  // Applies the look to the page, and to any preview of a look on it.
  await page.evaluate(
    built(`import('./theme.js').then(theme => {
    for (const host of document.querySelectorAll('[style*="--panel:"]')) theme.rnApplyTheme({ preset: '${preset}' }, host)
  })`),
  )
  const { violations } = await page.evaluate<import('axe-core').AxeResults>('axe.run()')
  return violations.map(
    ({ id, nodes }) => `${preset}: ${id} at ${nodes.map(({ target }) => target.join(' ')).join(', ')}`,
  )
}

/** What no view may have on a phone. `find` answers the words of the elements that break the rule. */
const onPhones: { rule: string; find: (page: Page, presses: string[]) => Promise<string[]> }[] = [
  {
    rule: 'has the focus, which nobody gave it',
    // In a dialog, the focus is a fault only on the main button, because questions begin with the focus on the answer that loses nothing.
    async find(page, presses) {
      const held = page.locator(':is(button, a[href]):focus:not(dialog :not(.go))')
      for (const press of presses) if (!steps[press] && (await page.locator(press).and(held).count())) return []
      return held.allInnerTexts()
    },
  },
  {
    rule: 'is outside the screen',
    // The tabs of the header are meant to be scrolled sideways, and so are the columns of a sheet whose rows keep their names in sight.
    find: page =>
      page.locator(':is(a[href], button, input, select, textarea):not(nav *)').evaluateAll(all => {
        const staysInSight = (cell: Element) => {
          const { position, left } = getComputedStyle(cell)
          return position === 'sticky' && left !== 'auto'
        }
        const sheets = [...document.querySelectorAll('table')].filter(table =>
          [...(table.querySelector('tbody tr')?.children ?? [])].some(staysInSight),
        )
        return all
          .filter(one => one.checkVisibility({ visibilityProperty: true }) && !one.closest('[inert]'))
          .filter(one => one.getBoundingClientRect().right > innerWidth + 1 || one.getBoundingClientRect().left < -1)
          .filter(one => !sheets.some(sheet => sheet.contains(one)))
          .map(one => one.textContent.trim() || one.getAttribute('aria-label') || one.id)
      }),
  },
]

async function phoneFaults(page: Page, presses: string[]): Promise<string[]> {
  const found: string[] = []
  for (const { rule, find } of onPhones) found.push(...(await find(page, presses)).map(words => `“${words}” ${rule}`))
  return found
}

/** Waits until everything has come. Of one document the browser reports only the first calm, so after a press `quiet` has to look. */
async function calm(page: Page): Promise<void> {
  await page.waitForLoadState('networkidle')
  await quiet(page)
}

/** Opens pages of the demonstration distributor as one of its people, or as `nobody`, who has not signed in. */
export function demonstration() {
  const { site, device, open: openPage } = frame({ seeded: true })
  const open = async (who: string, address: string): Promise<Page> => {
    const page = await openPage(address, who === 'nobody' ? {} : { who: await site.backend.person(who) })
    await calm(page)
    return page
  }
  return { site, device, open }
}

/** Tests one share of the sights. All of them in one file would take longer than all other files. */
export function look(share: number, shares: number): void {
  const { site, device, open } = demonstration()
  beforeAll(() => site.backend.sql('update rn_distributor_settings set promo_budget_show = true'))

  for (const [who, address, ...presses] of sights.filter((_, i) => i % shares === share - 1)) {
    test([who, address, ...presses].join(' '), async () => {
      const page = await open(who, address)
      for (const press of presses) {
        await (steps[press]?.(page) ?? page.locator(press).first().click())
        await calm(page)
      }
      await page.addStyleTag({ content: '* { transition: none !important; animation: none !important; }' })
      await page.evaluate(source)
      await settles(() => page.locator('#rnLoadBar.on').count()).toBe(0)
      expect([...(await faults(page, 'default')), ...(await faults(page, 'light'))]).toEqual([])
      await page.setViewportSize(phone)
      await settles(() => phoneFaults(page, presses)).toEqual([])
    })
  }

  const addresses = [...new Set(sights.map(([who, address]) => `${who} ${address}`))]
  for (const name of addresses.filter((_, i) => i % shares === share - 1)) {
    const [who, address] = name.split(' ') as [string, string]
    // On Home, drivers are led on to the warehouse's page.
    if (who === 'nobody' || name === 'dee app.html') continue
    test(`${name} holds still while it fills`, async () => {
      const handy = { viewport: phone, hasTouch: true, isMobile: true, stopped: true, moves: true }
      const own = await device({ who: await site.backend.person(who), ...handy })
      expect(await jumps(await own.newPage(), site.line, address)).toEqual([])
    })
  }
}
