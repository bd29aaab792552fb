// What becomes of a call while its requests are under way: people go elsewhere, come back, throw it away. The day is Tuesday 2026-10-13.
import type { Locator, Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDocument, aRow, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { aRound, type Store } from './held.ts'
import { quiet, settles } from './kit.ts'
import { gate, holding, losing, refusing, type Way } from './line.ts'

const { site, open } = frame()
let main: Row
let birch: Row
let rep: Login
let page: Page

beforeEach(async () => {
  const round = await aRound(site.backend, ['Main St. Motors', 'Birch Auto'], ['A1', 'B2'])
  ;[main, birch] = round.stores as [Store, Store]
  rep = round.rep
  page = await open('visit.html', { who: rep, now: '2026-10-13T10:00' })
  page.on('dialog', dialog => void dialog.accept())
})

async function called(lines: Record<string, number> = {}, values: Row = {}, store = main): Promise<Row> {
  const visit = await aCall(site.backend, store, {
    visit_date: '2026-10-13',
    week_ending: '2026-10-16',
    updated_at: '2026-10-13T09:00-06:00',
    ...values,
  })
  for (const [part_no, counted] of Object.entries(lines))
    await aRow(site.backend, 'rn_visit_lines', {
      distributor_id: store.distributor_id,
      visit_id: visit.id,
      part_no,
      counted,
    })
  return visit
}

const words = (selector: string) => wordsOn(page, selector)
const said = () => words('#sheetMsg')
const press = (store: Row) => page.locator('#pickRows tr', { hasText: store.name }).locator('td').nth(1).click()
const openStore = async (store = main) => {
  await press(store)
  await page.locator('#v-sheet.on').waitFor()
}
const box = (part: string, what = 'count') =>
  page.locator('#sheetRows tr', { hasText: part }).locator(`[data-box=${what}]`)
const save = async (says: RegExp | string) => {
  await page.locator('#saveVisit').click()
  // While the save runs, the message may be that of the one before.
  if (says !== 'Saving…') await page.locator('#saveVisit:enabled').waitFor({ state: 'attached' })
  await settles(said).toMatch(says)
}
const answer = (name: string | RegExp) => page.locator('#mAsk.on').getByRole('button', { name }).click()
const back = async () => {
  await page.goBack()
  await page.locator('#v-pick.on').waitFor()
}
const reload = async () => {
  await page.reload()
  await page.locator('#v-sheet.on').waitFor()
}
/** Each call with its counts. */
const stored = async () =>
  (
    await site.backend.sql(
      `select a.name, v.status, string_agg(l.part_no || ' ' || l.counted::float, ', ' order by l.part_no) as lines
  from rn_visits v join accounts a on a.id = v.account_id left join rn_visit_lines l on l.visit_id = v.id
  where v.distributor_id = $1 group by v.id, a.name order by a.name, v.created_at`,
      [main.distributor_id],
    )
  ).map(({ name, status, lines }) => `${name} ${status}: ${lines}`)

/** Makes the database refuse a stock level of 4. Answers a function that allows it again. */
async function refuseLevel(): Promise<() => Promise<unknown>> {
  await site.backend.sql('alter table rn_account_products add constraint none check (par <> 4) not valid')
  return () => site.backend.sql('alter table rn_account_products drop constraint none')
}

test('a new call that is opened again before its first save has landed stays one', async () => {
  await openStore()
  const writes = gate()
  site.line.by(holding(writes))
  await box('A1').fill('1')
  await save('Saving…')
  await back()
  await openStore()
  expect(await box('A1').inputValue()).toBe('1')
  writes.open()
  await settles(stored).toEqual(['Main St. Motors open: A1 1'])
  await box('B2').fill('2')
  await save(/^Saved \d/)
  expect(await stored()).toEqual(['Main St. Motors open: A1 1, B2 2'])
})

test('a new call that was saved without its stock levels stays one, and they go with the next save', async () => {
  await openStore()
  await box('A1').fill('1')
  await box('A1', 'par').fill('4')
  const agree = await refuseLevel()
  await save(/^Visit saved, but the stock level changes failed: ./)
  await box('A1').fill('2')
  await reload()
  expect(await box('A1', 'par').inputValue()).toBe('4')
  await agree()
  await save(/^Saved \d/)
  expect(await stored()).toEqual(['Main St. Motors open: A1 2'])
  expect(
    await site.backend.sql(`select par::float from rn_account_products where account_id = $1 and part_no = 'A1'`, [
      main.id,
    ]),
  ).toEqual([{ par: 4 }])
})

test('a stock level that went out with another tab’s save does not come back over the one typed there', async () => {
  await called({ A1: 9 })
  const first = page
  const second = await open(`visit.html?a=${main.id}`, first.context())
  await second.locator('#v-sheet.on').waitFor()
  await first.reload()
  await openStore()
  await site.line.cut()
  await box('A1', 'par').fill('8')
  await save(/^Saved on this device/)
  await site.line.mend()
  page = second
  await box('A1', 'par').fill('9')
  await save(/^Saved \d/)
  await site.line.cut()
  page = first
  for (const counted of ['2', '3']) {
    await box('B2').fill(counted)
    await save(/^(Saved|Updated the count already saved) on this device/)
  }
  await site.line.mend()
  await page.locator('#crumbSheet .toPick').click()
  await settles(stored).toEqual(['Main St. Motors open: A1 9, B2 3'])
  expect(
    await site.backend.sql(`select par::float from rn_account_products where account_id = $1 and part_no = 'A1'`, [
      main.id,
    ]),
  ).toEqual([{ par: 9 }])
})

test('what is typed after a stop was closed, though its stock levels were refused, is offered on the next call', async () => {
  await openStore()
  await box('A1').fill('1')
  await box('A1', 'order').fill('')
  await box('B2', 'par').fill('4')
  const agree = await refuseLevel()
  await page.locator('#noSaleBtn').click()
  await page.locator('#lostWhy').selectOption('Store closed')
  await page.locator('#saveLost').click()
  await settles(() => words('#lostMsg')).toMatch(/^Visit saved, but the stock level changes failed/)
  await page.locator('#lostCancel').click()
  await box('B2').fill('2')
  await agree()
  await reload()
  await settles(said).toMatch(/^Restored 1 line/)
  await save(/^Saved \d/)
  expect(await stored()).toEqual(['Main St. Motors complete: A1 1', 'Main St. Motors open: B2 2'])
})

test('a page that is closed on a save that has not landed offers its stock levels back, too', async () => {
  await aRow(site.backend, 'rn_products', { distributor_id: main.distributor_id, part_no: 'C3' })
  await page.reload()
  await openStore()
  await box('A1').fill('1')
  await box('A1', 'par').fill('4')
  await page.locator('#addPart').fill('C3')
  await page.locator('#addQty').fill('2')
  await page.locator('#addBtn').click()
  site.line.by(async ({ method }, pass) => (method === 'POST' ? undefined : pass()))
  const sent = page.waitForRequest(request => request.url().includes('rn_visit_save'))
  await page.locator('#saveVisit').click()
  await sent
  await reload()
  site.line.by()
  expect(await box('A1', 'par').inputValue()).toBe('4')
  // The unsent stock levels stay on the device when more is typed, and the next save sends them, too.
  await box('B2').fill('3')
  await page.clock.runFor(1000)
  await reload()
  await save(/^Saved \d/)
  expect(
    await site.backend.sql(
      'select part_no, par::float from rn_account_products where account_id = $1 order by part_no',
      [main.id],
    ),
  ).toEqual([
    { part_no: 'A1', par: 4 },
    { part_no: 'B2', par: 6 },
    { part_no: 'C3', par: null },
  ])
})

test('a count whose save landed unheard is not offered again once its call is finished', async () => {
  await openStore()
  await box('A1').fill('1')
  const { opened } = gate()
  site.line.by(async ({ method }, pass) => {
    const reply = await pass()
    if (method === 'POST') await opened
    return reply
  })
  await save('Saving…')
  await settles(stored).toEqual(['Main St. Motors open: A1 1'])
  await site.backend.sql(`update rn_visits set status = 'complete' where account_id = $1`, [main.id])
  await reload()
  site.line.by()
  expect([await said(), await box('A1').inputValue()]).toEqual(['', ''])
  await box('B2').fill('2')
  await save(/^Saved \d/)
  expect(await stored()).toEqual(['Main St. Motors complete: A1 1', 'Main St. Motors open: B2 2'])
})

test('what was typed on a call that somebody else throws away is offered on the next one, without what had been saved', async () => {
  const { id } = await called({ A1: 1 })
  await openStore()
  await box('B2').fill('2')
  await page.clock.runFor(1000)
  await site.backend.sql('delete from rn_visits where id = $1', [id])
  await reload()
  await settles(said).toMatch(/^Restored 1 line/)
  await save(/^Saved \d/)
  expect(await stored()).toEqual(['Main St. Motors open: B2 2'])
  // What was typed on a call that somebody has finished since is not offered on the next call.
  await box('A1').fill('3')
  await page.clock.runFor(1000)
  await site.backend.sql(`update rn_visits set status = 'complete' where account_id = $1`, [main.id])
  await reload()
  expect([await said(), await box('A1').inputValue()]).toEqual(['', ''])
})

test('without signal, too, what is typed in one tab on a call that another one has thrown away is offered', async () => {
  await called({ A1: 1 })
  await openStore()
  const other = await page.context().newPage()
  await other.goto(page.url().replace(/&a=.*/, ''))
  await other.locator('#openList [data-cancel]').click()
  await other.getByRole('button', { name: 'Discard the visit' }).click()
  await settles(() => wordsOn(other, '#pickMsg')).toBe('Main St. Motors: Discarded the visit of 2026-10-13.')
  await site.line.cut()
  await box('B2').fill('2')
  await page.clock.runFor(1000)
  await reload()
  await settles(said).toMatch(/^Restored 1 line/)
  expect([await box('A1').inputValue(), await box('B2').inputValue()]).toEqual(['', '2'])
})

test('a new call whose save landed unheard keeps what was typed on it: one more beside it begins blank', async () => {
  await called({ A1: 1 })
  await page.reload()
  await page.locator(`[data-new="${main.id}"]`).click()
  await page.locator('#v-sheet.on').waitFor()
  await box('B2').fill('2')
  const { opened } = gate()
  site.line.by(async ({ method }, pass) => {
    const reply = await pass()
    if (method === 'POST') await opened
    return reply
  })
  await save('Saving…')
  await settles(async () => (await stored()).length).toBe(2)
  await page.reload()
  site.line.by()
  await answer('Start a new visit alongside')
  await page.locator('#v-sheet.on').waitFor()
  expect([await said(), await box('B2').inputValue()]).toEqual(['', ''])
  // Once the two calls are merged, what was typed isn't offered on a new one: the merged call has it.
  await site.backend.sql(
    `update rn_visits v set visit_date = '2026-10-12' from rn_visit_lines l where l.visit_id = v.id and part_no = 'B2'`,
  )
  await page.reload()
  await answer('Merge the 2 into one')
  await settles(said).toMatch(/^Merged/)
  await reload()
  expect([await said(), await box('A1').inputValue(), await box('B2').inputValue()]).toEqual(['', '1', '2'])
})

test('what was typed and taken back while a save ran is not offered as unsaved', async () => {
  await openStore()
  const writes = gate()
  site.line.by(holding(writes))
  await box('A1').fill('1')
  await save('Saving…')
  await box('B2').fill('2')
  await page.clock.runFor(1000)
  await box('B2').fill('')
  await page.clock.runFor(1000)
  writes.open()
  await settles(said).toMatch(/^Saved/)
  await reload()
  expect(await said()).toBe('')
})

test('a call that is thrown away while its save runs does not come back', async () => {
  await openStore()
  const writes = gate()
  site.line.by(holding(writes))
  await box('A1').fill('1')
  await save('Saving…')
  await page.locator('#cancelVisit').click()
  writes.open()
  await answer('Discard the visit')
  await settles(() => words('#pickMsg')).toBe('Main St. Motors: Discarded the visit of 2026-10-13.')
  expect(await stored()).toEqual([])
})

test('a call that another tab has sent is not said to be discarded while nothing answers', async () => {
  await openStore()
  const other = await page.context().newPage()
  await other.goto(page.url().replace(/&a=.*/, ''))
  await site.line.cut()
  await box('A1').fill('1')
  await save(/^Saved on this device/)
  await site.line.mend()
  await other.evaluate(() => dispatchEvent(new Event('online')))
  await settles(stored).toEqual(['Main St. Motors open: A1 1'])
  await settles(() => page.evaluate(async () => (await window.rnOutbox!.all()).length)).toBe(0)
  await site.line.cut()
  const cancel = async () => {
    await page.locator('#cancelVisit').click()
    await settles(said).toBe('Could not read the documents of this visit: No signal')
  }
  await cancel()
  // Nor is it after one more save, which is on this device only.
  await box('B2').fill('2')
  await save(/^Saved on this device/)
  await cancel()
  await site.line.mend()
  expect(await stored()).toEqual(['Main St. Motors open: A1 1'])
})

test('nor does one that is thrown away from the list', async () => {
  await called({ A1: 9 })
  await page.reload()
  await openStore()
  const [passes, landed] = [gate(), gate()]
  site.line.by(async ({ path, method }, pass) => {
    if (method !== 'POST' || !path.includes('rn_visit_save')) return pass()
    await passes.opened
    return pass().finally(landed.open)
  })
  await box('A1').fill('1')
  await save('Saving…')
  await page.locator('#crumbSheet .toPick').click()
  await answer('Leave without saving')
  await page.locator('#openList [data-cancel]').click()
  // The page asks only once the save has landed.
  await page.waitForTimeout(500)
  expect(await page.locator('#mAsk.on').count()).toBe(0)
  passes.open()
  await answer('Discard the visit')
  await settles(() => words('#pickMsg')).toBe('Main St. Motors: Discarded the visit of 2026-10-13.')
  await landed.opened
  expect(await stored()).toEqual([])
})

test('a part that was typed below the sheet and not added is named, and stays there until the next store', async () => {
  await openStore()
  await box('A1', 'order').fill('1')
  await page.locator('#addPart').fill('C3')
  await page.locator('#addQty').fill('12')
  const missing = 'C3 is typed on the sheet, but not added.'
  await save(new RegExp(`^Saved \\d.*${missing}$`))
  await page.locator('#toSummary').click()
  await settles(() => words('#sumMsg')).toBe(missing)
  await page.locator('#crumbSum .toPick').click()
  const typed = async () => [await page.locator('#addPart').inputValue(), await page.locator('#addQty').inputValue()]
  await openStore()
  expect(await typed()).toEqual(['C3', '12'])
  await back()
  await openStore(birch)
  expect(await typed()).toEqual(['', ''])
})

test('whoever is at another store by then keeps what they do there', async () => {
  await called({ A1: 9 })
  await page.reload()
  await openStore()
  const writes = gate()
  site.line.by(holding(writes))
  await page.locator('#cancelVisit').click()
  await answer('Discard the visit')
  await back()
  await openStore(birch)
  await box('B2').fill('2')
  writes.open()
  await settles(stored).toEqual([])
  await save(/^Saved \d/)
  expect(await stored()).toEqual(['Birch Auto open: B2 2'])
})

test('a save that fails later is told where the rep is, with its store’s name', async () => {
  await openStore()
  const writes = gate()
  const refusal = refusing('rpc/rn_visit_save', 'POST', 400)
  const late: Way = async (call, pass) => {
    if (call.method === 'POST') await writes.opened
    return refusal({ ...call, path: call.path.replace(/(rn_visit_save)$/, '$1?') }, pass)
  }
  site.line.by(late)
  await box('A1').fill('1')
  await save('Saving…')
  await back()
  await openStore(birch)
  writes.open()
  await settles(said).toBe('Main St. Motors: Failed: out of order')
})

test('what was typed at one store outlives a look through its past while another one is saved', async () => {
  await called({}, { status: 'complete', visit_date: '2026-10-01' }, birch)
  await page.reload()
  await openStore(birch)
  await box('B2').fill('7')
  await back()
  await openStore()
  const writes = gate()
  site.line.by(holding(writes))
  await box('A1').fill('1')
  await save('Saving…')
  await box('A1').fill('2')
  await back()
  await page.locator('#pickRows [data-past]').click()
  await page.locator('#v-history.on').waitFor()
  writes.open()
  await settles(stored).toContain('Main St. Motors open: A1 1')
  await page.clock.runFor(2000)
  await page.locator('#v-history .toPick').click()
  await openStore(birch)
  expect(await box('B2').inputValue()).toBe('7')
})

test('a call on its way to the screen is not shown under the name of the store that is asked for next', async () => {
  await called({}, { status: 'complete' }, birch)
  await page.reload()
  const reads = gate()
  site.line.by(async ({ path }, pass) => {
    if (path.includes('/rn_account_pricing?')) await reads.opened
    return pass()
  })
  const asked = page.waitForRequest(/rn_account_pricing/)
  await press(main)
  await asked
  await page.locator('#pickRows [data-past]').click()
  await page.locator('#v-history.on').waitFor()
  const answered = page.waitForResponse(/rn_account_pricing/)
  reads.open()
  await answered
  await quiet(page)
  await page.clock.runFor(3000)
  expect(await words('.view.on h1')).toBe('Birch Auto — past visits')
  await site.line.cut()
  await page.locator('#histRows [data-visit]').click()
  await settles(() => words('#histMsg')).toBe('Could not read this visit: No signal')
})

test('lines that were read just before a colleague saved are not saved over hers', async () => {
  const call = await called({ A1: 1, B2: 1 })
  await page.reload()
  const lines = gate()
  site.line.by(async ({ path }, pass) => {
    if (path.includes('/rn_visits?select=*')) {
      await lines.opened
      await site.backend.sql(`update rn_visit_lines set counted = 9 where visit_id = $1 and part_no = 'B2'`, [call.id])
      await site.backend.sql(`update rn_visits set updated_at = updated_at + interval '1 second' where id = $1`, [
        call.id,
      ])
    }
    const reply = await pass()
    if (path.includes('/rn_visit_lines?')) lines.open()
    return reply
  })
  await openStore()
  site.line.by()
  await box('A1').fill('3')
  await save(/^Saved \d/)
  expect(await stored()).toEqual(['Main St. Motors open: A1 3, B2 9'])
})

test('two who count the same shelf are both told what the other had, whoever saves first, and their notes are joined', async () => {
  await called({ A1: 9, B2: 9 }, { visited_by: rep.id })
  const { distributor_id, territory_id } = main
  const gil = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id, name: 'Gil' })
  const rae = page
  const his = await open(`visit.html?a=${main.id}`, { who: gil, now: '2026-10-13T10:02' })
  await his.locator('#v-sheet.on').waitFor()
  await rae.reload()
  await openStore()
  const told = () => words('#clashList')
  const toList = async () => {
    await page.locator('#crumbSheet .toPick').click()
    await page.locator('#v-pick.on').waitFor()
  }

  page = his
  await box('A1').fill('6')
  await box('B2').fill('5')
  await page.locator('#visitNotes').fill('rear door')
  await save(/^Saved [\d:]+ [AP]M\.$/)
  page = rae
  await box('A1').fill('4')
  await page.locator('#visitNotes').fill('ring Pat')
  await save(/^Saved .* Gil also saved this call — A1: count 4 \(Gil had 6\)\.$/)
  expect(await page.locator('#visitNotes').inputValue()).toBe('ring Pat\nrear door')
  expect(await stored()).toEqual(['Main St. Motors open: A1 4, B2 5'])
  page = his
  await toList()
  await openStore()
  expect(await words('#sheetSub')).toMatch(/ Rae also saved this call — A1: count 4 \(you had 6\)\.$/)
  await toList()
  // The Visits list reads only the latest twelve calls of a store, and its past visits read them all.
  for (let day = 10; day < 23; day++)
    await aCall(site.backend, main, { visit_date: `2026-01-${day}`, status: 'complete' })
  await page.reload()
  const message = 'Main St. Motors · 10/13 · Rae also saved this call — A1: count 4 (you had 6). Got it'
  await settles(told).toBe(message)
  await page.locator('#pickRows [data-past]').first().click()
  await settles(() => page.locator('#histRows [data-visit]').count()).toBe(14)
  await page.locator('#v-history .toPick').click()
  await page.locator('#v-pick.on').waitFor()
  expect(await told()).toBe(message)
  await site.backend.sql(`delete from rn_visits where visit_date < '2026-02-01'`)
  await page.locator('#clashList button').click()
  await page.locator('#clashCard').waitFor({ state: 'hidden' })

  // What Rae's tablet has held without signal is older than what Gil has saved since.
  await openStore()
  await site.line.cut()
  page = rae
  await box('B2').fill('2')
  await save(/^Saved on this device/)
  await site.line.mend()
  page = his
  // Gil's clock is now ahead of Rae's. Her next save is still dated after his, and not by her clock.
  await his.clock.fastForward(5000)
  await box('B2').fill('7')
  await save(/^Saved \d/)
  page = rae
  await toList()
  await settles(told).toBe('Main St. Motors · 10/13 · Gil also saved this call — B2: count 7 (you had 2). Got it')
  expect(await stored()).toEqual(['Main St. Motors open: A1 4, B2 7'])
  page = his
  await toList()
  await page.reload()
  await settles(told).toBe('Main St. Motors · 10/13 · Rae also saved this call — B2: count 7 (Rae had 2). Got it')
})

