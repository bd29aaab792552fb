// A territory's calls, put onto the workbooks that its stores were kept in before.
import { readFile } from 'node:fs/promises'
import { read as readWorkbook } from '@e965/xlsx'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { settles } from './kit.ts'
import { late } from './line.ts'
import { frame, words } from './frame.ts'
import { runsheetBook, runsheetTabs } from './runsheet-book.ts'
import { workbook } from './workbook.ts'

const { site, open } = frame()

const now = '2026-10-09T16:00'
const fileName = 'Main Street Motors 2026.xlsx'

let rep: Login
let territory: Row
let store: Row

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  territory = await aTerritory(site.backend, distributor_id, { name: 'North' })
  rep = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Rae' })
  store = await aStore(site.backend, territory, { name: 'Main Street Motors' })
  await aRow(site.backend, 'rn_account_settings', { distributor_id, account_id: store.id, account_no: '412' })
  await called('2026-10-09', { part_no: '5068', counted: 5, ordered: 9, delivered: 7 })
})

async function called(date: string, ...lines: Row[]): Promise<void> {
  const { distributor_id } = store
  const { id: visit_id } = await aCall(site.backend, store, {
    visit_date: date,
    week_ending: date,
    status: 'complete',
    visited_by: rep.id,
  })
  for (const line of lines) await aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id, ...line })
}

async function choose(page: Page, ...files: [name: string, content: Buffer][]): Promise<void> {
  await page.locator('#drop:enabled').waitFor()
  await page
    .locator('#files')
    .setInputFiles(files.map(([name, buffer]) => ({ name, buffer, mimeType: 'application/octet-stream' })))
}

async function downloaded(page: Page): Promise<Buffer> {
  const [file] = await Promise.all([page.waitForEvent('download'), page.locator('#cards [data-out]').click()])
  expect(file.suggestedFilename()).toBe(fileName)
  return readFile(await file.path())
}

test('a card comes back with the call on it, and needs nothing the next time', async () => {
  const { land } = late(site.line, '/territories')
  const page = await open('writeback.html', { who: rep, now })
  expect(await page.locator('#drop').isDisabled()).toBe(true)
  land()
  await settles(() => page.locator('#from').inputValue()).toBe('2026-08-01')
  expect(await page.locator('#terr').isVisible()).toBe(false)
  // A date without its year, or with a mistyped one, would bring calls that the card has had for long.
  await page.locator('#from').fill('0226-08-01')
  await choose(page, [fileName, runsheetBook()])
  await page.getByText('Say which date to read visits from.').waitFor()
  // Browsers take a date that is typed as 8/1/26 for one in the year 26.
  await page.locator('#from').fill('0026-08-01')
  await page.locator('#from').blur()
  expect(await page.locator('#from').inputValue()).toBe('2026-08-01')
  await choose(page, [fileName, runsheetBook()], ['~$other.xlsx', Buffer.from('')], ['Old.xlsx', Buffer.from('no')])
  await page.getByText(/^Done. Download the updated cards .* 1 card left alone: the list below says why.$/).waitFor()
  expect(await words(page, '#cards')).toBe(
    `${fileName} 1 added Main Street Motors: the card holds 4 visits; the app has 1 visits adding 1: 2026-10-09 -> row 16 ` +
      '1 of 1 rows read back with their dates Download ' +
      'Old.xlsx left alone could not read it (it does not hold an Excel workbook)',
  )
  expect(await words(page, '#totals')).toBe('1 card updated, 1 visit added · 1 left alone')
  const updated = await downloaded(page)
  const sheet = readWorkbook(updated).Sheets['Runsheet']!
  expect(['B16', 'D16', 'E16', 'F16', 'G16', 'G17'].map(cell => (sheet[cell] as { v: unknown }).v)).toEqual([
    46304, 10, 9, 26, 5, 7,
  ])

  await choose(page, [fileName, updated])
  await page.getByText('Done. No card needed anything added.').waitFor()
  expect(await words(page, '#cards')).toContain('no change')

  await called('2026-10-14', { part_no: '5068', counted: 4 })
  await choose(page, [fileName, updated])
  await settles(() => words(page, '#msg')).toBe('1 visit held back — already on the card? The list below says which.')

  // A part that the card has no column for.
  await called('2026-10-23', { part_no: '5099', counted: 3 })
  await choose(page, [fileName, updated])
  await page.getByText("added to the card's Set Up Sheet: 5099 (row 14, column I)").waitFor()
  const { Sheets } = readWorkbook(await downloaded(page), { cellStyles: true })
  expect([Sheets['Runsheet']!['I7'], Sheets['Runsheet']!['I18']]).toMatchObject([{ v: 5099 }, { v: 3 }])
  expect(Sheets['Runsheet']!['!cols']!.map(({ hidden }) => !!hidden).slice(7, 10)).toEqual([false, false, true])
})

