import type { Locator, Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDocument, aRow, type Row } from '../backend/make.ts'
import { frame, type Device, words as wordsOn } from './frame.ts'
import { phone, settles, stopTime, tablet } from './kit.ts'
import { gate, holding, refusing } from './line.ts'
import { aRoute } from './route.ts'

const { site, open } = frame()
let territory: Row
let store: Row
let rep: Login
let page: Page

/** The shelf: 002310 and 109 at 20.00, 11 more like them, and 500, which the manufacturer bills by the dozen. */
beforeEach(async () => {
  const billed = ['002310', '109', ...Array.from({ length: 11 }, (_, i) => `P${10 + i}`)]
  ;({ territory, store, rep } = await aRoute(site.backend, [
    ...billed.map(part_no => ({ part_no, price: 20, par: 6 })),
    { part_no: '500', case_qty: 12, par: 6 },
  ]))
})

async function count(device: Device = tablet): Promise<void> {
  page = await open(`visit.html?a=${store.id}`, { who: rep, now: '2026-10-13T10:00', ...device })
  await page.locator('#v-sheet.on').waitFor()
}

const box = (part: string, what: 'par' | 'count' | 'order'): Locator =>
  page.getByLabel(`${{ par: 'Stock level', count: 'Count', order: 'Order' }[what]} of ${part}`, { exact: true })
const key = async (...keys: string[]) => {
  for (const one of keys) await page.locator(`.rn-keypad [data-key="${one}"]`).tap()
}
const inUse = () => page.evaluate(() => document.activeElement?.ariaLabel)
const words = (selector: string) => wordsOn(page, selector)

async function called(visit_date: string, values: Row = {}): Promise<Row> {
  const visit = await aCall(site.backend, store, { visit_date, status: 'complete', ...values })
  await aRow(site.backend, 'rn_visit_lines', {
    distributor_id: territory.distributor_id,
    visit_id: visit.id,
    part_no: '002310',
    counted: 2,
    ordered: 4,
  })
  return visit
}

describe('under one thumb', () => {
  test.each([
    ['a tablet', tablet],
    ['a phone', phone],
  ])('on %s the keypad walks down the column, and the box in use shows', async (_, device) => {
    await count(device)
    const seen = () =>
      page.evaluate(() => {
        const { left, top, bottom, width } = document.activeElement!.getBoundingClientRect()
        return [top + 2, bottom - 2].every(
          y => document.elementFromPoint(left + width / 2, y) === document.activeElement,
        )
      })
    await box('002310', 'count').tap()
    await settles(seen).toBe(true)
    await key('2', '.', '5', 'Tab')
    expect([await inUse(), await box('002310', 'order').inputValue()]).toEqual(['Order of 002310', '4'])
    await key('7', 'Enter')
    expect(await inUse()).toBe('Count of 109')
    for (let i = 0; i < 12; i++) {
      await key('1', 'Enter')
      await settles(seen).toBe(true)
    }
    expect(await inUse()).toBe('Count of 500')
    await key('1', 'Enter')
    expect([await page.locator('.rn-keypad.on').count(), await words('#totCounted')]).toEqual([0, '14 of 14 counted'])
  })

  test('a number that the sheet has rounded is the one that the next key goes on from', async () => {
    await count()
    await box('500', 'order').tap()
    await key('4', '0', 'Tab')
    expect([await inUse(), await box('500', 'order').inputValue()]).toEqual(['Order of 500', '36'])
    await key('⌫', 'Done')
    expect([await box('500', 'order').inputValue(), await words('#sheetMsg')]).toEqual([
      '12',
      '500 is OEM — ordered in whole cases, so 3 became 12 (1 × 12).',
    ])
  })

  test('the boxes stay where they are while the signal goes and comes back', async () => {
    await count()
    const top = () => box('109', 'count').evaluate(at => at.getBoundingClientRect().top)
    const before = await top()
    const hear = (type: string) => page.evaluate(type => dispatchEvent(new CustomEvent(type, { detail: {} })), type)
    const bar = page.locator('#rnOffline')
    await hear('rn-data-offline')
    await bar.waitFor()
    expect(await top()).toBe(before)
    await hear('rn-data-online')
    await bar.waitFor({ state: 'hidden' })
    expect(await top()).toBe(before)
  })

  test('whoever has gone on to the next box keeps it when a save lands, or more calls', async () => {
    for (let day = 10; day < 22; day++) await called(`2026-09-${day}`)
    await count()
    await box('002310', 'count').tap()
    await key('1')
    const writes = gate()
    site.line.by(holding(writes))
    await page.locator('#saveVisit').tap()
    await settles(() => words('#sheetMsg')).toBe('Saving…')
    await box('109', 'count').tap()
    writes.open()
    await settles(() => words('#sheetMsg')).toBe('Saved.')
    await settles(() => page.locator('#saveVisit').isEnabled()).toBe(true)
    await key('2')
    expect([await inUse(), await box('109', 'count').inputValue()]).toEqual(['Count of 109', '2'])

    const reads = gate()
    site.line.by(async ({ method }, pass) => {
      if (method === 'GET') await reads.opened
      return pass()
    })
    await page.getByRole('button', { name: '+ 2 more' }).tap()
    await box('P10', 'count').tap()
    await key('3')
    reads.open()
    await settles(() => words('#historyControls')).toContain('Showing 12 of 12.')
    await key('4')
    expect([await inUse(), await box('P10', 'count').inputValue()]).toEqual(['Count of P10', '34'])
    expect(await page.locator('[data-line="0"] .hist').count()).toBe(12)
  })
})