test('two who date the same call differently are both told which date the other had', async () => {
  await called({ A1: 9 }, { visited_by: rep.id })
  const { distributor_id, territory_id } = main
  const gil = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id, name: 'Gil' })
  const his = await open(`visit.html?a=${main.id}`, { who: gil, now: '2026-10-13T10:02' })
  await his.locator('#v-sheet.on').waitFor()
  const rae = page
  await openStore()
  page = his
  await page.locator('#visitDate').fill('2026-10-12')
  await save(/^Saved [\d:]+ [AP]M\.$/)
  page = rae
  await page.locator('#visitDate').fill('2026-10-11')
  await box('A1').fill('4')
  await save(/^Saved .* Gil also saved this call — date 2026-10-11 \(Gil had 2026-10-12\)\.$/)
  page = his
  await reload()
  expect(await words('#sheetSub')).toMatch(/ Rae also saved this call — date 2026-10-11 \(you had 2026-10-12\)\.$/)
})

test('the list knows what was saved on the way to it', async () => {
  await openStore()
  await box('A1').fill('1')
  await box('B2', 'par').fill('4')
  await page.locator('#crumbSheet .toPick').click()
  await answer('Save and carry on')
  await page.locator('#v-pick.on').waitFor()
  expect(await words('#openList')).toContain('Main St. Motors · started 10/13')
  await openStore()
  expect(await box('B2', 'par').inputValue()).toBe('4')
})

