// The Visits list: what it says of its stores and of the calls that leave the device, and what it has ready for a day without signal.
import { createHash } from 'node:crypto'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { rnAddDays, rnPayWeek } from '../../public/session/dates/dates.ts'
import { aCall, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { besideScreen, frame, words as wordsOn } from './frame.ts'
import {
  aCount,
  anotherStore,
  aRound,
  sign,
  somePaper,
  submit,
  type Count,
  type HeldPaper,
  type Round,
  type Store,
} from './held.ts'
import { copied, loginOf, pass, phone, quiet, settles, tablet, wholeDay } from './kit.ts'
import { gate, late, losing, refusing } from './line.ts'

const { site, open, device } = frame()
let round: Round
let alder: Store
let birch: Store
let page: Page

beforeEach(async () => {
  round = await aRound(site.backend, ['Alder', 'Birch'])
  ;[alder, birch] = round.stores as [Store, Store]
})

async function begin(): Promise<void> {
  page = await open('visit.html', { who: round.rep, now: '2026-10-13T10:00' })
  await page.locator('#v-pick.on').waitFor()
}

const words = (selector: string) => wordsOn(page, selector)
const rowOf = ({ id }: Store) => `#pickRows tr[data-account="${id}"]`
const openStore = async (store: Store) => {
  await page
    .locator(`${rowOf(store)} td`)
    .nth(2)
    .click()
  await page.locator('#v-sheet.on').waitFor()
}
const toList = async () => {
  await page.locator('.view.on .toPick').click()
  await page.locator('#v-pick.on').waitFor()
}
/** Holds a call on this device whose goods were handed over to the store. */
async function handOver(store: Store, figure: number, isSubmitted = true): Promise<void> {
  const count = aCount(store, round.rep, '2026-10-13', [figure])
  const paper = somePaper(count, round.rep, [])
  for (const doc of paper.payload.docs)
    Object.assign(doc, sign(doc, 'Pat'), isSubmitted && { submit: submit(doc, round.rep) })
  await page.evaluate(
    async held => {
      const [one, other] = JSON.parse(held) as [Count, HeldPaper]
      await window.rnOutbox!.add('visit-save', one.label, one.payload)
      await window.rnOutbox!.add('invoice', other.label, other.payload)
    },
    JSON.stringify([count, paper]),
  )
}
/** Counts the first part without signal, so the call is held on the device. */
const hold = async () => {
  await page.locator('[data-box=count]').first().fill('1')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved on this device/)
}
const ended = async (store: Store, visit_date: string) => {
  const { id: visit_id, distributor_id } = await aCall(site.backend, store, { visit_date, status: 'complete' })
  await aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id, part_no: 'K7-5', counted: 2, ordered: 4 })
}
const isReady = async (stores: number) => {
  // The page rests for a moment before it reads the first store ahead, and again between two stores.
  await page.clock.runFor(3000)
  await settles(() => words('#warmMsg')).toBe(`${stores} of 2 ready for no signal`)
}
/** Waits until everything is on the device, and cuts the signal. */
const goDark = async () => {
  await quiet(page)
  await isReady(2)
  await copied(page)
  await site.line.cut()
}
const fiveAboard = () =>
  aRow(site.backend, 'rn_stock_moves', {
    distributor_id: round.distributor,
    location_id: round.van,
    part_no: 'K7-5',
    qty: 5,
    reason: 'count',
  })

test('a store is ready for no signal while all that it opens with is on the device', async () => {
  for (let day = 10; day < 25; day++) await ended(alder, `2026-09-${day}`)
  let lost = 0
  site.line.by(async ({ path }, pass) => {
    if (!path.startsWith('/rest/v1/distributors?')) return pass()
    lost += 1
    return undefined
  })
  await begin()
  await page.clock.runFor(3000)
  await settles(() => lost).toBeGreaterThan(0)
  // Two seconds are long enough to read both stores ahead.
  await pass(page, 2)
  expect(await words('#warmMsg')).toBe('0 of 2 ready for no signal')
  site.line.by()
  await page.reload()
  await isReady(2)

  await openStore(alder)
  await page.locator('#historyControls [data-more]').click()
  await settles(() => words('#historyControls')).toMatch(/^Showing 15 of 15/)
  await ended(alder, '2026-10-12')
  await page.goto('visit.html')
  await settles(() => words('#warmMsg')).toBe('1 of 2 ready for no signal')
  await goDark()
  await openStore(alder)
  expect(await words('#sheetHead')).toMatch(/Order 10\/12 9\/24 /)
  await site.line.mend()

  const other = await site.backend.login({
    role: 'fieldhand',
    distributor_id: round.distributor,
    territory_id: round.territory,
  })
  await page.evaluate(login => {
    for (const [key, value] of Object.entries(login)) localStorage.setItem(key, value)
  }, loginOf(other))
  await page.goto('visit.html')
  await settles(() => words('#warmMsg')).toBe('0 of 2 ready for no signal')
})

test('what an earlier version has made ready is read anew: this one opens a store with more', async () => {
  await begin()
  await isReady(2)
  await page.evaluate(() => {
    const key = Object.keys(localStorage).find(name => name.startsWith('rn.warmed.'))!
    const ready = localStorage.getItem(key)!
    localStorage.removeItem(key)
    localStorage.setItem('rn.warmed.7', ready)
  })
  await page.reload()
  await settles(() => words('#warmMsg')).toBe('0 of 2 ready for no signal')
})

test('the key under which ready stores are noted belongs to the requests of this version', async () => {
  // A call in progress, an earlier one, and an account on which goods are written off are each read with requests of their own.
  await ended(alder, '2026-09-29')
  await aCall(site.backend, alder, { visit_date: '2026-10-12' })
  const { distributor: distributor_id } = round
  await aRow(site.backend, 'rn_account_settings', { distributor_id, account_id: birch.id, internal_kind: 'writeoff' })
  await begin()
  await isReady(2)
  const keyOfRequests = async () => {
    const copied = await page.evaluate(
      () =>
        new Promise<string[]>(done => {
          const opening = indexedDB.open('runsheet')
          opening.onsuccess = () => {
            const reading = opening.result.transaction('reads').objectStore('reads').getAllKeys()
            reading.onsuccess = () => done(reading.result as string[])
          }
        }),
    )
    const ids = /,?[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}/g
    const requests = new Set(copied.map(request => decodeURIComponent(request).replace(ids, '')))
    const fingerprint = createHash('sha256').update([...requests].sort().join('\n'))
    return `rn.warmed.${fingerprint.digest('hex').slice(0, 8)}`
  }
  const key = await page.evaluate(() => Object.keys(localStorage).find(name => name.startsWith('rn.warmed.')))
  const message =
    'Visits sends other requests than before. Write the received key into RN_READY_KEY (public/data/device.ts)'
  // The last answers may still be on their way.
  await expect.poll(keyOfRequests, { message, timeout: 30_000 }).toBe(key)
})

