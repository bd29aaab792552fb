import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { phone } from './kit.ts'
import { workbook, type Cells } from './workbook.ts'

const { site, open: openPage } = frame()

const dot = '4444333322221111'
const amy = '5555444433332222'

let store: Row
let rep: Login
let page: Page

const person = (name: string, kind: string, values: Row = {}) =>
  aRow(site.backend, 'rn_account_employees', {
    distributor_id: store.distributor_id,
    account_id: store.id,
    name,
    kind,
    source: 'spiff-tab',
    ...values,
  })

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  const territory = await aTerritory(site.backend, distributor_id, { name: 'North' })
  store = await aStore(site.backend, territory, { name: 'Alder Ford' })
  rep = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
  await person('Amy Lee', 'advisor', { account_number: amy, sort: 0 })
  await person('Eli Poe', 'technician', { retired_at: '2026-02-01', sort: 4 })
})

const payments: Cells = [
  ['Name', 'Account #', 'Date', 'Amount', 'Dealership'],
  ['Dot Fox', dot, '9/4/2026', 12, 'Alder Ford'],
  ['Amy Lee', amy, '9/4/2026', 8, 'Alder Ford'],
  ['Eli Poe', null, '9/4/2026', 5, 'Alder Ford'],
  ['Ida Moss', '123-45-6789', '9/4/2026', 5, 'Alder Ford'],
]
const contacts: Cells = [
  ['Name', 'Account #', 'Personal Email', 'TIN'],
  ['Amy Lee', amy, 'amy@alder.example', '987-65-4321'],
]

const handOver = (sheets: Record<string, Cells>) =>
  page.setInputFiles('#file', { name: 'bank.xlsx', mimeType: 'application/zip', buffer: workbook(sheets) })

async function read(paid = payments): Promise<void> {
  page = await openPage('roster-import.html', { who: rep, now: '2026-10-09T09:00' })
  await page.locator('#drop:enabled').waitFor()
  await handOver({ Payments: paid, 'Contact Info': contacts })
  await page.locator('#changes').waitFor()
}

const happens = () =>
  page
    .locator('#planBody tbody tr:has(td)')
    .evaluateAll(rows => rows.map(row => [...row.querySelectorAll('td')].slice(1, 3).map(cell => cell.innerText)))

const onFile = () =>
  site.backend.sql(
    'select name, kind, source, account_number, email, sort from rn_account_employees where account_id = $1 order by sort, name',
    [store.id],
  )

async function apply(said: string): Promise<void> {
  await page.getByRole('button', { name: 'Apply' }).click()
  await page.locator('#applyMsg', { hasText: said }).waitFor()
}

test('whoever was paid comes onto their account, or has their blanks filled, and tax numbers are never kept', async () => {
  await read()
  const said = await words(page, '#said')
  expect(said).toContain('Contact Info — contact info; read: name, acct, email; not read: TIN')
  expect(said).toContain('1 payment had a nine-digit number where the payout account goes — the shape of an SSN.')
  expect(await happens()).toEqual([
    ['Amy Lee', 'fill in email'],
    ['Dot Fox', 'add'],
    ['Eli Poe', 'retired — left alone'],
    ['Ida Moss', 'add'],
  ])
  await page.getByRole('checkbox', { name: 'Ida Moss' }).uncheck()
  expect(await words(page, '#count')).toBe('1 to add · 1 to fill in')
  await page.getByLabel('Dot Fox goes in as').selectOption('Technician')

  await apply('Added 1 person and filled in 1. Read back from the accounts: everyone chosen is on their account.')
  expect(await onFile()).toEqual([
    { name: 'Amy Lee', kind: 'advisor', source: 'spiff-tab', account_number: amy, email: 'amy@alder.example', sort: 0 },
    { name: 'Eli Poe', kind: 'technician', source: 'spiff-tab', account_number: null, email: null, sort: 4 },
    { name: 'Dot Fox', kind: 'technician', source: 'bank-sheet', account_number: dot, email: null, sort: 5 },
  ])
  expect(await happens()).toContainEqual(['Dot Fox', 'already on the account, nothing blank to fill'])
})