test('a call that was merged away is gone from the list and from the columns of past calls', async () => {
  await called({ A1: 9 }, { visit_date: '2026-10-12' })
  await called({ B2: 1 })
  await page.reload()
  await press(main)
  await answer('Merge the 2 into one')
  await settles(said).toMatch(/^Merged 2 saved visits into one — 1 line carried across\./)
  expect(await page.locator('#sheetHead .hist').count()).toBe(0)
  await page.locator('#crumbSheet .toPick').click()
  expect(await page.locator('#openList li').count()).toBe(1)
})

test('calls go to the one that a colleague has merged them into meanwhile, with the notes of both', async () => {
  const old = await called({ A1: 9 }, { visit_date: '2026-10-12', notes: 'rear door' })
  const young = await called({ B2: 1 }, { notes: 'ring Pat' })
  await page.reload()
  await press(main)
  await page.locator('#mAsk.on').waitFor()
  await rep.client.rpc('rn_visit_merge', { p_kept: String(old.id), p_others: [String(young.id)] })
  await answer('Merge the 2 into one')
  await settles(said).toMatch(/^Merged 2 saved visits into one\./)
  expect([await box('A1').inputValue(), await box('B2').inputValue()]).toEqual(['9', '1'])

  const third = await called({}, { visit_date: '2026-10-12', notes: 'ask for Sue' })
  expect(await page.locator('#visitNotes').inputValue()).toBe('rear door\nring Pat')
  await page.locator('#visitNotes').fill('rear door')
  await rep.client.rpc('rn_visit_merge', { p_kept: String(old.id), p_others: [String(third.id)] })
  await save(/^Saved \d/)
  expect(await page.locator('#visitNotes').inputValue()).toBe('rear door\nask for Sue')
})