test('nothing is ready for no signal where browsers keep no copy of the application', async () => {
  // Of all names of this machine only `localhost` and 127.0.0.1 are trusted without HTTPS.
  page = await open(`${site.url.replace('localhost', '0.0.0.0')}visit.html`, { who: round.rep })
  await settles(() => words('#warmMsg')).toBe('Not ready for no signal: that needs HTTPS')
})

test('a second call shows the one in progress and those before it, without signal, too', async () => {
  await ended(alder, '2026-09-29')
  const { id: visit_id, distributor_id } = await aCall(site.backend, alder, { visit_date: '2026-10-12' })
  await aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id, part_no: 'K7-5', counted: 1, ordered: 5 })
  await begin()
  await goDark()
  await page.locator(`${rowOf(alder)} [data-new]`).click()
  await page.locator('#v-sheet.on').waitFor()
  expect(await words('#sheetHead')).toMatch(/Order 10\/12 9\/29$/)
  expect(await words('#sheetSub')).toBe('The visit of 10/12 is still open: its order may not be here yet.')
})

test('an older call that is open again is resumed from In progress, and the row starts a new one', async () => {
  await aCall(site.backend, alder, { visit_date: '2026-09-29' })
  await ended(alder, '2026-10-12')
  await begin()
  await settles(() => words(rowOf(alder))).toBe('Alder 2 lines 10/12 Start new')
  // While the new one is only on this device, the row leads back to it: another new one would replace it.
  await goDark()
  await page.locator(`${rowOf(alder)} [data-new]`).click()
  await page.locator('#v-sheet.on').waitFor()
  await hold()
  await toList()
  await page.locator(`${rowOf(alder)} button`).click()
  await page.locator('#mAsk').getByText('Open the most recent').click()
  await page.locator('#v-sheet.on').waitFor()
  expect(await page.locator('[data-box=count]').first().inputValue()).toBe('1')
})

test('a store is made ready anew when its second call of a day has ended elsewhere', async () => {
  const day = { visit_date: '2026-10-12' }
  const [first, second] = ['00000000-0000-4000-8000-000000000000', 'ffffffff-ffff-4fff-bfff-ffffffffffff']
  await aCall(site.backend, alder, { ...day, id: first, status: 'complete' })
  await aCall(site.backend, alder, { ...day, id: second })
  await begin()
  await isReady(2)
  await site.backend.sql("update rn_visits set status = 'complete' where id = $1", [second])
  await page.reload()
  await settles(() => words('#warmMsg')).toBe('1 of 2 ready for no signal')
  await goDark()
  await openStore(alder)
  expect(await words('#sheetHead')).toMatch(/Order 10\/12 10\/12$/)
})

test('a call that a colleague has finished is not gone on with without signal, though a later one had ended before', async () => {
  await ended(alder, '2026-10-12')
  const { id: visit_id, distributor_id } = await aCall(site.backend, alder, { visit_date: '2026-10-09' })
  await aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id, part_no: 'K7-5', counted: 1, ordered: 5 })
  await begin()
  await isReady(2)
  await site.backend.sql(`update rn_visits set status = 'complete' where id = $1`, [visit_id])
  await page.reload()
  await goDark()
  await openStore(alder)
  expect(await page.locator('[data-box=count]').first().inputValue()).toBe('')
  expect(await words('#sheetHead')).toMatch(/Order 10\/12 10\/9$/)
})

test('a call that ends while its store is made ready is not gone on with either', async () => {
  const { id: visit_id, distributor_id } = await aCall(site.backend, alder, { visit_date: '2026-10-09' })
  await aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id, part_no: 'K7-5', counted: 1, ordered: 5 })
  const signers = late(site.line, 'rn_account_employees')
  await begin()
  await page.clock.runFor(3000)
  await signers.asked
  await site.backend.sql(`update rn_visits set status = 'complete' where id = $1`, [visit_id])
  await page.evaluate(() => {
    const detail = { sent: 0, refused: 0, names: [], why: '', docs: 0 }
    dispatchEvent(new CustomEvent('rn-outbox-sent', { detail }))
  })
  await settles(() => words(rowOf(alder))).toBe('Alder 2 lines 10/09 Start a visit')
  signers.land()
  await quiet(page)
  await goDark()
  await openStore(alder)
  expect(await page.locator('[data-box=count]').first().inputValue()).toBe('')
})

test('a store whose signed call still waits here is called on again, from a van that holds less', async () => {
  await fiveAboard()
  await begin()
  await goDark()
  await handOver(alder, 3)
  await page.reload()
  await openStore(alder)
  expect(await page.locator('[data-box=count]').first().inputValue()).toBe('')
  expect(await words('#sheet .van >> nth=0')).toBe('van 2')
  // This count is another call, although it is the same day. Two seconds pass first, because work that is held within a second of an answer gets that
  // answer's time.
  await page.clock.runFor(2000)
  await hold()
  await toList()
  await page.locator('#heldList [data-discard]').first().click()
  expect(await words('#rnConfirmText')).toContain('The store has signed for 1 document and paid $25.00.')
})

test('where the signal lasts only until all was sent, a count is gone on with and a signed call is not', async () => {
  await fiveAboard()
  await begin()
  await goDark()
  await handOver(alder, 3)
  await openStore(birch)
  await hold()
  await toList()
  site.line.by(async ({ method, path }, pass) => (method === 'GET' && path.includes('/rest/') ? undefined : pass()))
  await site.line.mend()
  await page.locator('#sendHeld').click()
  await settles(() => page.evaluate(() => window.rnOutbox!.count())).toBe(0)
  await site.line.cut()
  const counts = []
  for (const store of [alder, birch]) {
    await openStore(store)
    counts.push(await page.locator('[data-box=count]').first().inputValue())
    expect(await words('#sheet .van >> nth=0')).toMatch(/^van 2/)
    await toList()
  }
  expect(counts).toEqual(['', '1'])
})

