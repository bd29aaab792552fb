import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, translate } from './frame.ts'
import { pressAsInSafari, quiet, settles, tablet } from './kit.ts'
import { gate, late, losing, refusing, writes } from './line.ts'

const { site, open: openPage } = frame()
let territory: Row
let acme: Row
let birch: Row
let admin: Login

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  territory = await aTerritory(site.backend, String(distributor_id), { name: '12' })
  admin = await site.backend.login({ role: 'distributor_admin', distributor_id: String(distributor_id), name: 'Ann' })
  acme = await aStore(site.backend, territory, { name: 'Acme Motors' })
  birch = await aStore(site.backend, territory, { name: 'Birch Auto' })
  await add('rn_account_settings', { terms: 'Net 30', phone: '555 0100', markup: 0.67 })
})

const add = (table: string, values: Row, account = acme) =>
  aRow(site.backend, table, { distributor_id: territory.distributor_id, account_id: account.id, ...values })
const aRep = () =>
  site.backend.login({
    role: 'fieldhand',
    distributor_id: territory.distributor_id,
    territory_id: territory.id,
    name: 'Rae',
  })
const one = (text: string, id: unknown = acme.id) =>
  site.backend.sql(text, [id]).then(([row]) => (row ? Object.values(row) : []))
const settings = (columns: string) => one(`select ${columns} from rn_account_settings where account_id = $1`)
const contacts = () =>
  site.backend
    .sql('select name from rn_account_contacts where account_id = $1 order by sort, name', [acme.id])
    .then(rows => rows.map(({ name }) => name))

async function open(who = admin, address = `a=${acme.id}`, options = {}): Promise<Page> {
  const page = await openPage(`accounts.html?t=${territory.id}&${address}`, {
    who,
    now: '2026-09-25T10:00',
    ...options,
  })
  await page.locator(address ? '#v-detail.on' : '#v-list.on').waitFor()
  return page
}

const text = (page: Page, selector: string) =>
  page
    .locator(selector)
    .first()
    .innerText()
    .then(words => words.replace(/\s+/g, ' ').trim())
const said = (page: Page) => page.locator('#cardSettings .saveMsg').textContent()
const value = (page: Page, id: string) => page.locator(`#${id}`).inputValue()
async function unfold(page: Page, card = 'cardSettings'): Promise<void> {
  if (await page.locator(`#${card}.shut`).count()) await page.locator(`#${card} h2`).click()
}
/** Types into the account's settings. */
async function type(page: Page, values: Record<string, string>): Promise<void> {
  await unfold(page)
  for (const [column, typed] of Object.entries(values)) {
    const box = page.locator(`#f_${column}`)
    if (await box.evaluate(found => found.matches('select'))) await box.selectOption(typed)
    else await box.fill(typed)
  }
}
async function save(page: Page): Promise<string | null> {
  await page.locator('#cardSettings .saveDetail').click()
  await settles(() => said(page)).not.toMatch(/^(Saving…|Unsaved changes)$/)
  return said(page)
}
const question = (page: Page) => page.locator('#mUnsaved.on')
const answer = async (page: Page, button: 'Keep editing' | 'Discard' | 'Save') => {
  await question(page).getByRole('button', { name: button, exact: true }).click()
  await question(page).waitFor({ state: 'hidden' })
}