test('a discard names the special orders that go, and what went of the paper where it stops half way', async () => {
  const { id: visit_id } = await called({ A1: 9 })
  const draft = await aDocument(site.backend, main, { visit_id })
  const paper = await aDocument(site.backend, main, { visit_id, kind: 'oem', status: 'ordered' })
  const request = { distributor_id: main.distributor_id, account_id: main.id, visit_id, requested_by: rep.id }
  await aRow(site.backend, 'rn_special_orders', { ...request, part_no: 'S', qty: 2 })
  await aRow(site.backend, 'rn_special_orders', { ...request, part_no: 'T', qty: 4, approved_at: '2026-10-13T10:00Z' })
  await page.reload()
  await openStore()
  await settles(() => words('#sheetPaper')).toContain(`Invoice ${draft.document_no}`)
  await page.locator('#cancelVisit').click()
  await settles(() => words('#askBody')).toContain(
    'Its special order request is deleted, too: 2 × S. The special order is approved, and still comes for this store: 4 × T.',
  )
  await site.backend.sql(`update rn_invoices set signed_on_paper = true where id = $1`, [paper.id])
  await answer('Discard the visit and void its paper')
  await settles(said).toMatch(/^Not discarded — this paper could not be cleared: OEM slip/)
  expect(await words('#sheetPaper')).not.toContain(String(draft.document_no))
  expect(await words('#sheetSub')).toMatch(/has been signed, so the OEM lines are fixed/)
})