test('previous calls stay beside the lines when no more can be read, and fewer columns leave the boxes in reach', async () => {
  for (let day = 10; day < 22; day++) await called(`2026-09-${day}`)
  await count()
  site.line.by(refusing('rn_visit_lines'))
  await page.getByRole('button', { name: '+ 2 more' }).tap()
  await settles(() => words('#sheetMsg')).toBe('The earlier calls could not be read.')
  expect([await words('#historyControls'), await page.locator('[data-line="0"] .hist').count()]).toEqual([
    'Showing 10 of 12. Just 3 columns + 2 more',
    10,
  ])
  await page.getByRole('button', { name: 'Just 3 columns' }).tap()
  const overhang = () => page.locator('#sheetBox').evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)
  await settles(overhang).toBe(0)
  expect([await words('#historyControls'), await page.locator('#sheetHead .hist:visible').count()]).toEqual([
    'Showing 3 of the 10 read of 12. All 10 columns + 2 more',
    3,
  ])
})

test('a stop where nothing was sold is not to be called off while it is saved', async () => {
  await count()
  await page.locator('#noSaleBtn').tap()
  await page.locator('#lostWhy').selectOption('Store closed')
  const writes = gate()
  site.line.by(holding(writes))
  await page.locator('#saveLost').tap()
  await settles(() => words('#lostMsg')).toBe('Saving…')
  await page.keyboard.press('Escape')
  expect([
    await page.locator('#mLost.on').count(),
    await page.locator('#lostCancel').isEnabled(),
    await page.locator('#mLost .body').getAttribute('inert'),
  ]).toEqual([1, false, ''])
  writes.open()
  await settles(() => words('#pickMsg')).toBe('Main St. Motors: no sale recorded and the call closed.')
})

test('what is added below is whole, and not for paper that somebody else has pulled', async () => {
  const { backend } = site
  const mate = await backend.login({
    role: 'fieldhand',
    distributor_id: String(territory.distributor_id),
    territory_id: territory.id,
  })
  const call = await called('2026-10-13', { status: 'open' })
  await aDocument(backend, store, {
    visit_id: call.id,
    status: 'ordered',
    ordered_at: '2026-10-13T15:00Z',
    pulled_at: '2026-10-13T15:30Z',
    pulled_by: mate.id,
  })
  await count()
  const add = async (part: string, qty: string) => {
    await page.locator('#addPart').fill(part)
    await page.locator('#addQty').fill(qty)
    await page.locator('#addBtn').tap()
    // The bar with the totals doesn't cover the answer.
    const isSeen = page.locator('#addMsg').evaluate(message => {
      const { left, bottom } = message.getBoundingClientRect()
      return message.contains(document.elementFromPoint(left + 4, bottom - 4))
    })
    return (await isSeen) ? words('#addMsg') : null
  }
  expect(await add('2310', '4')).toBe(
    '002310 goes on paper somebody else is working against. Start a new order to add to it.',
  )
  expect(await add('500', '-2')).toBe(
    '500 is OEM — OEM product is billed by the manufacturer, so it cannot be credited here. Take the return up with the OEM.',
  )
  expect(await add('500', '11.5')).toBe('500 is already on this call — now 12.')
  expect([await box('002310', 'order').inputValue(), await box('500', 'order').inputValue()]).toEqual(['4', '12'])
})