test('calls that a full card has no row for are counted', async () => {
  // The card has free rows for twenty calls.
  for (let day = 10; day < 31; day++) await called(`2026-08-${day}`, { part_no: '5068', counted: 5 })
  const page = await open('writeback.html', { who: rep, now })
  await page.locator('#near').fill('0')
  await choose(page, [fileName, runsheetBook()])
  const full = await downloaded(page)
  expect(await words(page, '#totals')).toBe('1 card updated, 20 visits added · 2 visits not written')
  await choose(page, [fileName, full])
  await page.getByText('2 visits not written: the list below says why.', { exact: true }).waitFor()
  expect(await words(page, '#cards')).toMatch(/ NO ROOM for 2 -- the card's empty rows ran out$/)
})

test('a call is found on its card where somebody wrote last year, on whichever day weeks end', async () => {
  await aRow(site.backend, 'rn_distributor_settings', { distributor_id: store.distributor_id, week_ends_on: 6 })
  await site.backend.sql('update rn_visits set week_ending = $2 where account_id = $1', [store.id, '2026-10-10'])
  const page = await open('writeback.html', { who: rep, now })
  const call = { date: '2025-10-09', week_ending: '2026-10-10', counted: { 5068: 5 } }
  await choose(page, [fileName, runsheetBook({ calls: [call] })])
  await page.getByText('Done.').waitFor()
  expect(await words(page, '#cards')).toContain('already on the card: 2026-10-09')
})

test('what an open call has yet to get is written once it is over', async () => {
  const say = (status: string, delivered: number | null) =>
    site.backend.sql(
      `with call as (update rn_visits set status = $2 where account_id = $1 returning id)
       update rn_visit_lines set delivered = $3 from call where visit_id = call.id`,
      [store.id, status, delivered],
    )
  const page = await open('writeback.html', { who: rep, now })
  let card = runsheetBook()
  const write = async () => {
    await choose(page, [fileName, card])
    await page.getByText('Done. Download the updated cards').waitFor()
    card = await downloaded(page)
    const { Runsheet } = readWorkbook(card).Sheets
    return ['G16', 'G17'].map(cell => (Runsheet![cell] as { v?: unknown } | undefined)?.v)
  }
  await called('2026-10-09', { part_no: '5099', counted: 3 })
  await say('open', 0)
  expect(await write()).not.toContain(9)
  expect(await words(page, '#cards')).toMatch(/once it is complete: .*2026-10-09 \(5099\)/)
  await say('complete', null)
  expect(await write()).toEqual([5, 9])
})

test('a call that was opened for arrived goods is written only once somebody has begun it', async () => {
  await site.backend.sql('update rn_visit_lines set counted = null, delivered = null where account_id = $1', [store.id])
  const page = await open('writeback.html', { who: rep, now })
  const updateAfterBegunBy = async (who: string | null) => {
    await site.backend.sql(`update rn_visits set status = 'open', visited_by = $2 where account_id = $1`, [
      store.id,
      who,
    ])
    await choose(page, [fileName, runsheetBook()])
    await page.getByText('Done.').waitFor()
    return words(page, '#cards')
  }
  expect(await updateAfterBegunBy(null)).toContain('no change')
  expect(await updateAfterBegunBy(rep.id)).toContain('adding 1: 2026-10-09')
})

test('of an open call, parts whose figures are on the card already don’t wait to be written', async () => {
  const page = await open('writeback.html', { who: rep, now })
  const update = async (card: Buffer) => {
    await choose(page, [fileName, card])
    await page.getByText('Done.').waitFor()
    return words(page, '#cards')
  }
  await update(runsheetBook())
  const card = await downloaded(page)
  await called('2026-10-09', { part_no: '5099', counted: 3, delivered: 1 })
  await site.backend.sql(
    `with call as (update rn_visits set status = 'open' where account_id = $1 returning id)
     update rn_visit_lines set delivered = 3 from call where visit_id = call.id and part_no = '5068'`,
    [store.id],
  )
  expect(await update(card)).toMatch(/once it is complete: 2026-10-09 \(5099\)/)
})

test('a card that names two stores, or has its calls on another tab, is left alone', async () => {
  await aStore(site.backend, territory, { name: 'Alder Ford' })
  const page = await open('writeback.html', { who: rep, now })
  await settles(() => page.locator('#from').inputValue()).toBe('2026-08-01')
  const tabs = runsheetTabs()
  await choose(
    page,
    [fileName, runsheetBook({ name: 'Alder Ford', account_no: '' })],
    ['Main Street Motors.xlsx', workbook({ ...tabs, 'Runsheet 2026': tabs['Runsheet']! })],
  )
  await page.getByText('2 cards left alone: the list below says why.', { exact: true }).waitFor()
  expect(await words(page, '#cards')).toBe(
    `${fileName} left alone its file name says Main Street Motors, its Info Sheet Alder Ford -- left alone ` +
      'Main Street Motors.xlsx left alone its calls of 2026 may be on "Runsheet 2026", not on "Runsheet" -- left alone',
  )
})

test('cards are updated in their folder, and left as they are where that can’t be', async () => {
  const page = await open('writeback.html', { who: rep, now })
  await page.locator('#folderPick').waitFor()
  // The browser's own folder stands in for one that somebody picks.
  await page.evaluate(
    async ([name, content]) => {
      const bytes = Uint8Array.from(atob(content), sign => sign.charCodeAt(0))
      const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('Runsheets', { create: true })
      for (const each of [name, `~$${name}`, 'Master list.xlsx']) {
        const file = await (await folder.getFileHandle(each, { create: true })).createWritable()
        await file.write(bytes)
        await file.close()
      }
      window.showDirectoryPicker = async () => folder
    },
    [fileName, runsheetBook().toString('base64')] as const,
  )
  const changedAt = () =>
    page.evaluate(async name => {
      const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('Runsheets')
      return (await (await folder.getFileHandle(name)).getFile()).lastModified
    }, fileName)
  const update = page.getByRole('button', { name: 'Update my cards' })
  expect(await update.isDisabled()).toBe(true)
  await page.getByRole('button', { name: 'Choose my runsheets folder' }).click()
  await page.getByText('Fieldhand will use "Runsheets" for your cards on this computer.').waitFor()
  await page.reload()
  await page.getByText('Folder: Runsheets').waitFor()
  const before = await changedAt()

  await site.line.cut()
  await update.click()
  await page.getByText('Could not read the visits: No signal').waitFor()
  await site.line.mend()
  expect(await changedAt()).toBe(before)

  // Another program holds the file, as a spreadsheet does on some systems.
  const program = await page.evaluateHandle(async name => {
    const holding = `navigator.storage.getDirectory()
      .then(all => all.getDirectoryHandle('Runsheets'))
      .then(folder => folder.getFileHandle(${JSON.stringify(name)}))
      .then(file => file.createSyncAccessHandle())
      .then(file => {
        onmessage = () => postMessage(file.close())
        postMessage('held')
      })`
    const worker = new Worker(URL.createObjectURL(new Blob([holding])))
    await new Promise(held => worker.addEventListener('message', held, { once: true }))
    return worker
  }, fileName)
  await update.click()
  await page
    .getByText('NOT saved — it is open in Excel (or another program). Close it and press Update my cards again.')
    .waitFor()
  expect([await changedAt(), await words(page, '#totals')]).toEqual([
    before,
    '0 cards updated, 0 visits added · 1 left alone',
  ])

  await program.evaluate(async worker => {
    worker.postMessage('close')
    await new Promise(closed => worker.addEventListener('message', closed, { once: true }))
  })
  await update.click()
  await page.getByText('Done. 1 card updated in your folder.').waitFor()
  expect(await words(page, '#cards')).toContain('saved over the card in your folder')
  await update.click()
  await page.getByText('Done. No card needed anything added.').waitFor()
})

test('a login without cards is told so', async () => {
  const driver = await site.backend.login({ role: 'driver', distributor_id: territory.distributor_id as string })
  const page = await open('writeback.html', { who: driver })
  await page.getByRole('heading', { name: 'Not this login' }).waitFor()
  expect(await words(page, '#noAccess')).toBe(
    "Not this login Excel cards are a territory's, for the rep who keeps them. Home",
  )
})