test('a territory that is too large for the device still opens there: the stores that have no room are not ready', async () => {
  await begin()
  await page.evaluate(
    () =>
      new Promise(done => {
        indexedDB.open('runsheet').onsuccess = ({ target }) => {
          const kept = (target as IDBOpenDBRequest).result.transaction('reads', 'readwrite')
          for (let i = 0; i < 700; i++)
            kept.objectStore('reads').put({ k: `another store ${i}`, at: Date.now(), v: { data: [], count: null } })
          kept.oncomplete = done
        }
      }),
  )
  const asked = page.waitForResponse(/rn_planned_calls/)
  await page.clock.runFor(3000)
  await asked
  // Two seconds are long enough to read both stores ahead.
  await pass(page, 2)
  expect(await words('#warmMsg')).toBe('0 of 2 ready for no signal')
  await page.clock.runFor('12:00:00')
  await page.reload()
  await isReady(2)
})

test('what was made ready in the evening is ready in the morning, and read anew with the signal, when new prices may have begun', async () => {
  await begin()
  await page.clock.setSystemTime('2026-10-13T20:00-06:00')
  await page.reload()
  await goDark()
  await page.clock.setSystemTime('2026-10-14T07:00-06:00')
  await page.reload()
  await settles(() => words('#warmMsg')).toBe('2 of 2 ready for no signal')
  const prices = page.waitForResponse(/rn_account_pricing/)
  await site.line.mend()
  await page.reload()
  await page.clock.runFor(3000)
  await prices
})

test('what could not be read is not said to be none, and comes by itself', async () => {
  for (const [table, says] of [
    ['accounts', 'Could not read the accounts: out of order'],
    ['rn_shelf_sizes', 'Alder — never Birch — never Could not read the shelves: out of order'],
    [
      'rn_recent_visits',
      'Alder 2 lines — Start a visit Birch 2 lines — Start a visit Could not read the visits: out of order',
    ],
  ]) {
    site.line.by(refusing(table!))
    await begin()
    expect(await words('#v-pick .stores')).toMatch(new RegExp(`${says}$`))
    const reads = gate()
    let asked = 0
    site.line.by(async ({ path }, pass) => {
      if (path.includes('/accounts?')) asked += 1
      await reads.opened
      return pass()
    })
    // On a poor connection, this event comes every few seconds. It must not start another read each time.
    await page.evaluate(() => {
      for (let i = 0; i < 3; i++) dispatchEvent(new Event('rn-data-again'))
    })
    reads.open()
    await settles(() => words('#v-pick .stores')).toMatch(
      /Alder 2 lines never Start a visit Birch 2 lines never Start a visit$/,
    )
    expect(asked).toBe(1)
    site.line.by()
  }
})

test('a store that is new on the territory is on its list, whichever the device had there before', async () => {
  await begin()
  const cedar = await anotherStore(site.backend, round, 'Cedar')
  await page.reload()
  await settles(() => words(rowOf(cedar))).toBe('Cedar 2 lines never Start a visit')
  await site.backend.sql('update accounts set archived_at = now() where id = $1', [alder.id])
  await page.reload()
  await settles(() => words('#pickRows')).toBe('Birch 2 lines never Start a visit Cedar 2 lines never Start a visit')
})

test('a shelf is as it was read last, also where an older answer on all of them comes later, and without signal', async () => {
  const old = gate()
  let isAsked = false
  site.line.by(async ({ path }, pass) => {
    const answer = await pass()
    if (/^\/rest\/v1\/rn_account_products\?.*account_id=in/.test(path)) {
      isAsked = true
      await old.opened
    }
    return answer
  })
  await begin()
  await page.clock.runFor(1000)
  await settles(() => isAsked).toBe(true)
  await site.backend.sql('update rn_account_products set par = 77 where account_id = $1', [alder.id])
  const par = () => page.locator('#sheetRows [data-box=par]').first().inputValue()
  await openStore(alder)
  expect(await par()).toBe('77')
  old.open()
  await quiet(page)
  await toList()
  await site.line.cut()
  await openStore(alder)
  expect(await par()).toBe('77')
})

test('what is found out behind the list moves no store under the finger', async () => {
  // Both names are so long that words which come later need another line.
  await site.backend.sql(`update territories set name = 'North Canyons' where id = $1`, [round.territory])
  await site.backend.sql(`update accounts set name = 'Alder Brake & Muffler, Provo' where id = $1`, [alder.id])
  const { id: visit_id, distributor_id } = await aCall(site.backend, alder, { visit_date: '2026-10-12' })
  await aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id, part_no: 'K7-5', counted: 2, ordered: 4 })
  await aDocument(site.backend, alder, { visit_id })
  const late = gate()
  site.line.by(async ({ path }, pass) => {
    if (/rn_visit_lines|rn_invoice_summary/.test(path)) await late.opened
    return pass()
  })
  page = await open('visit.html', { who: round.rep, now: '2026-10-13T10:00', ...tablet })
  await page.locator('#v-pick.on').waitFor()
  const places = () =>
    page.locator('#v-pick .btn').evaluateAll(buttons => buttons.map(button => button.getBoundingClientRect().top))
  const before = await places()
  late.open()
  await settles(() => words('#openList')).toMatch(/4 items to order on 1 line · 1 document not signed yet/)
  await page.locator('#warmMsg').evaluate(line => (line.textContent = '100 of 100 ready for no signal'))
  expect(await places()).toEqual(before)
})

test('further down the list the stores stay where they are as held work leaves the device', async () => {
  for (let i = 0; i < 8; i++) await anotherStore(site.backend, round, `Store ${i}`)
  await aCall(site.backend, birch, { visit_date: '2026-10-12' })
  page = await open('visit.html', {
    who: round.rep,
    now: '2026-10-13T10:00',
    ...tablet,
    viewport: { width: 820, height: 600 },
  })
  await openStore(alder)
  await site.line.cut()
  await hold()
  await toList()
  await page.evaluate(() => scrollTo(0, 400))
  const top = () =>
    page
      .locator('#pickRows tr')
      .last()
      .evaluate(row => Math.round(row.getBoundingClientRect().top))
  const before = await top()
  await site.line.mend()
  await page.locator('#openList li', { hasText: 'Alder' }).waitFor()
  await settles(() => words('#pickMsg')).toMatch(/^Signal is back/)
  await page.locator('#heldCard').waitFor({ state: 'hidden' })
  await settles(top).toBe(before)
})

test('a call that leaves the device while its rep is at the next store stands on the list of every tab', async () => {
  await begin()
  await openStore(birch)
  await toList()
  await openStore(alder)
  await site.line.cut()
  await hold()
  await toList()
  const other = await open('visit.html', page.context())
  await other.locator(rowOf(alder)).getByText('not sent').waitFor()
  await openStore(birch)
  await site.line.mend()
  await settles(() => page.evaluate(() => window.rnOutbox!.count())).toBe(0)
  for (const tab of [page, other]) {
    page = tab
    if (await page.locator('#v-sheet.on').count()) await toList()
    await settles(() => words('#v-pick')).toMatch(
      /In progress Alder · started 10\/13.* Alder 2 lines 10\/13 open Start new/,
    )
  }
})