describe('a save', () => {
  test('writes what was typed here, and leaves what others made of the rest meanwhile', async () => {
    const page = await open()
    await type(page, { markup: '67.5', call_frequency_weeks: '2.5', advisor_count: '5' })
    await site.backend.sql(
      `update rn_account_settings set phone = '555 0199', notes = 'Gate code 7' where account_id = $1`,
      [acme.id],
    )
    await add('rn_account_contacts', { role_label: 'Owner', name: 'Olga', sort: 0 })
    await add('rn_account_employees', { kind: 'advisor', name: 'Edna', sort: 0 })
    await page.locator('#f_people [data-column=name]').first().fill('Dana')
    expect(await save(page)).toBe('Saved.')
    // Nothing was typed into the people card, so it shows the advisor that somebody else has added meanwhile.
    await settles(() => page.locator('#empGroups [data-column=name]').first().inputValue()).toBe('Edna')
    expect(await settings('markup::float, call_frequency_weeks, advisor_count, phone, notes, terms')).toEqual([
      0.675,
      2,
      5,
      '555 0199',
      'Gate code 7',
      'Net 30',
    ])
    expect(await contacts()).toEqual(['Olga', 'Dana'])
    expect([await value(page, 'f_markup'), await value(page, 'f_phone'), await text(page, '#counter a')]).toEqual([
      '67.5',
      '555 0199',
      '555 0199',
    ])
    // Every 0 weeks: the store has no series of calls.
    await type(page, { advisor_count: '', call_frequency_weeks: '0' })
    expect(await save(page)).toBe('Saved.')
    expect(await settings('advisor_count, call_frequency_weeks')).toEqual([null, 0])
  })

  test.each([
    {
      table: 'rn_account_contacts',
      line: { role_label: 'Owner', name: 'Olga', email: 'olga@example.com' },
      box: '#f_people [data-column=role_label]',
      other: '#f_people [data-column=name]',
      add: '#f_people [data-add]',
      why: 'The people failed: Olga needs a title. Type one, or remove the contact.',
    },
    {
      table: 'rn_account_employees',
      line: { kind: 'advisor', name: 'Edna', account_number: '4711' },
      box: '#empGroups [data-column=name]',
      other: '#empGroups [data-column=account_number]',
      add: '#empGroups [data-kind=advisor] [data-act=add]',
      why: 'The people list failed: 4711 needs a name. Type it, or remove the line.',
    },
    {
      table: 'rn_account_products',
      line: { part_no: '115', service_label: 'Flush', source: 'manual' },
      box: '#shelfList [data-k=part_no]',
      other: '#shelfList [data-k=par]',
      add: '#shelfList [data-sadd]',
      why: 'The shelf failed: Flush needs a part number. Type it, or remove the line.',
    },
  ])('takes no line off $table because the box is empty that names it', async ({ table, line, ...at }) => {
    await add(table, { sort: 0, ...line })
    const page = await open()
    for (const card of ['cardSettings', 'cardPeople', 'cardShelf']) await unfold(page, card)
    const [name] = [await page.locator(at.box).first().inputValue()]
    await page.locator(at.box).first().fill('')
    expect(await save(page)).toBe(at.why)
    await page.locator(at.box).first().fill(name)
    await settles(() => said(page)).toBe('')
    // A blank new line is no change. With another box filled, it needs its name or part number before anything is saved.
    await page.locator(at.add).click()
    await settles(() => page.locator('#cardSettings .saveDetail').isVisible()).toBe(false)
    await page.locator(at.other).last().fill('7')
    await settles(() => said(page)).toBe('Unsaved changes')
    expect(await save(page)).toContain(' needs a ')
    const columns = Object.keys(line).join()
    expect(await site.backend.sql(`select ${columns} from ${table} where account_id = $1`, [acme.id])).toEqual([line])
  })

  test('by keys leaves the focus where it was', async () => {
    const page = await open()
    await type(page, { phone: '7' })
    const button = page.locator('#cardSettings .saveDetail')
    await button.waitFor()
    await button.press('Enter')
    await settles(() => said(page)).toBe('Saved.')
    await settles(() => button.evaluate(one => one === document.activeElement && one.checkVisibility())).toBe(true)
  })

  test('takes a name once, and nothing at all with a name that is taken', async () => {
    const page = await open()
    await type(page, { acct_name: 'birch  AUTO', phone: '1' })
    expect(await save(page)).toBe('"Birch Auto" already exists. Rename that one, or pick another name.')
    await type(page, { acct_name: ' ' })
    expect(await save(page)).toBe('An account needs a name.')
    expect(await settings('phone')).toEqual(['555 0100'])
    await type(page, { acct_name: 'ACME motors' })
    expect([
      await save(page),
      await text(page, '#detailName'),
      await one('select name from accounts where id = $1'),
    ]).toEqual(['Saved.', 'ACME motors', ['ACME motors']])
    await add('rn_account_settings', { account_no: '0083800' }, birch)
    await page.reload()
    await page.locator('#v-detail.on').waitFor()
    await type(page, { account_no: '83800' })
    expect(await save(page)).toBe('Saved. Birch Auto has account # 83800, too.')

    // The new name is saved, though the other settings are refused.
    site.line.by(async (call, pass) => {
      if (call.method !== 'POST' || !(call.path + call.body.toString()).includes('rn_account_settings')) return pass()
      return refusing('', 'POST')({ ...call, path: '/rest/v1/' }, pass)
    })
    await type(page, { acct_name: 'Acme Toyota', phone: '2' })
    expect(await save(page)).toMatch(/out of order$/)
    expect(await text(page, '#detailName')).toBe('Acme Toyota')
  })

  test('keeps what is typed while it runs, as unsaved', async () => {
    const page = await open()
    await type(page, { phone: '555 0111' })
    const [sent, passes] = [gate(), gate()]
    site.line.by(async (call, pass) => {
      if (!writes(call, 'rn_account_settings')) return pass()
      sent.open()
      await passes.opened
      return pass()
    })
    await page.locator('#cardSettings .saveDetail').click()
    // Wait for the request: what is typed before it goes out would be saved with it.
    await sent.opened
    expect(await said(page)).toBe('Saving…')
    await page.locator('#f_people [data-column=name]').first().fill('Dana')
    await page.locator('#f_phone').fill('555 0112')
    passes.open()
    await settles(() => said(page)).toBe('Unsaved changes')
    expect(await settings('phone')).toEqual(['555 0111'])
    expect(await page.locator('#f_people [data-column=name]').first().inputValue()).toBe('Dana')
    await save(page)
    expect([await settings('phone'), await contacts()]).toEqual([['555 0112'], ['Dana']])
  })

  test('calls nothing empty that could not be read', async () => {
    for (const [table, count] of Object.entries({
      rn_account_products: 'shelfCount',
      rn_account_employees: 'empCount',
    })) {
      site.line.by(refusing(table))
      const page = await open()
      expect(await page.locator(`#${count}`).textContent()).toBe('not read')
      site.line.by()
      await page.context().close()
    }
  })

  test('does not begin on the strength of something that could not be read', async () => {
    await add('rn_account_contacts', { role_label: 'Owner', name: 'Olga', sort: 0 })
    for (const [table, what] of Object.entries({
      rn_account_contacts: 'contacts',
      rn_account_settings: 'settings',
      rn_products: 'catalogue',
    })) {
      site.line.by(refusing(table))
      const page = await open()
      if (what !== 'catalogue')
        expect(await said(page)).toBe(`This account's ${what} could not be read, so nothing can be saved yet.`)
      await type(page, { phone: what })
      expect(await save(page)).toBe(
        `This account's ${what} could not be read, so nothing was saved. Try again when you are back in signal.`,
      )
      site.line.by()
      if (what === 'settings')
        // The phone box was blank, because the settings could not be read. So this save would replace a number that was never shown.
        expect(await save(page)).toBe(
          'Failed: This has changed since you opened it: Phone is contacts now. Save again to put yours in its place.',
        )
      expect(await save(page)).toBe('Saved.')
      await page.context().close()
    }
    expect([await settings('phone, terms'), await contacts()]).toEqual([['catalogue', 'Net 30'], ['Olga']])
  })

  test('leaves a card that somebody is in, and shows what was read meanwhile once they have left', async () => {
    site.line.by(refusing('rn_account_settings'))
    const page = await open()
    await unfold(page)
    await page.locator('#f_phone').focus()
    site.line.by()
    await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
    await settles(() => said(page)).toBe('')
    await page.locator('#f_notes').focus()
    expect(await value(page, 'f_phone')).toBe('')
    await page.locator('#f_people [data-column=name]').first().focus()
    await settles(() => value(page, 'f_phone')).toBe('555 0100')
  })

  test('draws a card once that was read again several times while somebody was in it', async () => {
    site.line.by(refusing('rn_account_settings'))
    const page = await open()
    await unfold(page)
    const [name, phone] = [page.locator('#f_people [data-column=name]').first(), page.locator('#f_phone')]
    const drawings = await page.evaluateHandle(() => {
      const seen = { n: 0 }
      const observer = new MutationObserver(changes => {
        seen.n += changes.length
      })
      observer.observe(document.querySelector('#f_people')!, { childList: true })
      return seen
    })
    await name.focus()
    site.line.by()
    await page.evaluate(() => {
      for (const _ of [1, 2]) dispatchEvent(new Event('rn-data-again'))
    })
    await settles(() => said(page)).toBe('')
    await quiet(page)
    for (const box of [phone, name, phone]) await box.focus()
    expect(await drawings.evaluate(({ n }) => n)).toBe(1)
  })

  test.each([
    { card: 'cardSettings', list: '#f_people', add: '[data-add]', box: '[data-column=name]' },
    { card: 'cardPeople', list: '#empGroups', add: '[data-kind=technician] [data-act=add]', box: '[data-column=name]' },
    { card: 'cardShelf', list: '#shelfList', add: '[data-sadd]', box: '[data-k=part_no]' },
  ])(
    'keeps a line that is added to $list while what was read waits to be shown',
    async ({ card, list, add: button, box }) => {
      await add('rn_account_employees', { kind: 'advisor', name: 'Edna', sort: 0 })
      await add('rn_account_products', { part_no: '115', sort: 0 })
      for (const [device, isSafari] of [[{}], [tablet], [tablet, true]] as const) {
        site.line.by(refusing('rn_account_settings'))
        const page = await open(admin, undefined, device)
        await unfold(page, card)
        const boxes = page.locator(`${list} ${box}`)
        await boxes.first().click()
        if (isSafari) await pressAsInSafari(page)
        site.line.by()
        await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
        await settles(() => said(page)).toBe('')
        const before = await boxes.count()
        await page.locator(`${list} ${button}`).click()
        await boxes.last().fill('New')
        await settles(() => said(page)).toBe('Unsaved changes')
        await boxes.last().blur()
        expect([await boxes.count(), await boxes.last().inputValue()]).toEqual([before + 1, 'New'])
      }
    },
  )

  test('says that the store was deleted meanwhile, whichever card was changed', async () => {
    await add('rn_account_contacts', { role_label: 'Owner', name: 'Olga', sort: 0 })
    const [one, other] = [await open(), await open()]
    await type(one, { phone: '555 0111' })
    await unfold(other)
    await other.locator('#f_people [data-column=name]').first().fill('Otto')
    await site.backend.sql('delete from accounts where id = $1', [acme.id])
    for (const page of [one, other]) for (const _ of [1, 2]) expect(await save(page)).toBe('Somebody has deleted this.')
  })

  test('goes on where it was broken off, and writes nothing twice', async () => {
    const page = await open()
    for (const what of ['lost', 'refused'] as const) {
      await type(page, { phone: what })
      await page.locator('#f_people [data-add]').click()
      await page.locator('#f_people [data-column=role_label]').last().fill('Owner')
      await page.locator('#f_people [data-column=name]').last().fill(what)
      site.line.by(what === 'lost' ? losing('rn_account_contacts') : refusing('rn_account_contacts', 'POST'))
      expect(await save(page)).toMatch(
        what === 'lost'
          ? /^Settings saved. No answer, so the rest may or may not /
          : /^Settings saved, but the people failed: out of order$/,
      )
      site.line.by()
      expect(await settings('phone')).toEqual([what])
      expect(await save(page)).toBe('Saved.')
    }
    expect(await contacts()).toEqual(['lost', 'refused'])
    // A contact is stored, but the answer is lost. When its line is then removed, the stored contact is deleted, too.
    await page.locator('#f_people [data-add]').click()
    await page.locator('#f_people [data-column=role_label]').last().fill('Owner')
    await page.locator('#f_people [data-column=name]').last().fill('Gone')
    site.line.by(losing('rn_account_contacts'))
    await save(page)
    site.line.by()
    await page.locator('#f_people [data-remove]').last().click()
    await page.locator('#removeOk').click()
    await type(page, { phone: '7' })
    await page.locator('#f_people [data-column=name]').last().fill('Rita')
    await save(page)
    expect(await contacts()).toEqual(['lost', 'Rita'])
  })
})