test('nobody counts less than nothing on a shelf; an order below it comes back', async () => {
  await count({})
  await box('109', 'order').fill('-3')
  for (const [what, name] of [
    ['par', 'Stock level'],
    ['count', 'Count'],
  ] as const) {
    await box('109', what).fill('-3')
    await page.locator('#saveVisit').click()
    await settles(() => words('#sheetMsg')).toBe(`${name} of 109 has to be 0 or more.`)
    await box('109', what).fill('3')
  }
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved/)
  expect(
    await site.backend.sql(
      `select par_at_visit::int, counted::int, ordered::int from rn_visit_lines l join rn_visits v on v.id = visit_id
       where v.account_id = $1 and part_no = '109'`,
      [store.id],
    ),
  ).toEqual([{ par_at_visit: 3, counted: 3, ordered: -3 }])
})

describe('what is no number', () => {
  const saved = () =>
    site.backend.sql(
      `select l.part_no, par_at_visit::float as par, counted::float, ordered::float from rn_visit_lines l join rn_visits v on v.id = visit_id
       where v.account_id = $1 order by l.part_no`,
      [store.id],
    )
  const shelf = () =>
    site.backend.sql('select par::float from rn_account_products where account_id = $1 and part_no = $2', [
      store.id,
      'P10',
    ])
  const typed = (...boxes: [string, 'par' | 'count' | 'order'][]) =>
    Promise.all(boxes.map(([part, what]) => box(part, what).inputValue()))
  const saying = async (words: RegExp) => {
    await page.locator('#saveVisit').click()
    await settles(() => wordsOn(page, '#sheetMsg')).toMatch(words)
  }
  /** A call on file whose order follows its count. */
  const begun = async () => {
    const call = await called('2026-10-13', { status: 'open', updated_at: '2026-10-13T09:00-06:00' })
    await site.backend.sql('update rn_visit_lines set par_at_visit = 6 where visit_id = $1', [call.id])
    await count({})
    return call
  }
  /** As when an iPad has dropped the page. */
  const loadAgain = async () => {
    await page.reload()
    await settles(() => words('#sheetMsg')).toMatch(/^Restored/)
  }

  test('comes back as it was typed after the page was loaded again, and changes nothing until it is corrected', async () => {
    await begun()
    await box('002310', 'count').fill('12+3')
    await box('109', 'count').fill('-3')
    await box('P10', 'par').fill('1o')
    await box('500', 'order').fill('6+6')
    await box('P11', 'order').fill('7')
    expect(await words('#totItems')).toBe('7 items to order')
    await loadAgain()
    expect(await words('#sheetMsg')).toMatch(/^Restored 5 lines you typed/)
    expect(
      await typed(['002310', 'count'], ['109', 'count'], ['P10', 'par'], ['500', 'order'], ['P11', 'order']),
    ).toEqual(['12+3', '-3', '1o', '6+6', '7'])
    expect([await words('#totItems'), await words('#totCounted'), await words('[data-line="0"] .fill')]).toEqual([
      '7 items to order',
      '0 of 14 counted',
      '—',
    ])
    // Other rows may come and go meanwhile.
    await page.locator('#addPart').fill('P12')
    await page.locator('#addQty').fill('2')
    await page.locator('#addBtn').click()
    for (const [part, what, right, name] of [
      ['002310', 'count', '3', 'Count of 002310 can’t be read'],
      ['109', 'count', '', 'Count of 109 has to be 0 or more'],
      ['P10', 'par', '6', 'Stock level of P10 can’t be read'],
      ['500', 'order', '12', 'Order of 500 can’t be read'],
    ] as const) {
      await saying(new RegExp(`^${name}`))
      expect([await saved(), await shelf()]).toEqual([
        [{ part_no: '002310', par: 6, counted: 2, ordered: 4 }],
        [{ par: 6 }],
      ])
      await box(part, what).fill(right)
    }
    await saying(/^Saved/)
    expect(await saved()).toEqual([
      { part_no: '002310', par: 6, counted: 3, ordered: 3 },
      { part_no: '500', par: 6, counted: null, ordered: 12 },
      { part_no: 'P11', par: 6, counted: null, ordered: 7 },
      { part_no: 'P12', par: 6, counted: null, ordered: 2 },
    ])
  })

  test('a page of an older version, which knows figures only, finds those that are on file', async () => {
    await begun()
    await box('002310', 'count').fill('12+3')
    await box('500', 'order').fill('6+6')
    await box('P10', 'par').fill('1o')
    await box('P11', 'order').fill('7')
    await loadAgain()
    await page.evaluate(account => {
      const key = `rn.draft.${account}`
      const { notNumbers: _, ...older } = JSON.parse(localStorage.getItem(key)!)
      addEventListener('pagehide', () => localStorage.setItem(key, JSON.stringify(older)))
    }, store.id)
    await loadAgain()
    expect(await words('#sheetMsg')).toMatch(/^Restored 1 line you typed/)
    await saying(/^Saved/)
    expect([await saved(), await shelf()]).toEqual([
      [
        { part_no: '002310', par: 6, counted: 2, ordered: 4 },
        { part_no: 'P11', par: 6, counted: null, ordered: 7 },
      ],
      [{ par: 6 }],
    ])
  })

  test('gives way to a figure that was saved later on another device', async () => {
    await begun()
    await box('002310', 'count').fill('12+3')
    await box('109', 'count').fill('1+1')
    const [here, mine] = [page, box('002310', 'count')]
    await settles(() => here.evaluate(id => localStorage.getItem(`rn.draft.${id}`), store.id)).toMatch(/1\+1/)
    await count({ now: '2026-10-13T10:04' })
    await box('002310', 'count').fill('5')
    await box('109', 'order').fill('2')
    await saying(/^Saved/)
    page = here
    await loadAgain()
    expect([
      await mine.inputValue(),
      ...(await typed(['002310', 'order'], ['109', 'count'], ['109', 'order'])),
    ]).toEqual(['5', '1', '1+1', '2'])
  })

  test('comes back from the summary, and on a part that a colleague has taken off meanwhile', async () => {
    const call = await begun()
    await box('P10', 'count').fill('1+1')
    await loadAgain()
    const off = 'update rn_account_products set active = false where account_id = $1 and part_no = $2'
    await site.backend.sql(off, [store.id, 'P10'])
    await loadAgain()
    expect(await typed(['P10', 'count'])).toEqual(['1+1'])
    await saying(/^Count of P10 can’t be read/)
    await box('P10', 'count').fill('')
    await page.locator('#toSummary').click()
    await page.locator('#v-sum.on').waitFor()
    await page.locator('#sumRows [data-box]').fill('6+6')
    await loadAgain()
    expect(await typed(['002310', 'order'])).toEqual(['6+6'])

    // The warehouse has pulled the order meanwhile: nobody could correct the box.
    await aRow(site.backend, 'rn_visit_lines', {
      distributor_id: store.distributor_id,
      visit_id: call.id,
      part_no: 'P11',
      ordered: -2,
      sort: 9,
    })
    await aDocument(site.backend, store, {
      visit_id: call.id,
      status: 'ordered',
      ordered_at: '2026-10-13T15:00Z',
      warehouse_confirmed_at: '2026-10-13T15:30Z',
    })
    await page.reload()
    await settles(() => box('002310', 'order').isDisabled()).toBe(true)
    const draft = await page.evaluate(id => localStorage.getItem(`rn.draft.${id}`), store.id)
    expect([...(await typed(['002310', 'order'])), draft]).toEqual(['4', null])
    // A return is on no delivery, so it can still be changed. The page is dropped while only its minus is typed.
    await box('P11', 'order').fill('-')
    await page.reload()
    await settles(() => typed(['P11', 'order'])).toEqual(['-2'])
    await box('P11', 'order').fill('-3')
    await box('109', 'count').fill('2')
    await saying(/^Saved/)
  })

  test.each([
    ['an order that was typed beside it stays', ['count', '12+3'], ['order', '4'], '4', ['count', '3'], '4'],
    ['an order that follows the count goes on doing so', ['count', '3'], ['par', '1o'], '', ['par', '10'], '7'],
  ] as const)('%s', async (_, first, second, back, right, order) => {
    await begun()
    for (const [what, text] of [first, second]) await box('002310', what).fill(text)
    await loadAgain()
    expect(await typed(['002310', 'order'])).toEqual([back])
    await box('002310', right[0]).fill(right[1])
    expect(await typed(['002310', 'order'])).toEqual([order])
  })

  test('stops a summary that was asked for before, and a save that comes before the whole sheet is drawn', async () => {
    await site.backend.sql(
      `insert into rn_account_products (distributor_id, account_id, part_no, par, sort)
       select $1, $2, 'L' || n, 1, 20 + n from generate_series(1, 10) n`,
      [territory.distributor_id, store.id],
    )
    await site.backend.sql(`update rn_account_products set sort = 99 where account_id = $1 and part_no = '002310'`, [
      store.id,
    ])
    await begun()
    const reads = gate()
    site.line.by(async ({ method }, pass) => {
      if (method === 'GET') await reads.opened
      return pass()
    })
    await page.locator('#toSummary').click()
    await box('002310', 'count').fill('12+3')
    reads.open()
    await settles(() => words('#sheetMsg')).toMatch(/^Count of 002310 can’t be read/)
    await stopTime(page, Date.parse('2026-10-13T17:00Z'))
    await loadAgain()
    expect(await box('002310', 'count').count()).toBe(0)
    await saying(/^Count of 002310 can’t be read/)
    expect(await saved()).toEqual([{ part_no: '002310', par: 6, counted: 2, ordered: 4 }])
  })
})