test('a new store is led to what a visit there wants first', async () => {
  const cedar = await aStore(
    site.backend,
    { id: round.territory, distributor_id: round.distributor },
    { name: 'Cedar' },
  )
  await begin()
  await page.locator(`#pickRows tr[data-account="${cedar.id}"]`).getByText('Add products').click()
  await settles(() => words('#wants')).toBe(
    'It has no prices yet: choose its price list under Account settings. A visit needs products: add them under Products / Pricing.',
  )
  await page.locator('#cardShelf.rnScreen, #cardShelf:not(.shut)').waitFor()
})

test('a machine account from earlier years is not called on', async () => {
  const { id: account_id, distributor_id } = birch
  const flag = `insert into rn_account_settings (account_id, distributor_id, internal_kind) values ($1, $2, 'equipment')
    on conflict (account_id) do update set internal_kind = excluded.internal_kind`
  await site.backend.sql(flag, [account_id, distributor_id])
  await begin()
  expect(await page.locator('#pickRows tr').count()).toBe(1)
})

test('held work is refused nothing while nobody is signed in', async () => {
  await begin()
  await openStore(alder)
  await site.line.cut()
  await hold()
  await toList()
  const headers = { 'content-type': 'application/json', 'access-control-allow-origin': '*' }
  site.line.by(async ({ method, path }, pass) =>
    method === 'POST' && path.startsWith('/rest/')
      ? { status: 401, headers, body: Buffer.from('{"message":"JWT expired","code":"PGRST303"}') }
      : // The login service doesn't answer either, so the page can't tell whether the login is still good.
        path.startsWith('/auth/v1/token')
        ? undefined
        : pass(),
  )
  // Keeps the page from sending the held work by itself as soon as it may.
  await page.evaluate(() => {
    window.rnOutboxSkip = () => true
  })
  await site.line.mend()
  for (let i = 0; i < 3; i++) {
    // Empties the message, so that the next one is the answer to this press.
    await page.locator('#heldMsg').evaluate(line => line.replaceChildren())
    await page.locator('#heldList [data-send]').click()
    await settles(() => words('#heldMsg')).toBe('Refused: JWT expired')
  }
  site.line.by()
  await page.locator('#sendHeld').click()
  await page.locator('#heldCard').waitFor({ state: 'hidden' })
  await settles(() => words(rowOf(alder))).toBe('Alder 2 lines 10/13 open Start new')
  // Each press waits until the login was renewed, which never happens.
}, 180_000)

test('what came of a sending stays said while the list is drawn anew', async () => {
  await begin()
  await openStore(alder)
  await site.line.cut()
  await hold()
  await toList()
  await page.locator('#heldList [data-send]').click()
  const isSafe = () => settles(() => words('#heldMsg')).toBe('Still no signal — it is safe where it is.')
  await isSafe()
  await page.locator('#q').fill('a')
  await settles(() => page.locator('#pickRows tr').count()).toBe(1)
  await isSafe()
})

test('a save that the database had no time for is held, and goes whenever it has', async () => {
  await begin()
  await openStore(alder)
  const headers = { 'content-type': 'application/json', 'access-control-allow-origin': '*' }
  const late = '{"message":"canceling statement due to statement timeout","code":"57014"}'
  let isBusy = true
  site.line.by(async ({ method, path }, pass) =>
    isBusy && method === 'POST' && path.endsWith('/rn_visit_save')
      ? { status: 500, headers, body: Buffer.from(late) }
      : pass(),
  )
  await hold()
  expect(await words('#sheetMsg')).toBe(
    'Saved on this device — not sent yet. The database is busy: it sends by itself in a while.',
  )
  await toList()
  for (let i = 0; i < 4; i++) {
    // Empties the message, so that the next one is the answer to this press.
    await page.locator('#heldMsg').evaluate(line => line.replaceChildren())
    await page.locator('#heldList [data-send]').click()
    await settles(() => words('#heldMsg')).toBe('The database is busy — it is safe where it is.')
  }
  expect(await words('#heldList')).not.toContain('Would not send')
  isBusy = false
  // The page may have sent the call by itself at this very moment, and then there is no button.
  await page.evaluate(() => document.querySelector<HTMLElement>('#heldList [data-send]')?.click())
  await settles(() => words(rowOf(alder))).toMatch(/^Alder 2 lines .* open/)
})

test('why one of several stayed on the device is still said when the others have gone', async () => {
  await begin()
  await isReady(2)
  for (const store of [alder, birch]) {
    await openStore(store)
    await site.line.cut()
    await hold()
    await toList()
  }
  const headers = { 'content-type': 'application/json', 'access-control-allow-origin': '*' }
  site.line.by(async ({ method, path, body }, pass) =>
    method === 'POST' && path.endsWith('/rn_visit_save') && body.includes(alder.id)
      ? { status: 400, headers, body: Buffer.from('{"message":"That week is closed.","code":"P0001"}') }
      : pass(),
  )
  // Keeps the page from sending by itself, because that would redraw the list as well.
  await page.evaluate(() => {
    window.rnOutboxSkip = () => true
  })
  await site.line.mend()
  await page.locator('#sendHeld').click()
  await settles(() => words(rowOf(birch))).toBe('Birch 2 lines 10/13 open Start new')
  expect(await words('#heldMsg')).toBe('Refused: That week is closed.')
  expect(await words('#heldList')).toMatch(/^Alder · .* Would not send: That week is closed\. Discard Send$/)
  // If another login may not send the work, the refusal says nothing about the work itself.
  await page.evaluate(() => localStorage.setItem('rn.lastUid', 'another'))
  await page.locator('#heldList [data-send]').click()
  await settles(() => words('#heldMsg')).toBe('Saved here under another login, and yours may not send it.')
  // Work that was set aside after three refusals still goes when everything is sent.
  await page.evaluate(async () => {
    const [job] = await window.rnOutbox!.all()
    await window.rnOutbox!.update({ ...job!, status: 'failed', attempts: 3 })
  })
  await settles(() => words('#heldSub')).toBe('One visit is on this device only. Press Send all to try again.')
  site.line.by()
  await page.locator('#sendHeld').click()
  await page.locator('#heldCard').waitFor({ state: 'hidden' })
})