test('a rep prices a store by the lists that its territory carries', async () => {
  const { distributor_id, id: territory_id } = territory
  for (const name of ['Carried', 'Withheld']) {
    const { id: price_list_id } = await aRow(site.backend, 'rn_price_lists', { distributor_id, name })
    if (name === 'Carried')
      await aRow(site.backend, 'rn_territory_price_lists', { distributor_id, territory_id, price_list_id })
  }
  for (const [who, withheld] of [
    [await aRep(), ['Withheld']],
    [admin, []],
  ] as const) {
    const page = await open(who)
    await unfold(page)
    await settles(() => page.locator('#f_price_list_id option').allTextContents()).toContain('Withheld')
    expect(await page.locator('#f_price_list_id option:disabled').allTextContents()).toEqual(withheld)
  }
})

test('terms that a rep may not change are asked for, corrected, withdrawn and decided', async () => {
  // Terms that a workbook has brought. The page's list of terms doesn't have them.
  await site.backend.sql(`update rn_account_settings set terms = 'CHECK' where account_id = $1`, [acme.id])
  const page = await open(await aRep())
  await page.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
  const requests = () => one(`select string_agg(new_terms, ',') from rn_term_changes where account_id = $1`)
  await translate(page)
  await type(page, { terms: 'COD', phone: '1' })
  site.line.by(losing('rn_term_changes'))
  expect(await save(page)).toBe(
    'Settings saved. No answer, so the rest may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
  )
  site.line.by()
  expect(await save(page)).toBe(
    'Saved. Terms change to COD sent for approval — the account keeps CHECK until it is approved.',
  )
  expect([await settings('terms, phone'), await requests()]).toEqual([['CHECK', '1'], ['COD']])
  await page.reload()
  await page.locator('#v-detail.on').waitFor()
  await settles(() => value(page, 'f_terms')).toBe('COD')
  expect(await page.locator('#f_terms').getAttribute('title')).toBe(
    'Waiting for approval — the account keeps CHECK until it is approved',
  )
  await type(page, { terms: 'Check' })
  await save(page)
  expect(await requests()).toEqual(['Check'])
  // Terms come back as they were chosen when an iPad has dropped the page, whether the request was read by then or not.
  for (const [terms, isLate] of [
    ['COD', false],
    ['CHECK', true],
  ] as const) {
    await type(page, { terms })
    const request = isLate ? late(site.line, 'rn_term_changes') : null
    await page.reload()
    await settles(() => said(page)).toMatch(/^What you typed here before is back/)
    request?.land()
    await quiet(page)
    expect(await value(page, 'f_terms')).toBe(terms)
  }
  await unfold(page)
  expect(await save(page)).toBe('Saved. The terms request was withdrawn (set back to what the account holds).')
  expect(await requests()).toEqual([null])

  await type(page, { terms: 'COD' })
  await save(page)
  await site.backend.sql(`update rn_term_changes set approved_at = now() where account_id = $1`, [acme.id])
  await type(page, { phone: '2' })
  await save(page)
  await settles(() => page.locator('#f_terms').getAttribute('title')).toBe('')
  expect([await value(page, 'f_terms'), await settings('terms, phone')]).toEqual(['COD', ['COD', '2']])
})

