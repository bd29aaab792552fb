/*
 * Browser tests for the paper module, run against a real page. `open` builds a page with styles
 * and content that could disturb a print, loads the module as `window.paper`, and stores the page
 * in the shared `page`. From there a test takes one of two routes: `stack` puts documents into the
 * page for the browser's own `page.pdf`, or `rnPaperPdf` makes the file inside the page. The site
 * is started once for the whole run, while the page lives for one test, so `open` must come before
 * any helper that uses `page`.
 */
import type { BrowserContextOptions, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { PaperDocument, PaperLine } from '../../public/paper/index.ts'
import { built } from './built.ts'
import { barePage, settles, tablet, testSite, type TestSite } from './kit.ts'

/**
 * The two arguments of `rnPaperHtml`, in order. Sheets are passed into the browser by
 * `page.evaluate`, so they must stay plain data.
 */
type Sheet = [PaperDocument, PaperLine[]]

let site: TestSite
let page: Page
beforeAll(async () => {
  site = await testSite()
})
afterAll(() => site.stop())
// Closing the whole context, not just the page, also drops the local storage, init scripts and
// faked clock that a test set up.
afterEach(async () => {
  site.files.by()
  await page.context().close()
})

/** Opens a page that has other content, and its own print style, around the place where the paper stands. */
async function open(options: BrowserContextOptions = {}, start = () => {}): Promise<void> {
  // `start` runs in the browser before the page's own scripts, so flags it sets are there when the
  // module loads. It is sent as source text and cannot use variables from this file.
  const device = await site.device(options)
  await device.addInitScript(start)
  // Each part of this page could spoil a print: the landscape rule would turn the paper, the
  // 3000px paragraph would add pages, and the narrow fixed box with hidden overflow would clip the
  // documents.
  page = await barePage(
    site,
    device,
    `<style>@page { size: landscape; }</style><p style="height: 3000px">Words behind</p>
    <div class="wrap"><div style="position: fixed; width: 300px; overflow: hidden"><button>Print</button><div id="stack"></div></div></div>`,
  )
  await page.evaluate(built(`import('./paper.js').then(paper => { window.paper = paper })`))
}

/**
 * The number of lines sets the length of the document. Part numbers carry the document number, so
 * `invoice('A', 2)` holds A-0 and A-1.
 */
const invoice = (document_no: string, lines: number): Sheet => [
  { document_no, received_by: 'Dana', notes: 'By the door' },
  Array.from({ length: lines }, (_, i) => ({
    part_no: `${document_no}-${i}`,
    description: 'Cleaner',
    qty: 1,
    unit_price: 2,
    amount: 2,
  })),
]

/**
 * Replaces whatever was stacked before, so one test can print many documents in turn on the same
 * page.
 */
const stack = (sheets: Sheet[]) =>
  page.evaluate(sheets => {
    window.rnPaperStyle!()
    document.getElementById('stack')!.innerHTML = sheets
      .map(([inv, lines]) => window.rnPaperHtml!(inv, lines).markup)
      .join('')
  }, sheets)

/**
 * The `\b` keeps out `/Type /Pages`, the node that groups the pages. Without a match the result is
 * undefined, not 0.
 */
const pagesOf = (pdf: string) => pdf.match(/\/Type \/Page\b/g)?.length

/** The PDF as text, without the moment at which it was made. */
const madePdf = (sheets: Sheet[]) =>
  page.evaluate(async sheets => {
    const { paper } = window as unknown as { paper: typeof import('../../public/paper/index.ts') }
    const file = await paper.rnPaperPdf(
      sheets.map(([inv, lines]) => window.rnPaperHtml!(inv, lines)),
      'Order.pdf',
    )
    // This decoding turns each byte into one character, so compressed parts of the file can be
    // compared as text too.
    const text = new TextDecoder('latin1').decode(await file.arrayBuffer())
    return { name: file.name, type: file.type, text: text.replace(/\/CreationDate.*|\/ID .*/g, '') }
  }, sheets)

test('a page with paper on it prints the paper alone, upright, each document on pages of its own', async () => {
  await open()
  const print = async (...sheets: Sheet[]) => {
    await stack(sheets)
    const paper = (await page.pdf({ preferCSSPageSize: true })).toString('latin1')
    return { pages: pagesOf(paper)!, sizes: new Set(paper.match(/\/MediaBox \[[^\]]*\]/g)) }
  }
  // How many pages a long invoice takes depends on the machine's fonts.
  const long = await print(invoice('B', 60))
  // If 60 lines fitted on one page, the sum below would prove nothing about documents that run
  // over.
  expect(long.pages).toBeGreaterThan(1)
  // If B alone takes 2 pages, the three together must take 4: A and C may not share a page with
  // it. The one size allowed is 8.5 by 11 inches upright, at 72 points to the inch.
  expect(await print(invoice('A', 1), invoice('B', 60), invoice('C', 1))).toEqual({
    pages: 1 + long.pages + 1,
    sizes: new Set(['/MediaBox [0 0 612 792]']),
  })
  expect(await page.locator('.rnPrintDoc, .rnSheetPath').count()).toBe(0)
})