test('held work of a store that changed hands names who can send it, and goes once they sign in', async () => {
  const { distributor: distributor_id } = round
  const ann = await site.backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann' })
  await begin()
  await openStore(alder)
  await site.line.cut()
  await hold()
  await toList()
  const { id } = await aTerritory(site.backend, distributor_id, { name: 'Elsewhere' })
  await site.backend.sql('update accounts set territory_id = $1 where id = $2', [id, alder.id])
  await site.line.mend()
  await settles(() => words('#heldList')).toMatch(
    /Would not send: That store isn't one of yours\. Ann can send it, signed in on this device\./,
  )
  await page.evaluate(login => {
    for (const [key, value] of Object.entries(login)) localStorage.setItem(key, value)
  }, loginOf(ann))
  await page.reload()
  await settles(() => page.evaluate(() => window.rnOutbox!.count())).toBe(0)
  await page.getByText('Which territory?').waitFor()
  expect(await site.backend.sql('select visited_by from rn_visits where account_id = $1', [alder.id])).toEqual([
    { visited_by: round.rep.id },
  ])
})

test('held work of a store that was deleted meanwhile says so', async () => {
  await begin()
  await openStore(alder)
  await site.line.cut()
  await hold()
  await toList()
  await site.backend.sql('delete from accounts where id = $1', [alder.id])
  await site.line.mend()
  await settles(() => words('#heldList')).toContain('Would not send: That store has been deleted meanwhile.')
})

test('on a phone a last call in another year leaves the button on the screen', async () => {
  await ended(alder, '2025-12-30')
  page = await open('visit.html', { who: round.rep, now: '2026-01-02T10:00', ...phone })
  await settles(() => words(rowOf(alder))).toContain('12/30/2025')
  expect(await besideScreen(page, '#pickRows button')).toEqual([])
})

test('a call that a clock ahead has dated asks its day once, and its paper and money follow', async () => {
  const today = await wholeDay()
  const tomorrow = rnAddDays(today, 1)
  page = await open('visit.html', { who: round.rep, now: `${tomorrow}T10:00`, isWrong: true })
  // With its first answer, the page learns how wrong its clock is.
  await quiet(page)
  const cedar = await anotherStore(site.backend, round, 'Cedar')
  const held = [alder, birch, cedar].flatMap((store): (Count | HeldPaper)[] => {
    const count = aCount(store, round.rep, tomorrow, [2, 3])
    const paper = somePaper(count, round.rep, [])
    for (const doc of paper.payload.docs) Object.assign(doc, sign(doc, 'Pat'), { submit: submit(doc, round.rep) })
    return [count, paper]
  })
  await page.evaluate(
    async jobs => {
      for (const { label, payload } of JSON.parse(jobs) as Count[])
        await window.rnOutbox!.add('docs' in label ? 'invoice' : 'visit-save', label, payload)
    },
    JSON.stringify(held).replaceAll(/("week_ending":)"[^"]+"/g, `$1"${rnPayWeek(tomorrow)}"`),
  )
  const drain = async () => {
    await page.evaluate(() => dispatchEvent(new Event('online')))
    await page.clock.runFor(3000)
  }
  await drain()
  await settles(() =>
    page.evaluate(async () => (await window.rnOutbox!.all()).filter(job => 'asksSince' in job).length),
  ).toBe(3)

  const said = (day: string) =>
    `${day.slice(5, 7)}/${day.slice(8)}${day.slice(0, 4) === today.slice(0, 4) ? '' : `/${day.slice(0, 4)}`}`
  const [shown, right] = [said(tomorrow), said(today)]
  const send = (store: Store) =>
    page.locator('#heldList li', { hasText: new RegExp(`${store.name}.*document`) }).locator('[data-send]')
  expect(await words('#heldSub')).toMatch(/^3 visits and 3 documents are on this device only\./)
  expect(await words('#heldList')).toContain('That day is still to come. Press Send and say which day it was.')
  await send(alder).click()
  await settles(() => words('#mAsk')).toContain(
    `It is dated ${shown}, and today is ${right}. Its documents, signed ones too,`,
  )
  await page.locator('#mAsk').getByText('Not now').click()
  await send(alder).click()
  await page.locator('#mAsk').getByText(`Today, ${right}`).click()
  await settles(() => page.locator('#heldList li').count()).toBe(4)
  await send(birch).click()
  // The date that the tablet's clock gave the call is still to come, so only today can be chosen.
  await settles(() => page.locator('#askBtns button').allInnerTexts()).toEqual(['Not now', `Today, ${right}`])
  // One more Enter dates nothing anew.
  expect(await page.locator('#askBtns :focus').innerText()).toBe('Not now')
  await page.locator('#mAsk').getByText(`Today, ${right}`).click()
  await settles(() => page.locator('#heldList li').count()).toBe(2)
  // Nobody answers the question about the last call. After three days it goes by itself, with the likeliest date.
  await page.evaluate(async () => {
    const count = (await window.rnOutbox!.all()).find(job => job.kind === 'visit-save')
    await window.rnOutbox!.update({ ...count!, asksSince: Date.now() - 5 * 86_400_000 })
  })
  await drain()
  await page.locator('#heldCard').waitFor({ state: 'hidden' })
  // A payment is never dated later than today.
  const dated = (name: string, day: string) => ({ name, days: [day, day, today], weeks: Array(3).fill(rnPayWeek(day)) })
  expect(
    await site.backend.sql(
      `select a.name, array[v.visit_date, i.doc_date, p.received_on]::text[] as days, array[v.week_ending, i.week_ending, p.week_ending]::text[] as weeks
      from accounts a join rn_visits v on v.account_id = a.id join rn_invoices i on i.visit_id = v.id join rn_payments p on p.invoice_id = i.id
      where a.distributor_id = $1 order by a.name`,
      [round.distributor],
    ),
  ).toEqual([dated('Alder', today), dated('Birch', today), dated('Cedar', today)])
}, 180_000)

test('a device that will not keep its storage says so once, beside the work that it holds', async () => {
  const tablet = await device({ who: round.rep, now: '2026-10-13T10:00' })
  await tablet.addInitScript(() => {
    StorageManager.prototype.persist = async () => false
  })
  page = await open('visit.html', tablet)
  await openStore(alder)
  await site.line.cut()
  await hold()
  await toList()
  await page.locator('#heldUnkept').getByText('Got it').click()
  await page.locator('#heldUnkept').waitFor({ state: 'hidden' })
  await page.reload()
  await page.locator('#heldCard').waitFor()
  expect(await page.locator('#heldUnkept').isVisible()).toBe(false)
})