describe('a record with unsaved work', () => {
  test('comes back as it was typed when an iPad has dropped the page', async () => {
    const page = await open()
    // An iPad asks nothing before a page goes.
    await page.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
    await page.reload()
    await page.locator('#v-detail.on').waitFor()
    await type(page, { markup: '67.5', phone: '555 0142' })
    await page.locator('#f_people [data-column=name]').first().fill('Dana')
    await site.backend.sql(
      `update rn_account_settings set phone = '555 0199', notes = 'Gate code 7' where account_id = $1`,
      [acme.id],
    )
    await page.reload()
    const back = /^What you typed here before is back\. It isn’t saved yet\.\s+Drop it$/
    await settles(() => said(page)).toMatch(back)
    // Without signal it comes back, too.
    site.line.by(refusing('rn_account_settings'))
    await page.reload()
    await settles(() => said(page)).toMatch(back)
    site.line.by()
    await unfold(page)
    expect([
      await value(page, 'f_markup'),
      await value(page, 'f_phone'),
      await page.locator('#f_people [data-column=name]').first().inputValue(),
      // The usual titles still wait for a name.
      await page.locator('#f_people [data-id]').count(),
    ]).toEqual(['67.5', '555 0142', 'Dana', 3])
    // A press that changes nothing leaves the way to drop it.
    expect(await said(page)).toMatch(back)
    expect(await save(page)).toMatch(/Phone is 555 0199 now\. Save again/)
    expect(await save(page)).toBe('Saved.')
    expect(await settings('markup::float, phone, notes')).toEqual([0.675, '555 0142', 'Gate code 7'])
    expect(await contacts()).toEqual(['Dana'])
    await page.reload()
    await page.locator('#v-detail.on').waitFor()
    expect(await said(page)).toBe('')

    // A figure that can't be read doesn't come back, and leaves the one on file.
    await type(page, { phone: '555 0150' })
    await page.locator('#f_markup').fill('')
    await page.locator('#f_markup').pressSequentially('60+5')
    await page.reload()
    await settles(() => said(page)).toMatch(/^What you typed here before is back, except for Parts markup %\./)
    expect(await value(page, 'f_markup')).toBe('67.5')
  })

  test('is left by Back only after a question, as often as it is pressed', async () => {
    const page = await open(admin, '')
    await page.getByRole('link', { name: 'Acme Motors' }).click()
    await page.locator('#v-detail.on').waitFor()
    await type(page, { phone: '555 0111' })
    for (const way of [
      () => page.goBack(),
      () => page.goBack(),
      () => page.locator('#backBtn').click(),
      () => page.locator('.toList').click(),
    ]) {
      await way()
      await question(page).waitFor()
      expect(await text(page, '#unsavedWhat')).toBe('You have unsaved changes to Acme Motors.')
      await answer(page, 'Keep editing')
      expect([new URL(page.url()).searchParams.get('a'), await value(page, 'f_phone')]).toEqual([acme.id, '555 0111'])
    }
    await page.goBack()
    await answer(page, 'Save')
    await page.locator('#v-list.on').waitFor()
    expect([new URL(page.url()).searchParams.get('a'), await settings('phone')]).toEqual([null, ['555 0111']])
    // Leaving by Back was a real step back: the browser's Forward leads to the record again.
    await page.goForward()
    await page.locator('#v-detail.on').waitFor()
    expect(await value(page, 'f_phone')).toBe('555 0111')
  })

  test('is asked about by Back on a tablet, which closes one thing at a time', async () => {
    const page = await open(admin, '', tablet)
    await page.getByRole('link', { name: 'Acme Motors' }).click()
    await page.locator('#v-detail.on').waitFor()
    await type(page, { phone: '555 0111' })
    const back = () => page.evaluate(() => history.back())
    for (let presses = 0; presses < 2; presses++) {
      await back()
      await answer(page, 'Keep editing')
      await page.waitForFunction(() => history.state?.rnScreen === 'cardSettings' && !history.state.rnLayer)
    }
    expect(await save(page)).toBe('Saved.')
    // A reload closes the card and takes its step out of the browser's history, so no press of Back is wasted on it.
    await page.reload()
    await page.locator('#v-detail.on').waitFor()
    await page.waitForFunction(() => !history.state?.rnScreen)
    await unfold(page)
    await page.locator('#cardSettings.rnScreen').waitFor()
    await back()
    await page.locator('#cardSettings.shut').waitFor()
    await back()
    await page.locator('#v-list.on').waitFor()
  })

  test('leaves its own tab lit where somebody stays', async () => {
    const page = await open(admin, undefined, { moves: true })
    const lit = () => page.locator('nav a.on').innerText()
    const own = await lit()
    await type(page, { phone: '7' })
    await page.locator('nav a:not(.on)').last().click()
    await answer(page, 'Keep editing')
    expect(await lit()).toBe(own)
  })

  test('stays through a jump to another store, until it is thrown away', async () => {
    const page = await open()
    await page.locator('.toList').click()
    await page.getByRole('link', { name: 'Birch Auto' }).click()
    await settles(() => text(page, '#detailName')).toBe('Birch Auto')
    await type(page, { phone: '7' })
    await page.evaluate(() => history.go(-2))
    await question(page).waitFor()
    await answer(page, 'Keep editing')
    expect([
      await text(page, '#detailName'),
      await value(page, 'f_phone'),
      new URL(page.url()).searchParams.get('a'),
    ]).toEqual(['Birch Auto', '7', birch.id])
    await page.evaluate(() => history.go(-2))
    await answer(page, 'Discard')
    await settles(() => text(page, '#detailName')).toBe('Acme Motors')
    expect([
      await value(page, 'f_phone'),
      await one('select 1 from rn_account_settings where account_id = $1', birch.id),
    ]).toEqual(['555 0100', []])
  })

  test('is asked about by the links that lead away, and by a card that fills the tablet', async () => {
    await add('rn_account_products', { part_no: 'K7-5' })
    const page = await open(admin, undefined, tablet)
    await type(page, { phone: '7' })
    await page.getByRole('button', { name: '‹ Done' }).click()
    await answer(page, 'Keep editing')
    expect(await page.locator('#cardSettings.rnScreen').count()).toBe(1)
    await page.getByRole('button', { name: '‹ Done' }).click()
    await answer(page, 'Discard')
    await page.locator('#cardSettings.shut').waitFor()
    expect([await value(page, 'f_phone'), await page.locator('#cardSettings .saveDetail').isVisible()]).toEqual([
      '555 0100',
      false,
    ])
    await type(page, { phone: '8' })
    await page.getByRole('button', { name: '‹ Done' }).click()
    await answer(page, 'Save')
    await page.locator('#cardSettings.shut').waitFor()
    expect(await settings('phone')).toEqual(['8'])
    expect(await page.locator('#start').getAttribute('href')).toMatch(
      `visit.html?a=${acme.id}&t=${territory.id}&from=accounts.html`,
    )
    await page.locator('#start').click()
    await page.waitForURL(/visit\.html/)
  })
})