test('an ordinary invoice fits one sheet; on each further one of a mailed document stand its number, headings and some of its goods', async () => {
  await open()
  const signature = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="1040" height="300"/>')}`
  const place = { name: 'Fir Motors', address: '12 Lane', city: 'Boise' }
  // Spreads `place` into six fields, `bill_to_name` and `ship_to_name` among them, so that
  // addresses, signature and payment all take up room beside the goods.
  const signed = {
    ...Object.fromEntries(
      Object.entries(place).flatMap(([key, value]) => [
        [`bill_to_${key}`, value],
        [`ship_to_${key}`, value],
      ]),
    ),
    signature,
    pay_method: 'cash' as const,
    payments: [{ method: 'cash', amount: 30, reference: null }],
  }
  const printed = async (lines: number) => {
    const [inv, rows] = invoice('A', lines)
    await stack([[{ ...inv, ...signed }, rows]])
    return pagesOf((await page.pdf({ preferCSSPageSize: true })).toString('latin1'))
  }
  expect([await printed(18), await printed(30)]).toEqual([1, 2])

  const sheets = await page.evaluate(
    async ([inv, lines]) => {
      const { paper } = window as unknown as { paper: typeof import('../../public/paper/index.ts') }
      let given: Element
      // Stands in for the PDF library: `set` and `from` return the maker so that calls chain, and
      // `from` keeps the element it was given. The sheets can then be examined as elements instead
      // of as a drawn file.
      const maker = {
        set: () => maker,
        from: (element: Element) => ((given = element), maker),
        outputPdf: () => Promise.resolve(new Blob()),
      }
      Object.assign(window, { html2pdf: () => maker })
      await paper.rnPaperPdf([window.rnPaperHtml!(inv, lines)])
      return [...given!.querySelectorAll<HTMLTableElement>('.lines')].map(({ tHead, tBodies }) => ({
        head: [...tHead!.rows].map(row => row.textContent.replace(/\s+/g, ' ').trim()),
        goods: tBodies[0]!.rows.length,
      }))
    },
    invoice('A', 75),
  )
  // The column names run together because `textContent` puts nothing between cells.
  const head = ['INVOICE A · continued', 'Item NumberUnitQuantityPriceAmount']
  expect(sheets.map(sheet => sheet.head)).toEqual([head, head, head])
  expect(sheets.reduce((all, { goods }) => all + goods, 0)).toBe(75)
  expect(Math.min(...sheets.map(({ goods }) => goods))).toBeGreaterThanOrEqual(3)
})