test('calls that became one are said to be, also where that one cannot be opened or nothing answered', async () => {
  for (const [line, told] of [
    [
      refusing('rn_visit_lines'),
      /^Merged 2 saved visits into one — 1 line carried across\. Could not read the lines of this visit: out of order/,
    ],
    [losing('rpc/rn_visit_merge'), /^No signal, so they may not be merged yet\./],
  ] as const) {
    await called({ A1: 9 }, { visit_date: '2026-10-12' })
    await called({ B2: 1 })
    await page.reload()
    await press(main)
    await page.locator('#mAsk.on').waitFor()
    site.line.by(line)
    await answer('Merge the 2 into one')
    await settles(async () => (await words('#pickMsg')) || said()).toMatch(told)
    site.line.by()
    expect(await stored()).toEqual(['Main St. Motors open: A1 9, B2 1'])
    await site.backend.sql('delete from rn_visits where account_id = $1', [main.id])
  }
})

test('what is counted on a call that somebody merges into another one goes there, also what the device held of it', async () => {
  await called({ A1: 9 }, { visit_date: '2026-10-12' })
  await openStore()
  await site.line.cut()
  await box('A1').fill('3')
  await save(/^Saved on this device/)
  await site.line.mend()
  const first = page
  await called({ B2: 1 })
  page = await open('visit.html', { who: rep, now: '2026-10-13T10:00' })
  await press(main)
  await answer('Merge the 2 into one')
  await settles(said).toMatch(/^Merged/)
  page = first
  await box('B2', 'order').fill('7')
  await save(/^Saved \d/)
  expect(await stored()).toEqual(['Main St. Motors open: A1 3, B2 1'])
  expect(await box('B2', 'order').inputValue()).toBe('7')
})