test('a link to one of its cards opens that card and shows it from its top', async () => {
  const page = await open()
  // Stands in for the script that fills the card with the machines.
  await page.addInitScript(() =>
    addEventListener('DOMContentLoaded', () => {
      const card = document.getElementById('cardEquip')!
      card.hidden = false
      card.innerHTML =
        '<div class="head"><h2>Equipment</h2></div><div id="eqList" style="height: 2000px">Machines</div>'
    }),
  )
  await page.goto(`accounts.html?a=${acme.id}#equipment`)
  await page.reload()
  await page.getByText('Machines').waitFor()
  await settles(() =>
    page
      .locator('#cardEquip')
      .evaluate(card =>
        Math.round(card.getBoundingClientRect().top - document.querySelector('header')!.getBoundingClientRect().bottom),
      ),
  ).toBeLessThan(20)
})

test('an independent shop can pay on account', async () => {
  const { id } = await aRow(site.backend, 'rn_account_types', {
    distributor_id: territory.distributor_id,
    name: 'Independent shop',
  })
  // Whoever has no name, like the first administrator, goes by the first part of the e-mail address.
  const first = { role: 'distributor_admin', distributor_id: territory.distributor_id, email: 'eva@north.example' }
  const page = await open(await site.backend.login(first))
  expect(await page.locator('#roa').isVisible()).toBe(false)
  await unfold(page)
  await type(page, { account_type_id: String(id) })
  await save(page)
  await page.locator('#roa').click()
  await page.locator('#rnRoa [name=amount]').fill('25')
  await page.locator('#rnRoa [name=method]').selectOption('card')
  await page.locator('#rnRoa [name=reference]').fill('4242')
  await page.locator('#rnRoa [name=record]').click()
  await settles(() => text(page, '#rnRoa .sheet')).toMatch(
    /Received by: eva Received from: Acme .* Amount received: \$25\.00/,
  )
  const [house] = await site.backend.sql('select name from distributors where id = $1', [territory.distributor_id])
  expect(await text(page, '#rnRoa .from b')).toBe(house!.name)
  await page.locator('#rnRoa [name=done]').click()
  await settles(() => said(page)).toBe('ROA $25.00 recorded')
  expect(await page.locator('#cardSettings .saveMsg').getAttribute('title')).toBe(
    'Credit Card 4242 — on the check-in sheet for the week ending 2026-09-25',
  )

  // The check-in sheet of that week is turned in, so the next payment goes onto the following one.
  const closed = { week_ending: '2026-09-25', submitted_at: '2026-09-25T20:00:00Z' }
  await aRow(site.backend, 'rn_week_checkins', {
    distributor_id: territory.distributor_id,
    territory_id: territory.id,
    ...closed,
  })
  await page.locator('#roa').click()
  await page.locator('#rnRoa [name=amount]').fill('30')
  await page.locator('#rnRoa [name=record]').click()
  await settles(() => text(page, '#rnRoa .acts')).toMatch('on the check-in sheet for the week ending 10/2/2026.')
})