test('an invoice says on its first sheet how many there are, and none is without goods', async () => {
  await open()
  const told = []
  // How many lines fit on a sheet depends on the machine's fonts.
  for (let lines = 16; lines <= 80; lines += 2) {
    await stack([invoice('A', lines)])
    const pages = pagesOf((await page.pdf({ preferCSSPageSize: true })).toString('latin1'))!
    const { says, goods } = await page.evaluate(() => ({
      says: document.querySelector<HTMLElement>('.docfields')!.dataset.sheets,
      goods: [...document.querySelectorAll<HTMLTableElement>('.sheet .lines')].map(
        table => table.tBodies[0]!.rows.length,
      ),
    }))
    expect([says, goods.length]).toEqual([pages > 1 ? `1 of ${pages}` : undefined, pages])
    expect(goods.reduce((all, some) => all + some, 0)).toBe(lines)
    expect(Math.min(...goods)).toBeGreaterThanOrEqual(3)
    told.push(pages)
  }
  // Makes sure that the loop covered both a single sheet and more than two; otherwise the checks
  // above could pass without meeting a page break.
  expect([told[0], told.at(-1)! > 2]).toEqual([1, true])
})

test('an agreement says how many sheets it has, each further one names it, and on the screen its wording reads as it was typed', async () => {
  await open()
  const typed = (lines: number) =>
    Array.from({ length: lines }, (_, i) => `${i + 1}. The equipment stays the distributor's own.`)
  const printed = async (machines: number, terms_body: string) => {
    const agreement = { kind: 'agreement', bill_to_name: 'Fir Motors', doc_date: '2026-03-02', terms_body }
    await stack([[agreement, invoice('A', machines)[1]]])
    const wording = page.locator('.agreement')
    await wording.waitFor()
    // Taken before printing and compared after two prints, so a change that printing leaves in the
    // wording would show.
    const drawn = await wording.innerText()
    await page.pdf()
    const pages = pagesOf((await page.pdf({ preferCSSPageSize: true })).toString('latin1'))!
    expect(await wording.innerText()).toBe(drawn)
    expect(await page.locator('.docfields').getAttribute('data-sheets')).toBe(pages > 1 ? `1 of ${pages}` : null)
    const names = await page.locator('.onPaper').allTextContents()
    // Cuts away the column headings from "Items" on; the `s` flag lets the cut run across line
    // breaks. An agreement of one page expects an empty list, one of 3 pages expects the name
    // twice.
    expect(names.map(name => name.replace(/ *Items.*/s, '').trim())).toEqual(
      Array(pages - 1).fill('EQUIPMENT LOAN AGREEMENT 03/02/2026 · Fir Motors · continued'),
    )
    return pages
  }
  const told = []
  for (let lines = 1; lines <= 80; lines += 5) told.push(await printed(1, typed(lines).join('\n\n')))
  expect([told[0], told.at(-1)]).toEqual([1, 3])
  expect(await printed(60, typed(3).join('\n'))).toBe(2)
  // At one of these numbers of machines, the text no longer fits below them and begins on the next sheet.
  for (let machines = 26; machines <= 38; machines += 2) await printed(machines, typed(3).join('\n'))
  // Joined by spaces, the 200 sentences are one paragraph without a line break, which must still
  // be divided between two sheets.
  expect(await printed(1, typed(200).join(' '))).toBe(2)
})

test('no style stands within another: an iPad would print without it', async () => {
  await open()
  const nested = await page.evaluate(() => {
    const within = (rules: CSSRuleList): string[] =>
      [...rules].flatMap(rule => {
        const inner = (rule as CSSGroupingRule).cssRules
        return inner ? (rule instanceof CSSStyleRule && inner.length ? rule.selectorText : within(inner)) : []
      })
    window.rnPaperStyle!()
    return [...document.styleSheets].flatMap(({ cssRules }) => within(cssRules))
  })
  expect(nested).toEqual([])
})

test('on a tablet that never says that it has printed, the page comes back with a tap, but not with the one that asked', async () => {
  await open(tablet)
  await page.clock.install()
  await stack([invoice('A', 1)])
  const shown = async () => {
    await page.emulateMedia({ media: 'print' })
    const seen = await page.evaluate(() =>
      ['p', 'button', '.sheet'].map(name => document.querySelector<HTMLElement>(name)!.checkVisibility()),
    )
    await page.emulateMedia({ media: 'screen' })
    return seen
  }
  await page.evaluate(() => {
    // This bridge does nothing when asked to print, so no sign of an end ever reaches the page.
    window.RNPrintBridge = { print: () => {} }
    window.print()
    window.print()
  })
  await page.touchscreen.tap(5, 5)
  // The order is paragraph, button, paper: at this point a print would still show the paper alone.
  // After a second on the faked clock, the next tap brings the other two back.
  expect(await shown()).toEqual([false, false, true])
  await page.clock.runFor(1000)
  await page.touchscreen.tap(5, 5)
  expect(await shown()).toEqual([true, true, true])
})