test('a figure that was cleared stays cleared, and a note that another tab has saved stands', async () => {
  await called({ A1: 9, B2: 9 }, { notes: 'old' })
  const first = page
  page = await open(`visit.html?a=${main.id}`, first.context())
  page.on('dialog', dialog => void dialog.accept())
  await page.locator('#v-sheet.on').waitFor()
  const second = page
  page = first
  await page.reload()
  await openStore()
  await page.locator('#visitNotes').fill('ask for Pat')
  await save(/^Saved \d/)
  page = second
  await box('A1').fill('')
  await reload()
  await settles(said).toMatch(/^Restored 1 line/)
  const notes = page.locator('#visitNotes')
  const shown = async () => [await box('A1').inputValue(), await box('B2').inputValue(), await notes.inputValue()]
  expect(await shown()).toEqual(['', '9', 'ask for Pat'])
  await save(/^Saved \d/)
  await notes.fill('')
  await reload()
  await settles(said).toMatch(/^Restored what you typed here/)
  expect(await shown()).toEqual(['', '9', ''])
})

test('counts of yesterday are asked about, also when their box was left only today', async () => {
  await openStore()
  await box('A1').fill('1')
  await page.clock.runFor(1000)
  await page.clock.setSystemTime('2026-10-14T10:00-06:00')
  await back()
  await openStore()
  await settles(() => words('#askTitle')).toBe('Counts from 10/13 were never saved')
  await answer('Today’s call — keep these counts')
  expect([await page.locator('#visitDate').inputValue(), await box('A1').inputValue()]).toEqual(['2026-10-14', '1'])
})