test('a save has what stood there at the press, though the device reads its held work slowly', async () => {
  await count({})
  const calls = () =>
    site.backend.sql('select visit_date::text as day, notes from rn_visits where account_id = $1', [store.id])
  /** The device reads what it holds, which is the first thing that a save waits for, only after the answered function was called. */
  const slowly = async () => {
    await page.evaluate(() => {
      const { all } = window.rnOutbox!
      window.rnOutbox!.all = async () => {
        await new Promise(done => addEventListener('test-read', done, { once: true }))
        return all()
      }
      addEventListener('test-read', () => (window.rnOutbox!.all = all), { once: true })
    })
    return () => page.evaluate(() => dispatchEvent(new Event('test-read')))
  }
  await box('109', 'count').fill('2')
  await page.locator('#visitNotes').fill('Ask for Pat')
  const goOn = await slowly()
  await page.locator('#saveVisit').click()
  await page.locator('#visitNotes').fill('Ask for Pat or Quinn')
  await page.locator('#visitDate').fill('2026-10-12')
  await box('109', 'count').fill('1+1')
  await goOn()
  await settles(() => words('#sheetMsg')).toBe('Saved.')
  expect(await calls()).toEqual([{ day: '2026-10-13', notes: 'Ask for Pat' }])
  expect([await page.locator('#visitNotes').inputValue(), await box('109', 'count').inputValue()]).toEqual([
    'Ask for Pat or Quinn',
    '1+1',
  ])
  await page.locator('#v-sheet .toPick').click()
  expect(await words('#mAsk')).toContain('This visit has changes that are not saved')
})

test('a catalogue that comes late is not taken for an empty one, and its names find the prices', async () => {
  await called('2026-09-29')
  site.line.by(refusing('rn_products'))
  await count()
  await box('002310', 'order').tap()
  await key('2', 'Done')
  await page.locator('#addPart').fill('109')
  await page.locator('#addBtn').tap()
  expect([await words('#totSale'), await words('#addMsg')]).toEqual([
    '$40.00 sale',
    'The catalogue has not loaded yet, so no part can be found. Try again in a moment.',
  ])
  site.line.by()
  await page.locator('#addBtn').tap()
  await settles(async () => {
    await page.locator('#addBtn').tap()
    return words('#addMsg')
  }).toBe('109 is already on this call.')
  await settles(() => words('[data-line="0"] .hist')).toBe('2 4')
  expect(await words('#totSale')).toBe('$40.00 sale')
})

test('what a past call ordered under two spellings of a part shows as one', async () => {
  const { id: visit_id } = await called('2026-09-29')
  const { distributor_id } = territory
  await aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id, part_no: '2310', ordered: 3 })
  await count()
  await settles(() => words('[data-line="0"] .hist')).toBe('2 7')
})