test('a PDF is the same whether a phone or a desk made it, on whatever page, and whatever moves there meanwhile', async () => {
  const sheets = [invoice('A', 30), invoice('B', 1)]
  await open({}, () => localStorage.setItem('rn.motion', 'off'))
  const desk = await madePdf(sheets)
  expect([desk.name, desk.type, pagesOf(desk.text)]).toEqual(['Order.pdf', 'application/pdf', 3])
  // `open` is about to replace `page`, and `afterEach` closes only the latest context.
  await page.context().close()

  await open({ viewport: { width: 400, height: 800 } }, () => {
    window.RN_PAPER_SCOPED = true
  })
  await page.evaluate(() => {
    document.body.className = 'visit'
  })
  // Waits until this page lets new overlays slide in. The PDF must not be caught in that.
  await settles(() =>
    page.evaluate(async () => {
      const overlay = document.createElement('div')
      overlay.style.cssText = 'position: fixed; inset: 0'
      overlay.append(document.createElement('p'))
      document.body.append(overlay)
      await new Promise(requestAnimationFrame)
      overlay.remove()
      return overlay.firstElementChild!.className
    }),
  ).toBe('rnRiseIn')
  // Compared to a boolean, so that a difference reports `false` and not two whole files.
  expect((await madePdf(sheets)).text === desk.text).toBe(true)
})

test('a PDF maker that could not be loaded is asked for again', async () => {
  await open()
  let asked = 0
  // `asked` rises only for requests whose path names html2pdf. The first two get a 503 and the
  // third goes through.
  site.files.by(async ({ path }, pass) =>
    path.includes('html2pdf') && ++asked <= 2 ? { status: 503, headers: {}, body: Buffer.from('') } : pass(),
  )
  const make = () =>
    madePdf([invoice('A', 1)]).then(
      ({ name }) => name,
      (error: Error) => error.message,
    )
  // The awaits run one after another, so the answers match the order of requests: a failed load
  // must not be remembered, and the third try must succeed.
  expect([await make(), await make(), await make()]).toEqual([
    expect.stringContaining('the PDF maker could not be loaded'),
    expect.stringContaining('the PDF maker could not be loaded'),
    'Order.pdf',
  ])
})

test('where a page has its own use for the name, paper keeps to its wrapper', async () => {
  await open({}, () => {
    window.RN_PAPER_SCOPED = true
  })
  const look = await page.evaluate(() => {
    const host = document.getElementById('stack')!
    host.innerHTML = '<table class="sheet"><tbody><tr><td class="num">1</td></tr></tbody></table>'
    // Collects the computed styles of the page's own table and its cells, so a paper rule that
    // reached any of them would change the string.
    const own = () =>
      JSON.stringify(
        [...host.querySelectorAll('.sheet, .sheet *')].map(each =>
          Object.values(getComputedStyle(each)).map(name => getComputedStyle(each).getPropertyValue(name)),
        ),
      )
    const before = own()
    window.rnPaperStyle!()
    window.rnPaperStyle!()
    const after = own()
    // Comes after the second measurement, because assigning `innerHTML` builds the host's content
    // anew. Only the heading inside `.rnPdf` should take the paper's look.
    host.innerHTML += `<div class="rnPdf">${window.rnPaperHtml!({}).markup}</div>`
    return {
      isKept: before === after,
      isMarked: window.rnPrintPrep!(),
      styles: document.querySelectorAll('#rnPaperCss').length,
      paper: getComputedStyle(host.querySelector('.rnPdf h1')!).textAlign,
    }
  })
  expect(look).toEqual({ isKept: true, isMarked: false, styles: 1, paper: 'center' })
})