test('a call is not closed over paper that was raised meanwhile; once it is signed, a count leaves it closed and on the screen', async () => {
  const { id: visit_id } = await called({ A1: 9 })
  await aDocument(site.backend, main, { visit_id, status: 'void' })
  await page.reload()
  await page.locator('#openList [data-cancel]').click()
  await page.locator('#mAsk.on').waitFor()
  const paper = await aDocument(site.backend, main, { visit_id, status: 'issued' })
  await answer('Mark the visit complete')
  await page.getByText('The call has changed since you opened it.').waitFor()
  await page.getByRole('button', { name: 'OK' }).click()
  await openStore()
  await site.backend.sql(
    `update rn_invoices set status = 'signed', signed_on_paper = true, delivered_at = now() where id = $1`,
    [paper.id],
  )
  await box('B2').fill('6')
  await save('Completed.')
  expect(await box('A1').inputValue()).toBe('9')
  expect(await stored()).toEqual(['Main St. Motors complete: A1 9, B2 6'])
  // What is ordered after the signature is on no document yet.
  await box('B2').fill('2')
  await save(/4 × B2 is on no document yet/)
  expect(await stored()).toEqual(['Main St. Motors open: A1 9, B2 2'])
})

test('a call whose paper is all void says what it still orders before it is marked complete', async () => {
  const { id: visit_id } = await called({ A1: 9 })
  await site.backend.sql('update rn_visit_lines set ordered = 4 where visit_id = $1', [visit_id])
  await aDocument(site.backend, main, { visit_id, status: 'void' })
  await page.reload()
  await page.locator('#openList [data-cancel]').click()
  await settles(() => words('#askBody')).toMatch(
    /^Main St\. Motors · 1 document on file, all voided — and nothing bills A1 × 4\./,
  )
})

test('what was typed on a new call beside a saved one is found again', async () => {
  await called({ A1: 9 })
  await page.reload()
  await page.locator('#pickRows [data-new]').click()
  await page.locator('#v-sheet.on').waitFor()
  await box('B2').fill('2')
  await page.reload()
  await settles(() => words('#mAsk')).toMatch(
    /^Main St\. Motors has 1 visit saved 2026-10-13 .+ What you typed here on 10\/13 was never saved\. You will find it on the new visit\. If you type on another visit, it is lost\./,
  )
  await answer('Start a new visit alongside')
  await settles(said).toMatch(/^Restored 1 line/)
  await back()
  await page.goForward()
  await page.locator('#v-sheet.on').waitFor()
  await settles(said).toMatch(/^Restored 1 line/)
  expect([await box('A1').inputValue(), await box('B2').inputValue()]).toEqual(['', '2'])
  await save(/^Saved \d/)
  expect(await stored()).toEqual(['Main St. Motors open: A1 9', 'Main St. Motors open: B2 2'])
})