test('past visits that come late take nobody off a sheet, and a finished call shows nothing of the one before', async () => {
  const { id: older } = await aCall(site.backend, birch, { visit_date: '2026-09-15', status: 'complete' })
  await ended(birch, '2026-09-29')
  await ended(alder, '2026-09-29')
  await aDocument(site.backend, alder, {
    visit_id: (await aCall(site.backend, alder, { visit_date: '2026-10-13' })).id,
  })
  await begin()
  const late = gate()
  site.line.by(async ({ path }, pass) => {
    if (path.includes('select=visit_id%2Cordered&')) await late.opened
    return pass()
  })
  await page.locator(`[data-past="${birch.id}"]`).click()
  await openStore(alder)
  await settles(() => words('#sheetPaper')).toMatch(/already raised on this call/)
  late.open()
  await quiet(page)
  expect(await page.locator('.view.on').getAttribute('id')).toBe('v-sheet')

  await toList()
  await page.locator(`[data-past="${birch.id}"]`).click()
  await page.locator('#histRows tr').first().click()
  await settles(() => words('#sheetSub')).toBe('Visit of 2026-09-29 — complete read only')
  expect(await page.locator('#sheetPaper').isVisible()).toBe(false)
  // Going on to the list while the past visits are still being read doesn't ask about unsaved work.
  const lines = gate()
  site.line.by(async (call, pass) => {
    if (call.path.includes('rn_visit_lines')) await lines.opened
    return pass()
  })
  await page.locator('#crumbSheet .toPast').click()
  await page.locator('#crumbSheet .toPick').click()
  await page.locator('#v-pick.on').waitFor()
  lines.open()

  // What is read for a finished call comes onto no other sheet.
  const past = gate()
  site.line.by(async ({ path }, pass) => {
    if (path.includes(`visit_id=in.%28${older}%29`)) await past.opened
    return pass()
  })
  await page.locator(`[data-past="${birch.id}"]`).click()
  await page.locator('#histRows tr').first().click()
  await toList()
  await openStore(alder)
  past.open()
  await quiet(page)
  await page.locator('[data-box=order]').first().fill('1')
  await page.locator('#toSummary').click()
  await page.locator('#sumBack').click()
  expect(await page.locator('#sheetHead .hist').allInnerTexts()).toEqual(['9/29'])
})

test('a store opens all of its past visits; without signal the latest, and it says so', async () => {
  for (let day = 10; day < 25; day++) await ended(alder, `2026-09-${day}`)
  await begin()
  await copied(page)
  await site.line.cut()
  const past = async () => {
    await page.locator(`[data-past="${alder.id}"]`).click()
    await page.locator('#v-history.on').waitFor()
    const days = await page.locator('#histRows b').allInnerTexts()
    return [days.length, days[0], days.at(-1), await words('#histMsg')]
  }
  expect(await past()).toEqual([12, '2026-09-24', '2026-09-13', 'The earlier calls could not be read.'])
  await toList()
  await site.line.mend()
  await settles(() => page.evaluate(() => window.RN_DATA!.wasOffline)).toBe(false)
  expect(await past()).toEqual([15, '2026-09-24', '2026-09-10', ''])
})

test('a count outlives its store on the list: a retired one is finished, and of a deleted one it says what was typed', async () => {
  const { backend } = site
  const call = await aCall(backend, alder, { visit_date: '2026-10-13' })
  const { id } = await aDocument(backend, alder, { visit_id: call.id })
  await backend.sql('update rn_invoices set signed_on_paper = true, signed_at = now() where id = $1', [id])
  await begin()
  await openStore(birch)
  await page.locator('[data-box=count]').first().fill('3')
  await page.locator('[data-box=count]').first().blur()
  await settles(() => page.evaluate(key => !!localStorage.getItem(key), `rn.draft.${birch.id}`)).toBe(true)
  await backend.sql('update accounts set archived_at = now() where id = $1', [alder.id])
  await backend.sql('delete from accounts where id = $1', [birch.id])
  await page.goto(`visit.html?t=${round.territory}`)
  await settles(() => words('#heldList')).toBe(
    'Birch · 2026-10-13 · typed here and never saved Its store is no longer on file. Show this to the office before you discard it. K7-5: 3 counted, 3 ordered Discard',
  )
  await settles(() => words('#openList')).toMatch(
    /^Alder retired · started 10\/13.* · 1 document signed and not submitted /,
  )
  expect(await words('#pickRows')).toBe('')

  await page.locator('#heldList [data-forget]').click()
  await page.locator('#rnConfYes').click()
  await page.locator('#heldCard').waitFor({ state: 'hidden' })
  await page.locator('#openList [data-open]').click()
  await page.locator('[data-box=count]').first().fill('2')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved \d/)
})

test('at every key in the filter the open calls say what is on them by now, and what can’t be read takes back nothing', async () => {
  const call = await aCall(site.backend, alder, { visit_date: '2026-10-13' })
  await aDocument(site.backend, alder, { visit_id: call.id })
  await begin()
  await settles(() => words('#openList')).toMatch(/nothing counted yet · 1 document not signed yet/)
  await aRow(site.backend, 'rn_visit_lines', {
    distributor_id: round.distributor,
    visit_id: call.id,
    part_no: 'K7-5',
    counted: 2,
    ordered: 4,
  })
  site.line.by(refusing('rn_invoice_summary'))
  await page.locator('#q').fill('b')
  await settles(() => words('#openList')).toMatch(/1 counted, 4 items to order on 1 line · 1 document not signed yet/)
  expect(await words('#pickRows')).toBe('Birch 2 lines never Start a visit')

  site.line.by()
  await site.backend.sql(`update rn_invoices set status = 'void' where visit_id = $1`, [call.id])
  await page.locator('#q').fill('')
  await settles(() => words('#openList')).toMatch(/4 items to order on 1 line · 1 document voided/)

  await site.backend.sql('delete from rn_invoices where visit_id = $1', [call.id])
  await page.locator('#q').fill('b')
  await settles(() => words('#openList')).toMatch(/4 items to order on 1 line · no document yet/)
})

test.each(['PATCH rn_invoices', 'DELETE rn_invoices', 'DELETE rn_visits'])(
  'a call is discarded with its paper whichever answer is lost: %s',
  async lost => {
    const call = await aCall(site.backend, alder, { visit_date: '2026-10-13' })
    await aDocument(site.backend, alder, { visit_id: call.id })
    await aDocument(site.backend, alder, { visit_id: call.id, kind: 'oem', status: 'ordered' })
    const onFile = () =>
      site.backend.sql(
        `select (select count(*)::int from rn_visits where id = $1) as calls,
          (select string_agg(status, ' ') from rn_invoices where account_id = $2) as paper`,
        [call.id, alder.id],
      )
    const press = async (says: string) => {
      await page.locator('#openList [data-cancel]').click()
      await page.locator('#askBtns button', { hasText: 'Discard the visit' }).click()
      await settles(() => words('#pickMsg')).toMatch(says)
    }
    const [method, table] = lost.split(' ')
    await begin()
    site.line.by(losing(table!, method))
    await press('Discarded the visit of 2026-10-13. ')
    expect(await onFile()).toEqual([{ calls: 0, paper: 'void' }])
  },
)