test('where the sheet does not say which payments came back, the rep does', async () => {
  await read([
    payments[0]!,
    ['Dot Fox', dot, '9/4/2026', 12, 'Alder Ford'],
    ['Amy Lee', amy, '9/4/2026', -8, 'Alder Ford'],
    ['Ida Moss', null, '9/4/2026', -5, 'Alder Ford'],
  ])
  expect(await happens()).toEqual([])
  const choice = page.getByLabel('so the sheet does not say which payments came back')
  await choice.selectOption('above zero: Dot Fox')
  expect(await happens()).toEqual([['Dot Fox', 'add']])
  expect(await words(page, '#said')).toContain('2 payments came back and are left out. Paid to: Amy Lee, Ida Moss.')
  await choice.selectOption('below zero: Amy Lee, Ida Moss')
  expect(await happens()).toEqual([
    ['Amy Lee', 'fill in email'],
    ['Ida Moss', 'add'],
  ])
  await choice.selectOption('— choose —')
  expect(await happens()).toEqual([])
})

test('nobody is added twice: not whom somebody typed in meanwhile, nor by an answer that got lost, nor by two devices at once', async () => {
  await read()
  await person('dot fox', 'advisor', { source: 'manual', sort: 5 })
  await page.getByRole('checkbox', { name: 'Amy Lee' }).uncheck()
  const first = page
  await read()
  const second = page

  // Both devices have read the accounts before either of them writes, and the first one gets no answer to its write.
  let writes = 0
  let both = () => {}
  const arrived = new Promise<void>(resolve => (both = resolve))
  site.line.by(async ({ method, path }, pass) => {
    if (method !== 'POST' || !path.includes('rn_account_employees')) return pass()
    const isFirst = ++writes === 1
    if (writes === 2) both()
    await arrived
    const answer = await pass()
    return isFirst ? undefined : answer
  })
  await Promise.all([first, second].map(one => one.getByRole('button', { name: 'Apply' }).click()))
  await first.locator('#applyMsg:not(.busy)').waitFor()
  await second.locator('#applyMsg:not(.busy)').waitFor()
  page = first
  expect((await onFile()).map(({ name, account_number }) => [name, account_number])).toEqual([
    ['Amy Lee', amy],
    ['Eli Poe', null],
    ['dot fox', dot],
    ['Ida Moss', null],
  ])
})

test('a retired store is offered, takes nobody by itself, and gets the people who are still to be paid there', async () => {
  const territory = { id: store.territory_id, distributor_id: store.distributor_id }
  store = await aStore(site.backend, territory, { name: 'Birch Auto', archived_at: '2026-09-01T12:00:00Z' })
  await read([payments[0]!, ['Dot Fox', dot, '9/4/2026', 12, 'Birch Auto']])
  const dealer = page.getByLabel('Account of Birch Auto')
  expect(await dealer.inputValue()).toBe('')
  await dealer.selectOption('Birch Auto (retired)')
  await apply('Added 1 person')
  expect(await onFile()).toMatchObject([{ name: 'Dot Fox', account_number: dot }])
})

test('a store that was found by a part of its name is questioned, until the rep chooses', async () => {
  await read([
    payments[0]!,
    ['Dot Fox', dot, '9/4/2026', 12, 'Alder Ford Vernal'],
    ['Amy Lee', amy, '9/4/2026', 8, 'ALDER FORD INC'],
  ])
  const questions = () => page.locator('#dealerRows .gold').allInnerTexts()
  expect(await questions()).toEqual(['another name: right store?'])
  await page.getByLabel('Account of Alder Ford Vernal').selectOption('Leave these people out')
  expect(await questions()).toEqual([])
})

test('what comes of a workbook is on the screen of a phone', async () => {
  page = await openPage('roster-import.html', { who: rep, now: '2026-10-09T09:00', ...phone })
  await page.locator('#drop:enabled').waitFor()
  const isSeen = async (text: string) => {
    await page.getByText(text).waitFor()
    return page.getByText(text).evaluate(element => {
      const { top, bottom } = element.getBoundingClientRect()
      return top >= 0 && bottom <= innerHeight
    })
  }
  await handOver({ 'Contact Info': contacts })
  expect(await isSeen('No tab in this workbook has payments')).toBe(true)
  await page.evaluate(() => scrollTo(0, 0))
  await handOver({ Payments: payments })
  expect(await isSeen('What the workbook says')).toBe(true)
})