test('a new call takes the place of what was typed on an open one only when somebody says so', async () => {
  await called({ A1: 9 })
  await page.reload()
  await openStore()
  await box('B2').fill('2')
  await page.locator('#crumbSheet .toPick').click()
  await answer('Leave without saving')
  const anew = page.locator('#pickRows [data-new]')
  const staysAfter = async (act: string, button: Locator) => {
    await button.click()
    await settles(() => words('#rnConfirm')).toContain(
      `${act} at Main St. Motors? What you typed there on 10/13 was never saved, and will be lost.`,
    )
    await page.locator('#rnConfNo').click()
  }
  await staysAfter('Start new', anew)
  await page.locator('#v-pick.on').waitFor()
  await openStore()
  await settles(said).toMatch(/^Restored 1 line/)
  await staysAfter('Start clean', page.locator('#sheetMsg a', { hasText: 'Start clean instead' }))
  expect(await box('B2').inputValue()).toBe('2')
  await back()
  await anew.click()
  await page.locator('#rnConfYes').click()
  await page.locator('#v-sheet.on').waitFor()
  expect([await said(), await box('A1').inputValue(), await box('B2').inputValue()]).toEqual(['', '', ''])
})

test('of several calls another one takes the place of what was typed only when somebody knows', async () => {
  await called({ A1: 9 })
  await page.reload()
  await openStore()
  await box('B2').fill('2')
  await called({ A1: 3 }, { visit_date: '2026-10-12' })
  await page.reload()
  await settles(() => words('#mAsk')).toContain(
    'What you typed here on 10/13 was never saved. You will find it on the visit of 2026-10-13. If you type on another visit, it is lost.',
  )
  await answer('Go back')
  await page.locator('#v-pick.on').waitFor()
  await page.locator('#openList [data-open]').nth(1).click()
  await settles(() => words('#rnConfirm')).toMatch(
    /^Open the visit of 2026-10-12 at Main St\. Motors\? What you typed there on 10\/13 was never saved, and will be lost once you type on this one\./,
  )
  await page.locator('#rnConfNo').click()
  await page.locator('#openList [data-open]').first().click()
  await answer('Open the most recent')
  await settles(said).toMatch(/^Restored 1 line/)
})

test('of several calls Forward leads back to the one that Back has left', async () => {
  await called({ A1: 9 })
  await called({ A1: 3 }, { visit_date: '2026-10-12' })
  await page.reload()
  await page.locator('#openList [data-open]').nth(1).click()
  await page.locator('#v-sheet.on').waitFor()
  await back()
  await page.goForward()
  await page.locator('#v-sheet.on').waitFor()
  expect(await box('A1').inputValue()).toBe('3')
})

test('a saved call that can’t be seen is not passed over in silence', async () => {
  await called({ A1: 9 })
  await page.reload()
  site.line.by(async (call, pass) =>
    call.path.includes('status=eq.open') ? refusing('rn_visits')(call, pass) : pass(),
  )
  await press(main)
  await settles(() => words('#pickMsg')).toBe('Could not read the open visits of this store: out of order')
  site.line.by()
  await site.line.cut()
  await openStore()
  await settles(said).toBe(
    'No signal — the visit started 10/13 is not on this device yet. This is a new, separate visit.',
  )
})

test('of two lines of one part the later shows, and the other goes with the next save', async () => {
  const { id: visit_id } = await called({ B2: 1 })
  for (const [sort, part_no] of ['7', '07'].entries()) {
    await aRow(site.backend, 'rn_visit_lines', {
      distributor_id: main.distributor_id,
      visit_id,
      part_no,
      counted: sort + 3,
      sort: sort + 5,
    })
  }
  await page.reload()
  await openStore()
  expect(await page.locator('#sheetRows tr').count()).toBe(3)
  await box('A1').fill('2')
  await save(/^Saved \d/)
  expect(await stored()).toEqual(['Main St. Motors open: 07 4, A1 2, B2 1'])
})

test('notes alone are not thrown away without a word', async () => {
  await openStore()
  await page.locator('#visitNotes').fill('ask for Pat')
  await page.locator('#cancelVisit').click()
  await page.locator('#rnConfNo').click()
  expect(await page.locator('#visitNotes').inputValue()).toBe('ask for Pat')
})