test('a call whose discarding was cut off is discarded by the next press, another day, too', async () => {
  const call = await aCall(site.backend, alder, { visit_date: '2026-10-13' })
  await aDocument(site.backend, alder, { visit_id: call.id })
  await aDocument(site.backend, alder, { visit_id: call.id, kind: 'oem', status: 'ordered' })
  await begin()
  const discard = async () => {
    await page.locator('#openList [data-cancel]').click()
    await page.locator('#askBtns button', { hasText: 'Discard the visit' }).click()
  }
  let isDead = false
  site.line.by(async ({ method }, pass) => {
    if (isDead) return undefined
    const reply = await pass()
    isDead = method === 'PATCH'
    return isDead ? undefined : reply
  })
  await discard()
  await settles(() => words('#pickMsg')).toMatch(
    /^Not discarded — this paper could not be cleared: OEM slip .* Already done: invoice .* deleted\.$/,
  )
  site.line.by()
  await page.reload()
  await discard()
  await settles(() => words('#pickMsg')).toMatch('Discarded the visit of 2026-10-13.')
  expect(await site.backend.sql('select from rn_visits where id = $1', [call.id])).toEqual([])
})

test('before a call is discarded, the question names the money that goes with its paper, and the money that stays', async () => {
  const call = await aCall(site.backend, alder, { visit_date: '2026-10-13' })
  const paper = (values = {}) => aDocument(site.backend, alder, { visit_id: call.id, ...values })
  const [invoice, slip] = [await paper(), await paper({ kind: 'oem', status: 'ordered' })]
  const spoiled = await paper({ status: 'void' })
  const pay = (values: Row) =>
    aRow(site.backend, 'rn_payments', {
      distributor_id: round.distributor,
      account_id: alder.id,
      territory_id: alder.territory_id,
      received_on: '2026-10-13',
      week_ending: '2026-10-16',
      ...values,
    })
  const ask = async () => {
    await page.locator('#openList [data-cancel]').click()
    await page.locator('#mAsk.on').waitFor()
    return words('#askBody')
  }
  const goBack = () => page.locator('#askBtns [data-back]').click()
  const waiting = () =>
    site.backend.sql('select reference from rn_waiting_money where account_id = $1 order by 1', [alder.id])
  await pay({ invoice_id: spoiled.id, method: 'cash', amount: 3, reference: 'D' })
  await begin()
  expect(await ask()).toMatch(
    /The visit and everything counted on it are deleted too\. Changes that the visit saved to the account’s shelf stay: /,
  )
  await goBack()

  await pay({ invoice_id: invoice.id, method: 'check', amount: 50, reference: 'A' })
  await pay({ invoice_id: invoice.id, method: 'cash', amount: 20, reference: 'B', moved_from: spoiled.id })
  // Two payments of one moment would be named in any order.
  const later = new Date(Date.now() + 60_000).toISOString()
  await pay({ invoice_id: slip.id, method: 'card', amount: 5, reference: 'C', created_at: later })
  site.line.by(refusing('rn_payments'))
  await page.locator('#openList [data-cancel]').click()
  await settles(() => words('#pickMsg')).toMatch(/^Could not read the payments of this visit: /)
  expect(await page.locator('#mAsk.on').count()).toBe(0)
  site.line.by()
  expect(await ask()).toMatch(
    /are deleted too\. So is what the store paid at signing: the check for \$50\.00 \(A\)\. It comes off the check-in\. The check-in keeps the cash for \$20\.00 \(B\) and the card for \$5\.00 \(C\), for this store's next invoice\. Changes that the visit saved/,
  )
  await page.locator('#askBtns button', { hasText: 'Discard the visit' }).click()
  await settles(() => words('#pickMsg')).toMatch('Discarded the visit of 2026-10-13.')
  expect([await waiting(), await site.backend.sql(`select from rn_payments where reference = 'A'`)]).toEqual([
    [{ reference: 'B' }, { reference: 'C' }, { reference: 'D' }],
    [],
  ])
})

test('a call stays whose paper has turned-in money, and the rep reads which sheet to reopen', async () => {
  const call = await aCall(site.backend, alder, { visit_date: '2026-10-13' })
  const { id: invoice_id, document_no } = await aDocument(site.backend, alder, { visit_id: call.id })
  // The call stays at first, so the slip has to stay with it.
  await aDocument(site.backend, alder, { visit_id: call.id, kind: 'oem', status: 'ordered' })
  const whose = { distributor_id: round.distributor, territory_id: alder.territory_id }
  await aRow(site.backend, 'rn_payments', {
    ...whose,
    account_id: alder.id,
    invoice_id,
    method: 'check',
    amount: 50,
    received_on: '2026-10-08',
    week_ending: '2026-10-09',
  })
  await aRow(site.backend, 'rn_week_checkins', {
    ...whose,
    week_ending: '2026-10-09',
    submitted_at: '2026-10-10T15:00Z',
  })
  await begin()
  const discard = async () => {
    await page.locator('#openList [data-cancel]').click()
    await page.locator('#askBtns button', { hasText: 'Discard the visit' }).click()
  }
  await discard()
  await settles(() => words('#pickMsg')).toBe(
    `Not discarded — this paper could not be cleared: invoice ${document_no} (draft): ` +
      'Its payment of the week ending 10/09/2026 is turned in. Reopen that week under Check-in first, or have a distributor admin reopen it.',
  )
  const { data } = await round.rep.client.from('rn_week_checkins').select('id, submitted_at').single()
  await round.rep.client.rpc('rn_sheet_reopen', { p_sheet: data!.id, p_seen: data!.submitted_at! })
  await discard()
  await settles(() => words('#pickMsg')).toMatch('Discarded the visit of 2026-10-13.')
})