describe('retiring', () => {
  const archived = () =>
    one(
      `select archived_at is not null, (select string_agg(status, ', ') from rn_planned_calls where account_id = a.id) from accounts a where id = $1`,
    )

  test('takes the planned calls along and ends visits, and restoring asks nothing', async () => {
    for (const call of [{ planned_on: '2026-10-01' }, { planned_on: '2026-09-01', status: 'done' }])
      await add('rn_planned_calls', { territory_id: territory.id, ...call })
    await add('rn_account_products', { part_no: 'P' })
    await aCall(site.backend, acme)
    const page = await open()
    await page.locator('#start').waitFor()
    await unfold(page)
    // If the planned calls can't be counted, the question doesn't mention them, but they are still deleted.
    for (const counts of [true, false]) {
      if (!counts) site.line.by(refusing('rn_planned_calls', 'HEAD'))
      await page.locator('#retire').click()
      await page.locator('#mRemove.on').waitFor()
      expect((await text(page, '#removeBody')).includes('1 planned call will be deleted')).toBe(counts)
      if (counts) await page.locator('#removeCancel').click()
    }
    await page.locator('#removeWord').fill('RETIRED')
    expect(await page.locator('#removeOk').isDisabled()).toBe(true)
    const confirm = async () => {
      await page.locator('#removeWord').fill(' retire ')
      await page.getByRole('button', { name: 'Retire', exact: true }).click()
    }
    site.line.by(refusing('rn_planned_calls', 'DELETE'))
    await confirm()
    await settles(() => text(page, '#endMsg')).toBe(
      'Retired, but its planned calls could not be deleted (out of order). To try again, restore the account and retire it once more.',
    )
    expect([await text(page, '#detailState'), await page.locator('#start').isVisible()]).toEqual([
      'configured retired',
      false,
    ])
    site.line.by()
    await page.getByRole('button', { name: 'Restore account' }).click()
    await settles(() => text(page, 'main')).toContain('Restored Acme Motors.')
    await page.goto(`accounts.html?a=${acme.id}`)
    await page.locator('#v-detail.on').waitFor()
    await unfold(page)
    await page.locator('#retire').click()
    await confirm()
    await settles(() => text(page, 'main')).toContain(
      'Retired Acme Motors — it is out of the pool and off the calendar. Its history is untouched.',
    )
    expect([await archived(), await one('select count(*)::int from rn_visits where account_id = $1')]).toEqual([
      [true, 'done'],
      [1],
    ])

    await page.goto(`accounts.html?a=${acme.id}`)
    await page.locator('#v-detail.on').waitFor()
    await unfold(page)
    expect(await page.locator('#start').isVisible()).toBe(false)
    await page.getByRole('button', { name: 'Restore account' }).click()
    await settles(() => text(page, 'main')).toContain('Restored Acme Motors.')
    expect(await archived()).toEqual([false, 'done'])
  })

  test('asks about unsaved work first, and says when it was refused', async () => {
    await add('rn_planned_calls', { territory_id: territory.id, planned_on: '2026-10-01' })
    const page = await open()
    await type(page, { phone: '7' })
    await page.locator('#retire').click()
    await answer(page, 'Save')
    await page.locator('#removeWord').fill('RETIRE')
    await site.backend.sql(`update profiles set role = 'fieldhand', territory_id = $2 where id = $1`, [
      admin.id,
      territory.id,
    ])
    await page.locator('#removeOk').click()
    await settles(() => text(page, '#endMsg')).toBe('Only a distributor admin can retire or restore an account.')
    expect([await text(page, '#retire'), await settings('phone')]).toEqual(['Retire account', ['7']])
    expect(await archived()).toEqual([false, 'planned'])
  })
})