test('discarding a call deletes only what somebody was asked about', async () => {
  const call = await aCall(site.backend, alder, { visit_date: '2026-10-13', updated_at: '2026-10-13T08:00-06:00' })
  const colleague = (at: string) =>
    site.backend.sql('update rn_visits set updated_at = $2 where id = $1', [call.id, `2026-10-13T${at}-06:00`])
  await begin()
  await colleague('09:00')
  await page.locator('#openList [data-cancel]').click()
  await settles(() => words('#mAsk')).toContain('It was saved again on 10/13, 9:00 AM, after what you see here.')
  await colleague('09:30')
  await page.locator('#askBtns button', { hasText: 'Discard the visit' }).click()
  await settles(() => words('#pickMsg')).toBe('Could not discard the visit: The call has changed since you opened it.')
  expect(await site.backend.sql('select from rn_visits where id = $1', [call.id])).toHaveLength(1)
})

test('without signal a discarded call is not gone on with, and what is counted anew comes back', async () => {
  await begin()
  await openStore(alder)
  const count = page.locator('[data-box=count]').first()
  await count.fill('4')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved \d/)
  await toList()
  await page.locator('#openList [data-cancel]').click()
  await page.locator('#askBtns button', { hasText: 'Discard the visit' }).click()
  await settles(() => words('#pickMsg')).toMatch('Discarded the visit of 2026-10-13.')
  await site.line.cut()
  await openStore(alder)
  expect(await count.inputValue()).toBe('')
  await count.fill('9')
  await page.clock.runFor(1000)
  await site.line.mend()
  await page.reload()
  await settles(() => words('#v-sheet')).toContain('Restored 1 line')
  expect(await count.inputValue()).toBe('9')
})

test('a key that is held down asks about a visit and answers nothing', async () => {
  await aCall(site.backend, alder, { visit_date: '2026-10-13', status: 'open' })
  await begin()
  const cancel = page.locator('#openList [data-cancel]')
  await cancel.focus()
  await page.keyboard.down('Enter')
  await page.locator('#mAsk').waitFor()
  for (let i = 0; i < 5; i++) await page.keyboard.down('Enter')
  expect(await words('#askTitle')).toBe('Discard this visit?')
  await page.keyboard.up('Enter')
  await page.keyboard.press('Enter')
  await page.locator('#mAsk').waitFor({ state: 'hidden' })
  expect(await cancel.evaluate(button => button === document.activeElement)).toBe(true)
  expect(await site.backend.sql('select status from rn_visits where account_id = $1', [alder.id])).toEqual([
    { status: 'open' },
  ])
})

test('what was said of one call as the list opened is gone after the next one', async () => {
  await begin()
  await page.evaluate(() => sessionStorage.setItem('rn.sayOnArrival', 'The visit is complete.'))
  await page.reload()
  await settles(() => words('#v-pick')).toContain('The visit is complete.')
  await openStore(alder)
  await toList()
  expect(await words('#v-pick')).not.toContain('The visit is complete.')
})

test('whoever has been to the list since the first call comes back there from another store’s invoice', async () => {
  const call = await aCall(site.backend, birch, { visit_date: '2026-10-12', status: 'complete' })
  await aDocument(site.backend, birch, { visit_id: call.id, unread_by: round.rep.id })
  const from = encodeURIComponent(`accounts.html?a=${alder.id}`)
  page = await open(`visit.html?a=${alder.id}&from=${from}`, { who: round.rep, now: '2026-10-13T10:00' })
  await page.locator('#v-sheet.on').waitFor()
  await toList()
  await page.getByRole('button', { name: 'Open the invoice' }).click()
  for (const button of ['#backList', '#doneCall']) {
    await page.locator(button).click()
    await page.locator('#v-pick.on').waitFor()
    await page.goBack()
  }
})

test('the next call begins at the top of its shelf', async () => {
  await begin()
  await openStore(alder)
  const box = page.locator('#sheetBox')
  await box.evaluate(part => {
    part.style.height = '80px'
    part.scrollTop = 30
  })
  expect(await box.evaluate(part => part.scrollTop)).toBe(30)
  await toList()
  await openStore(birch)
  expect(await box.evaluate(part => part.scrollTop)).toBe(0)
})

test('a call is not begun on a shelf that nobody could read, and goes on without signal on one that was', async () => {
  const noShelves = refusing('rn_account_products')
  site.line.by(noShelves)
  await begin()
  const press = () =>
    page
      .locator(`${rowOf(alder)} td`)
      .nth(2)
      .click()
  await press()
  await settles(() => words('#pickMsg')).toBe('Could not read the shelf of this store: out of order')
  await quiet(page)
  await site.line.cut()
  await press()
  await settles(() => words('#pickMsg')).toMatch(/^Could not read the shelf of this store: No signal/)
  expect(await page.locator('#v-pick.on').count()).toBe(1)

  // The read of all shelves at once fails, but that of this store's shelf works.
  site.line.by((call, pass) => (call.path.includes('account_id=in') ? noShelves(call, pass) : pass()))
  await site.line.mend()
  await page.reload()
  await openStore(alder)
  await quiet(page)
  await copied(page)
  await site.line.cut()
  await page.reload()
  await page.locator('#v-sheet.on').waitFor()
  expect(await page.locator('[data-box=count]').count()).toBe(2)
})

test('where the signal lasts only until all was sent, the sheets still know what is signed for', async () => {
  const { id: visit_id, distributor_id } = await aCall(site.backend, alder, { visit_date: '2026-10-12' })
  const goods = { distributor_id, part_no: 'K7-5' }
  const line = await aRow(site.backend, 'rn_visit_lines', { ...goods, visit_id, counted: 1, ordered: 5 })
  const { id: invoice_id } = await aDocument(site.backend, alder, { visit_id })
  await aRow(site.backend, 'rn_invoice_lines', { ...goods, invoice_id, visit_line_id: line.id, qty: 5, unit_price: 10 })
  await site.backend.sql('update rn_invoices set signed_on_paper = true, signed_at = now() where id = $1', [invoice_id])
  await begin()
  await goDark()
  await openStore(alder)
  await page.locator('[data-box=count]').nth(1).fill('5')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved on this device/)
  await toList()
  await handOver(birch, 3, false)
  site.line.by(async ({ method, path }, pass) => (method === 'GET' && path.includes('/rest/') ? undefined : pass()))
  await site.line.mend()
  await page.locator('#sendHeld').click()
  await settles(() => page.evaluate(() => window.rnOutbox!.count())).toBe(0)
  await site.line.cut()
  const toRaise = []
  for (const [store, signed] of [
    [alder, 'K7-5 × 5'],
    [birch, 'K7-5 × 3'],
  ] as const) {
    await openStore(store)
    await page.locator('#toSummary').click()
    await settles(() => words('#sumOnPaper')).toContain(signed)
    toRaise.push((await words('#sumRows')).split(' ')[0])
    await page.locator('#sumBack').click()
    await toList()
  }
  expect(toRaise).toEqual(['K9-1', 'Nothing'])
})