describe('deleting', () => {
  const ended = (page: Page) => text(page, '#endMsg')
  const press = async (page: Page) => {
    await unfold(page)
    await page.locator('#delete').click()
    await settles(async () => (await page.locator('#mRemove.on').count()) || (await ended(page))).toBeTruthy()
  }
  const isGone = async () => !(await one('select 1 from accounts where id = $1')).length

  test('is refused for paper and logins, and stops when it cannot tell', async () => {
    const paper = await aDocument(site.backend, acme, { status: 'signed' })
    await site.backend.login({ role: 'parts', distributor_id: territory.distributor_id, dealer_id: acme.id })
    const page = await open()
    await press(page)
    expect([await text(page, '#removeBody'), await page.locator('#removeOk').isVisible()]).toEqual([
      expect.stringMatching(
        `^Acme Motors cannot be deleted while it has 1 committed document \\(${paper.document_no ?? 'no number'}\\)\\. ` +
          'Has the store closed\\? Retire the account instead\\. Otherwise void the document first',
      ),
      false,
    ])
    await page.locator('#removeCancel').click()
    await site.backend.sql('update accounts set archived_at = now() where id = $1', [acme.id])
    const retired = await open()
    await press(retired)
    expect(await text(retired, '#removeBody')).toContain('Has the store closed? Leave the account retired. Otherwise')
    await site.backend.sql('update accounts set archived_at = null where id = $1', [acme.id])
    await site.backend.sql(`update rn_invoices set status = 'void' where id = $1`, [paper.id])
    await press(page)
    expect(await text(page, '#removeBody')).toMatch(/^Acme Motors has 1 shop-side login attached\. Those logins point/)
    await page.locator('#removeCancel').click()
    await page.locator('#retire').click()
    await settles(() => text(page, '#removeBody')).toContain('1 login of this store can still see its costs.')
    await page.locator('#removeCancel').click()
    site.line.by(refusing('rpc/rn_account_attached'))
    await press(page)
    expect([await ended(page), await page.locator('#mRemove.on').count()]).toEqual([
      expect.stringMatching(/^Stopped: /),
      0,
    ])
  })

  test('is refused for what exists only there; retiring names what is open', async () => {
    await add('rn_account_equipment', { part_no: '937' })
    await add('rn_payments', { method: 'check', amount: 5, received_on: '2026-10-14' })
    await add('rn_special_orders', { part_no: 'SO-1', qty: 4, requested_by: admin.id, approved_at: '2026-10-14' })
    await aCall(site.backend, acme, { status: 'open' })
    await add('rn_invoices', { kind: 'product', doc_date: '2026-10-14', signed_on_paper: true })
    const page = await open()
    await press(page)
    expect([await text(page, '#removeBody'), await page.locator('#removeOk').isVisible()]).toEqual([
      expect.stringMatching(
        /^Acme Motors has 1 machine, 1 payment, 1 special order, 1 signed draft\. That would be lost with the account\. .* and on the Invoices page, or/,
      ),
      false,
    ])
    // The question offers no link for clearing test data, because that would leave the machine and the special order.
    expect(await page.locator('#removeBody a').count()).toBe(0)
    await page.locator('#removeCancel').click()
    await page.locator('#retire').click()
    await settles(() => text(page, '#removeBody')).toContain(
      'Still open there, and left open: 1 call, 1 unsigned document, 1 machine, 1 special order.',
    )
    await page.locator('#removeCancel').click()
    for (const table of ['rn_account_equipment', 'rn_special_orders']) await site.backend.sql(`delete from ${table}`)
    await press(page)
    expect(await page.locator('#removeBody a').getAttribute('href')).toContain(`&a=${acme.id}`)
  })

  test('removes an account without a history, whole or not at all', async () => {
    await add('rn_account_contacts', { role_label: 'Owner', name: 'Olga', sort: 0 })
    await add('rn_account_employees', { name: 'Lyle', kind: 'advisor' })
    const page = await open()
    await press(page)
    expect(await text(page, '#removeBody')).toContain(
      'This removes 1 × account contacts, 1 × account employees, 1 × account settings, and then the account itself.',
    )
    const clerk = await site.backend.login({
      role: 'parts',
      distributor_id: territory.distributor_id,
      dealer_id: acme.id,
    })
    await page.locator('#removeWord').fill('delete')
    await page.locator('#removeOk').click()
    await settles(() => ended(page)).toBe(
      'Stopped: The account row: This account still has store logins. Move or remove them first.',
    )
    expect([await isGone(), (await contacts()).length]).toEqual([false, 1])
    await site.backend.sql('delete from profiles where id = $1', [clerk.id])
    // This time the account is deleted, and only the answer is lost.
    site.line.by(losing('rpc/rn_account_delete'))
    await press(page)
    await page.locator('#duplicateOf').selectOption(String(birch.id))
    await page.locator('#removeWord').fill('delete')
    await page.locator('#removeOk').click()
    await settles(() => text(page, 'main')).toContain('Deleted Acme Motors')
    expect(await isGone()).toBe(true)
    expect(await one('select kept from private.copies where id = $1')).toEqual([birch.id])
  })

  test('takes an account with calls only as the proven copy of another', async () => {
    const cedar = await aStore(site.backend, territory, { name: 'Cedar Ford' })
    const { distributor_id } = territory
    // Each store has a call on the same day. That of Cedar has another count, so Acme is no copy of Cedar.
    for (const [at, counted] of [
      [acme, 4],
      [birch, 4],
      [cedar, 5],
    ] as const) {
      const { id: visit_id } = await aCall(site.backend, at)
      await aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id, part_no: 'A-1', counted })
    }
    const people = { distributor_id, account_id: acme.id, name: 'Pat', kind: 'advisor' }
    await aRow(site.backend, 'rn_account_employees', people)
    const page = await open()
    await press(page)
    expect(await text(page, '#mRemove')).toContain(
      'Deleted along with them, prices and payout accounts included: 1 employee.',
    )
    const choose = (account: Row) => page.locator('#duplicateOf').selectOption(String(account.id))
    await choose(cedar)
    await settles(() => text(page, '#proof')).toMatch(
      /^Not a duplicate\. 1 call exists here and not on Cedar Ford: 2026-03-02\./,
    )
    expect(await page.locator('#removeOk').isDisabled()).toBe(true)

    // The answer about Birch comes when Cedar is chosen already: it must not count.
    const late = gate()
    site.line.by(async ({ path }, pass) => {
      if (path.includes(String(birch.id))) await late.opened
      return pass()
    })
    await choose(birch)
    await choose(cedar)
    await settles(() => text(page, '#proof')).toMatch(/^Not a duplicate/)
    late.open()
    await quiet(page)
    expect(await page.locator('#removeOk').isDisabled()).toBe(true)

    await choose(birch)
    await settles(() => page.locator('#removeOk').isEnabled()).toBe(true)
    // Somebody calls at Acme after Birch was shown to have all of its calls.
    const later = await aCall(site.backend, acme, { visit_date: '2026-03-04' })
    await page.locator('#removeOk').click()
    await settles(() => ended(page)).toMatch(
      /^Stopped: Not a duplicate\. 1 call exists here and not on Birch.*: 2026-03-04\. Move them across first/,
    )
    expect(await one('select count(*)::int from rn_visits where account_id = $1')).toEqual([2])
    await site.backend.sql('delete from rn_visits where id = $1', [later.id])

    await press(page)
    await choose(birch)
    await settles(() => page.locator('#removeOk').isEnabled()).toBe(true)
    await page.locator('#removeOk').click()
    await settles(() => text(page, 'main')).toContain('Deleted Acme Motors')
    expect(await isGone()).toBe(true)
  })
})
