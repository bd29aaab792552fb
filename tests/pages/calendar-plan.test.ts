// A week arranged by hand, by mouse and by finger.
import type { Locator, Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { aCall, aStore, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { copied, quiet, settles, tablet } from './kit.ts'
import { late, losing, refusing } from './line.ts'
import { onDay, onTerritory } from './territory.ts'

const trial = frame()
const { site } = trial
const here = onTerritory(trial)
const { calendar, plan, planned, repeating, writes } = here

const day = (page: Page, date: string) => page.locator(`[data-day="2026-${date}"]`)
const callOn = (page: Page, date: string, name = '') => day(page, date).locator('.call', { hasText: name })
const inPool = (page: Page, name: string) => page.locator('.acct', { hasText: name })
const message = (page: Page) => words(page, '#msg')
const asked = (page: Page) => words(page, '#mAsk.on #askBody')
const answer = (page: Page, name: string) => page.locator('#mAsk').getByRole('button', { name }).click()

/** A point in a box: its middle, or at another height. The page may just be drawing it anew. */
async function pointIn(box: Locator, height = 0.5): Promise<[number, number]> {
  const {
    x,
    y,
    width,
    height: whole,
  } = await box.evaluate(element => {
    const { top, bottom } = element.getBoundingClientRect()
    if (top < 120 || bottom > innerHeight - 20) element.scrollIntoView({ block: 'center' })
    return element.getBoundingClientRect()
  })
  return width ? [x + width / 2, y + whole * height] : pointIn(box, height)
}

/** Presses the mouse on `from`. If the page has just redrawn it elsewhere, the press misses and is repeated. */
async function take(page: Page, from: Locator): Promise<void> {
  await page.mouse.move(...(await pointIn(from, 0.2)))
  await page.mouse.down()
  if (await from.evaluate(element => element.matches(':active'))) return
  await page.mouse.up()
  await take(page, from)
}
async function drag(page: Page, from: Locator, to: Locator, height?: number): Promise<void> {
  await take(page, from)
  await page.mouse.move(...(await pointIn(to, height)), { steps: 4 })
  await page.mouse.up()
}

const rows = (store: Row) =>
  site.backend.sql(
    `select to_char(planned_on, 'MM-DD') as day, to_char(rule_date, 'MM-DD') as rule, pinned, status from rn_planned_calls where account_id = $1
   order by planned_on`,
    [store.id],
  )
const route = async (date: string) =>
  (
    await site.backend.sql(
      'select name, sort from rn_planned_calls c join accounts a on a.id = account_id where planned_on = $1 and c.territory_id = $2 order by sort, name',
      [`2026-${date}`, here.territory.id],
    )
  ).map(({ name, sort }) => `${sort} ${name}`)

const everyOther = ['09-28', '10-12', '10-26', '11-09', '11-23', '12-07', '12-21']

test('a double press on Hide takes one store out of the pool, not the next one, too', async () => {
  for (const name of ['Alpha', 'Beta', 'Gamma']) await repeating(name, 2)
  const page = await calendar()
  await page.mouse.move(...(await pointIn(inPool(page, 'Alpha').locator('.hider'))))
  await page.mouse.down()
  await page.mouse.up()
  await settles(() => inPool(page, 'Alpha').count()).toBe(0)
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await quiet(page)
  expect(await page.locator('.acct').count()).toBe(2)
})

test('the card of a planned store hides what lies under it while it is carried', async () => {
  await planned(await aStore(site.backend, here.territory, { name: 'Alpha' }), '2026-09-30')
  const page = await calendar()
  await take(page, inPool(page, 'Alpha'))
  await page.mouse.move(...(await pointIn(callOn(page, '09-30'))), { steps: 4 })
  const back = await page.locator('.afloat').evaluate(card => getComputedStyle(card).backgroundColor)
  expect(back).toMatch(/^rgb\(/)
})

test('who hides a store by key goes on at the next one that the filter shows', async () => {
  for (const name of ['Alpha', 'Beta', 'Alpine', 'Altona']) await aStore(site.backend, here.territory, { name })
  const page = await calendar()
  await page.locator('#pq').fill('al')
  for (const [hidden, next] of [
    ['Alpha', 'Alpine'],
    ['Altona', 'Alpine'],
  ] as const) {
    await inPool(page, hidden).locator('.hider').press('Enter')
    await settles(() => page.evaluate(() => document.activeElement!.matches('.acct:focus-visible'))).toBe(true)
    expect(await words(page, ':focus .name')).toBe(next)
  }
})

test('on a tablet, a refusal is seen from far down in the pool, too', async () => {
  for (let i = 10; i < 60; i++) await aStore(site.backend, here.territory, { name: `Store ${i}` })
  const page = await calendar('', tablet)
  site.line.by(refusing('rn_account_settings', 'POST'))
  await inPool(page, 'Store 59').locator('.hider').tap()
  await settles(() => message(page)).toBe('Failed: out of order')
  const isSeen = () =>
    page.locator('#msg').evaluate(line => {
      const { left, top, height } = line.getBoundingClientRect()
      return document.elementFromPoint(left + 20, top + height / 2) === line
    })
  await settles(isSeen).toBe(true)
  await page.evaluate(() => scrollTo(0, 0))
  await settles(() => page.locator('#days.passed').count()).toBe(0)
  expect(await isSeen()).toBe(true)
  // What could not be read stands there until it is read, and would cover the pool all that time.
  site.line.by(refusing('rn_last_visit'))
  await page.reload()
  await settles(() => message(page)).toMatch(/^Could not read visit history/)
  await inPool(page, 'Store 59').scrollIntoViewIfNeeded()
  await settles(() => page.locator('#days.passed').count()).toBe(1)
  expect(await isSeen()).toBe(false)
})

test('a series is born on a day, and one of its occurrences goes its own way', async () => {
  const alpha = await repeating('Alpha', 2)
  const page = await calendar()
  await settles(() => words(page, '.acct')).toBe('Alpha never called · every 2 wk Hide')
  await drag(page, inPool(page, 'Alpha'), day(page, '09-28'))
  expect(await words(page, '#askTitle')).toBe('Put this call on the calendar')
  expect(await asked(page)).toBe(
    'Alpha calls every 2 weeks and is not on the calendar yet. Dropping it on Monday 9/28.',
  )
  await answer(page, 'Every 2 weeks from Monday 9/28')
  await settles(() => message(page)).toBe('Alpha now calls every 2 weeks from Monday 9/28.')
  expect(await plan()).toEqual(everyOther)
  expect(await words(page, '.acct.planned')).toBe('Alpha never called · every 2 wk on the calendar · Mon 9/28 Hide')
  const seen = writes()
  await page.reload()
  await settles(() => onDay(page, '09-28')).toBe('Alpha every 2 wk')
  expect(seen).toEqual([])
  site.line.by()

  const shown = async (date: string) => {
    await page.reload()
    await page.locator('#nextWk').click({ clickCount: 2 })
    await settles(() => page.locator('.call').count()).toBe(1)
    return [await callOn(page, date).getAttribute('class'), await onDay(page, date)]
  }
  const move = async (from: string, to: string) => {
    await drag(page, callOn(page, from), day(page, to), 0.9)
    await settles(() => words(page, '#mAsk.on #askTitle')).toBe('Move this call')
  }
  expect(await shown('10-12')).toEqual(['call repeats', 'Alpha every 2 wk'])
  await move('10-12', '10-13')
  expect(await asked(page)).toBe('Alpha repeats every 2 weeks. Moving it to Tuesday 10/13.')
  await answer(page, 'This visit only')
  await settles(() => callOn(page, '10-13').count()).toBe(1)
  expect(await shown('10-13')).toEqual(['call placed', 'Alpha every 2 wk'])
  expect(await plan()).toEqual(everyOther.with(1, '10-13'))

  await move('10-13', '10-12')
  await answer(page, 'This visit only')
  await settles(() => callOn(page, '10-12').count()).toBe(1)
  expect(await shown('10-12')).toEqual(['call repeats', 'Alpha every 2 wk'])

  await drag(page, callOn(page, '10-12'), page.locator('#poolHead'))
  await settles(() => message(page)).toBe('Alpha taken off 10/12 — the rest of its schedule is unchanged.')
  await page.reload()
  await page.locator('#nextWk').click({ clickCount: 2 })
  await settles(() => words(page, '#sub')).toMatch(/10\/11/)
  expect([await page.locator('.call').count(), await plan()]).toEqual([0, everyOther.with(1, '10-12 skipped')])

  await drag(page, inPool(page, 'Alpha'), day(page, '10-12'))
  expect(await asked(page)).toBe(
    'Alpha calls every 2 weeks, and its series runs from 9/28. Dropping it on Monday 10/12.',
  )
  await answer(page, 'Just this day')
  await settles(() => message(page)).toBe('Alpha is back on Monday 10/12.')
  await move('10-12', '10-14')
  await answer(page, 'This visit only')
  await settles(() => callOn(page, '10-14').count()).toBe(1)
  expect((await rows(alpha))[1]).toEqual({ day: '10-14', rule: '10-12', pinned: true, status: 'planned' })
  expect(await plan()).toEqual(everyOther.with(1, '10-14'))

  await drag(page, inPool(page, 'Alpha'), day(page, '10-16'))
  await answer(page, 'Just this day')
  await settles(() => message(page)).toBe(
    'Alpha added on Friday 10/16 as a one-off; its every-2-week series still runs from 9/28.',
  )
})

test('a series that is put on a day gone by runs on that day of the week', async () => {
  await repeating('Alpha', 2)
  const page = await calendar('', { now: '2026-09-30T09:00' })
  await drag(page, inPool(page, 'Alpha'), day(page, '09-28'))
  await answer(page, 'Every 2 weeks from Monday 10/5')
  await settles(() => message(page)).toBe('Alpha now calls every 2 weeks from Monday 10/5.')
  await page.locator('#span').selectOption('2')
  await drag(page, callOn(page, '10-05'), day(page, '09-29'), 0.9)
  await answer(page, 'This and following visits, from Tuesday 10/6')
  await settles(() => callOn(page, '10-06').count()).toBe(1)
  expect((await plan()).slice(0, 3)).toEqual(['10-06', '10-20', '11-03'])
})

test('this and the following visits go to another day: the visits before it stay, and none stands twice', async () => {
  await repeating('Alpha', 1, '2026-09-29')
  const page = await calendar()
  await page.locator('#span').selectOption('2')
  const follow = async (from: string, to: string) => {
    await drag(page, callOn(page, from), day(page, to), 0.9)
    await answer(page, 'This and following visits')
    await settles(() => callOn(page, to).count()).toBe(1)
    await quiet(page)
    return (await plan()).slice(0, 4)
  }
  expect(await follow('10-06', '10-07')).toEqual(['09-29', '10-07', '10-14', '10-21'])

  await drag(page, callOn(page, '10-07'), day(page, '10-08'), 0.9)
  await answer(page, 'This visit only')
  await settles(() => callOn(page, '10-08').count()).toBe(1)
  expect(await follow('10-08', '10-09')).toEqual(['09-29', '10-09', '10-16', '10-23'])
})

describe('a card that is dropped', () => {
  test('stands in the day where it was let go, and keeps its place', async () => {
    for (const [i, name] of ['Birch', 'Cedar', 'Dogwood'].entries()) {
      await planned(await aStore(site.backend, here.territory, { name }), '2026-09-29', { pinned: true, sort: i })
    }
    await aStore(site.backend, here.territory, { name: 'Alpha' })
    const page = await calendar()
    await drag(page, inPool(page, 'Alpha'), callOn(page, '09-29', 'Dogwood'), 0.3)
    await settles(() => route('09-29')).toEqual(['0 Birch', '1 Cedar', '2 Alpha', '3 Dogwood'])
    expect(await message(page)).toBe('')

    await drag(page, callOn(page, '09-29', 'Birch'), callOn(page, '09-29', 'Dogwood'), 0.9)
    await settles(() => route('09-29')).toEqual(['0 Cedar', '1 Alpha', '2 Dogwood', '3 Birch'])
    const seen = writes()
    await drag(page, callOn(page, '09-29', 'Alpha'), callOn(page, '09-29', 'Alpha'), 0.9)
    await page.reload()
    await settles(() => onDay(page, '09-29')).toBe('Cedar one-off Alpha one-off Dogwood one-off Birch one-off')
    expect(seen).toEqual([])
  })

  test('is saved in its new place also after an earlier save that broke off', async () => {
    for (const [i, name] of ['Birch', 'Cedar', 'Dogwood'].entries()) {
      await planned(await aStore(site.backend, here.territory, { name }), '2026-09-29', { pinned: true, sort: i })
    }
    const page = await calendar()
    await settles(() => callOn(page, '09-29').count()).toBe(3)
    await quiet(page)
    // The save finds no rows, and the plan that is read for that can't be used.
    site.line.by(async (call, pass) => {
      const reply = await pass()
      const nonsense = call.method === 'PATCH' ? '[]' : call.path.includes('/accounts?') ? '{}' : null
      return nonsense
        ? { ...reply, headers: { ...reply.headers, 'content-length': '2' }, body: Buffer.from(nonsense) }
        : reply
    })
    await drag(page, callOn(page, '09-29', 'Birch'), callOn(page, '09-29', 'Dogwood'), 0.9)
    await settles(() => message(page)).toMatch(/^Failed: /)
    site.line.by()
    await drag(page, callOn(page, '09-29', 'Dogwood'), callOn(page, '09-29', 'Cedar'), 0.1)
    await settles(() => route('09-29')).toEqual(['0 Dogwood', '1 Cedar', '2 Birch'])
  })

  test('is refused where a call was made, and where the store is called already', async () => {
    const store = await aStore(site.backend, here.territory, { name: 'Alpha' })
    const visit = await aCall(site.backend, store, { visit_date: '2026-09-28' })
    await planned(store, '2026-09-28', { status: 'done', visit_id: visit.id })
    await planned(await aStore(site.backend, here.territory, { name: 'Birch' }), '2026-09-28', {
      pinned: true,
      sort: 1,
    })
    const other = await aStore(site.backend, here.territory, { name: 'Cedar' })
    await planned(other, '2026-09-29', { pinned: true })
    await planned(other, '2026-09-30', { status: 'skipped', rule_date: '2026-09-30' })
    const page = await calendar()
    const before = await plan()
    const done = callOn(page, '09-28', 'Alpha')
    const cases: [Locator, Locator, string][] = [
      [done, day(page, '10-01'), 'That call already happened — its date is a record now.'],
      [done, callOn(page, '09-28', 'Birch'), 'That call already happened — the order it was made in is a record now.'],
      [done, page.locator('#poolHead'), 'That call already happened — its date is a record now.'],
      [inPool(page, 'Alpha'), day(page, '09-28'), 'Alpha is already on Monday 9/28.'],
      [callOn(page, '09-29'), day(page, '09-30'), 'Failed: already has a call that day'],
    ]
    for (const [from, to, why] of cases) {
      await drag(page, from, to, 0.9)
      await settles(() => message(page)).toBe(why)
    }
    expect(await plan()).toEqual(before)
  })

  test('is where the database has it: after a lost answer, after another screen, after a plan that could not be read', async () => {
    const store = await aStore(site.backend, here.territory, { name: 'Alpha' })
    const { id } = await planned(store, '2026-09-28', { pinned: true })
    const page = await calendar()
    site.line.by(losing('rn_planned_calls', 'PATCH'))
    await drag(page, callOn(page, '09-28'), day(page, '09-29'))
    await settles(() => onDay(page, '09-29')).toBe('Alpha one-off')
    site.line.by()
    await quiet(page)

    await site.backend.sql(`update rn_planned_calls set planned_on = '2026-10-01' where id = $1`, [id])
    await drag(page, callOn(page, '09-29'), day(page, '09-30'))
    await settles(() => message(page)).toBe('That has changed in the meantime. This is how it stands now.')
    expect(await onDay(page, '10-01')).toBe('Alpha one-off')

    site.line.by(refusing('rn_account_settings'))
    await page.reload()
    const unread = 'Could not read the whole plan, so nothing on it can be changed: out of order'
    await settles(() => message(page)).toBe(unread)
    await drag(page, callOn(page, '10-01'), day(page, '09-30'))
    expect([await message(page), await plan()]).toEqual([`Nothing was changed. ${unread}`, ['10-01']])
  })

  test('brings a series to the day, also where a call was taken off it', async () => {
    const alpha = await repeating('Alpha', 4, '2026-09-28')
    await planned(alpha, '2026-09-30', { status: 'skipped', rule_date: '2026-09-28' })
    const page = await calendar()
    await settles(() => words(page, '.acct.planned')).toMatch('Mon 10/26')
    await drag(page, inPool(page, 'Alpha'), day(page, '09-30'))
    await answer(page, 'Move the series here — every 4 weeks from Wednesday 9/30')
    await settles(() => message(page)).toBe('Alpha now calls every 4 weeks from Wednesday 9/30.')
    expect([await onDay(page, '09-30'), await plan()]).toEqual([
      'Alpha every 4 wk',
      ['09-28 skipped', '09-30', '10-28', '11-25'],
    ])
  })

  test('stays where it was without signal, and the others with it', async () => {
    await planned(await aStore(site.backend, here.territory, { name: 'Alpha' }), '2026-09-28', { pinned: true })
    const page = await calendar()
    await settles(() => onDay(page, '09-28')).toBe('Alpha one-off')
    await copied(page)
    await site.line.cut()
    await drag(page, callOn(page, '09-28'), day(page, '09-29'))
    await settles(() => message(page)).toMatch(
      /^No answer, so it may or may not have gone through\. .*nothing on it can be changed: No signal/,
    )
    expect(await onDay(page, '09-28')).toBe('Alpha one-off')
    await site.line.mend()
    await page.evaluate(() => dispatchEvent(new Event('online')))
    await settles(() => message(page)).toBe('')
    await drag(page, callOn(page, '09-28'), day(page, '09-29'))
    await settles(() => onDay(page, '09-29')).toBe('Alpha one-off')
  })

  test('is moved twice when it is moved twice, however long the first takes', async () => {
    const store = await aStore(site.backend, here.territory, { name: 'Alpha' })
    await planned(store, '2026-09-28', { pinned: true })
    const page = await calendar()
    for (const to of ['09-29', '09-30']) await drag(page, page.locator('.call'), day(page, to))
    await settles(() => onDay(page, '09-30')).toBe('Alpha one-off')
    await settles(() => message(page)).toBe('Alpha moved from 9/29 to Wednesday 9/30.')
    expect(await plan()).toEqual(['09-30'])
  })
})

test('without a mouse, a store is put on a day, moved and taken off, with the same questions', async () => {
  await aStore(site.backend, here.territory, { name: 'Alpha' })
  await repeating('Beta', 2, '2026-09-28')
  const page = await calendar()
  const place = async (card: Locator, button: string, date?: string) => {
    await card.locator('.freq').press('Enter')
    if (date) await page.locator('#freqDay').selectOption(`2026-${date}`)
    await page.getByRole('button', { name: button }).press('Enter')
  }
  await place(inPool(page, 'Alpha'), 'Put on this day', '09-30')
  await settles(() => onDay(page, '09-30')).toBe('Alpha one-off')
  await place(callOn(page, '09-28'), 'Put on this day', '09-30')
  expect(await asked(page)).toBe('Beta repeats every 2 weeks. Moving it to Wednesday 9/30.')
  await page.getByRole('button', { name: 'This visit only' }).press('Enter')
  await settles(() => onDay(page, '09-30')).toBe('Alpha one-off Beta every 2 wk')
  await settles(() => words(page, ':focus')).toBe('every 2 wk')
  await place(callOn(page, '09-30', 'Alpha'), 'Take off')
  await settles(() => onDay(page, '09-30')).toBe('Beta every 2 wk')
  await settles(() => words(page, ':focus .name')).toBe('Beta')
  // With a mouse, the card is dragged.
  await callOn(page, '09-30').locator('.freq').click()
  expect(await page.locator('#freqDay').isVisible()).toBe(false)
})

describe('a frequency', () => {
  const choose = async (page: Page, chip: Locator, name: string) => {
    await chip.click()
    await page.locator('#mFreq').getByRole('button', { name, exact: true }).click()
  }

  test('set on a call begins there, and leaves alone what was moved by hand', async () => {
    const alpha = await repeating('Alpha', 2, '2026-09-28')
    const page = await calendar()
    await settles(() => onDay(page, '09-28')).toBe('Alpha every 2 wk')
    await site.backend.sql(
      `update rn_planned_calls set planned_on = '2026-10-27', pinned = true where planned_on = '2026-10-26' and account_id = $1`,
      [alpha.id],
    )
    await site.backend.sql(
      `update rn_planned_calls set planned_on = '2026-09-30', pinned = true where planned_on = '2026-09-28' and account_id = $1`,
      [alpha.id],
    )
    await page.reload()
    await settles(() => onDay(page, '09-30')).toBe('Alpha every 2 wk')
    await callOn(page, '09-30').locator('.freq').click()
    expect(await words(page, '#freqNow')).toBe(
      'Every 2 weeks now. A new cadence runs from Wednesday 9/30; calls you moved by hand stay put.',
    )
    await page.locator('#freqWeeks').fill('53')
    await page.locator('#freqSet').click()
    expect(await words(page, '#freqMsg')).toBe('A number of weeks from 1 to 52.')
    await page.locator('#freqWeeks').fill('5.7')
    await page.locator('#freqWeeks').press('Enter')
    await settles(() => message(page)).toBe('Alpha is every 5 weeks from 9/30.')
    expect(await plan()).toEqual(['09-30', '10-27', '11-04', '12-09'])
    expect((await rows(alpha))[0]).toEqual({ day: '09-30', rule: '09-30', pinned: false, status: 'planned' })

    await choose(page, callOn(page, '09-30').locator('.freq'), 'No frequency')
    await settles(() => message(page)).toBe('Alpha has no frequency now — 9/30 stays as a one-off.')
    expect(await plan()).toEqual(['09-30', '10-27'])
    await page.reload()
    await settles(() => onDay(page, '09-30')).toBe('Alpha one-off')
    expect(await plan()).toEqual(['09-30', '10-27'])
  })

  test('that is refused changes nothing', async () => {
    await repeating('Alpha', 4, '2026-09-28')
    const page = await calendar()
    await settles(() => onDay(page, '09-28')).toBe('Alpha every 4 wk')
    const before = await plan()
    site.line.by(refusing('rpc/rn_series_change', 'POST'))
    await choose(page, callOn(page, '09-28').locator('.freq'), 'No frequency')
    await settles(() => words(page, '#freqMsg')).toBe('Not saved: out of order')
    expect(await plan()).toEqual(before)
  })

  test('that had no answer is on the plan if it was saved, and otherwise may have been', async () => {
    await repeating('Alpha', 4, '2026-09-28')
    const page = await calendar()
    await settles(() => onDay(page, '09-28')).toBe('Alpha every 4 wk')
    site.line.by(losing('rpc/rn_series_change'))
    await choose(page, callOn(page, '09-28').locator('.freq'), '6 wks')
    await settles(() => message(page)).toBe('Alpha is every 6 weeks from 9/28.')
    await site.line.cut()
    await choose(page, callOn(page, '09-28').locator('.freq'), 'No frequency')
    await settles(() => words(page, '#freqMsg')).toMatch(/^No answer, so it may or may not have gone through\./)
  })

  test('taken away on a card leaves that call, also where the plan was read again since', async () => {
    await repeating('Alpha', 4, '2026-09-28')
    site.line.by(refusing('rn_last_visit'))
    const page = await calendar()
    await settles(() => onDay(page, '09-28')).toBe('Alpha every 4 wk')
    await quiet(page)
    await callOn(page, '09-28').locator('.freq').click()
    site.line.by()
    await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
    await quiet(page)
    await page.locator('#mFreq').getByRole('button', { name: 'No frequency', exact: true }).click()
    await settles(() => message(page)).toBe('Alpha has no frequency now — 9/28 stays as a one-off.')
    expect(await plan()).toEqual(['09-28'])
  })

  test.each(['No frequency', 'Weekly'])('is not changed on a card that has gone meanwhile: %s', async name => {
    const alpha = await repeating('Alpha', 4, '2026-09-28')
    const page = await calendar()
    await settles(() => onDay(page, '09-28')).toBe('Alpha every 4 wk')
    await site.backend.sql('delete from rn_planned_calls where account_id = $1', [alpha.id])
    await planned(alpha, '2026-09-29', { rule_date: '2026-09-29' })
    await site.backend.sql(
      `update rn_account_settings set call_frequency_weeks = 6, call_anchor = '2026-09-29', call_dow = 2 where account_id = $1`,
      [alpha.id],
    )
    await choose(page, callOn(page, '09-28').locator('.freq'), name)
    await settles(() => message(page)).toBe('That has changed in the meantime. This is how it stands now.')
    expect(await onDay(page, '09-29')).toBe('Alpha every 6 wk')
    expect(await plan()).toEqual(['09-29', '11-10'])
  })

  test('that was taken away meanwhile leaves no series to move', async () => {
    const alpha = await repeating('Alpha', 4, '2026-09-28')
    const page = await calendar()
    await settles(() => onDay(page, '09-28')).toBe('Alpha every 4 wk')
    await site.backend.sql('update rn_account_settings set call_frequency_weeks = null where account_id = $1', [
      alpha.id,
    ])
    await drag(page, callOn(page, '09-28'), day(page, '09-30'), 0.9)
    await answer(page, 'This and following visits')
    await settles(() => message(page)).toBe('That has changed in the meantime. This is how it stands now.')
  })

  test('the pool keeps to what is typed in its filter while the plan is drawn anew, and no key reaches what that leaves out', async () => {
    await repeating('Alpha', 12, '2026-09-28')
    await aStore(site.backend, here.territory, { name: 'Beta' })
    const { land } = late(site.line, 'rn_planned_calls')
    const page = await calendar()
    const names = () => words(page, '#poolList .name:visible')
    // The filter is typed before the stores have been read.
    await page.locator('#pq').fill(' BET')
    await page.locator('#nextWk').click()
    expect([await page.locator('#poolList').innerText(), await page.locator('#shiftBtn').isDisabled()]).toEqual([
      '',
      true,
    ])
    land()
    await settles(names).toBe('Beta')
    await page.locator('#thisWk').click()
    await inPool(page, 'Beta').locator('.hider').click()
    await settles(() => words(page, '#poolList')).toBe('Nothing here.')
    await page.locator('#poolSort').focus()
    await page.keyboard.press('Tab')
    expect(await page.evaluate(() => document.activeElement!.id)).toBe('toggleHidden')
    await page.locator('#pq').fill('')
    expect(await names()).toBe('Alpha')
  })

  test('and a place in the pool are two things', async () => {
    await repeating('Alpha', 12, '2026-09-28')
    const page = await calendar()
    await inPool(page, 'Alpha').locator('.hider').click()
    await settles(() => words(page, '#pool')).toMatch(/Nothing here\. Show hidden 1 hidden$/)
    expect(await onDay(page, '09-28')).toBe('Alpha every 12 wk')
    await page.locator('#toggleHidden').click()
    await inPool(page, 'Alpha').locator('.hider').click()
    await settles(() => words(page, '#poolList')).toBe('Nothing here.')
    await choose(page, callOn(page, '09-28').locator('.freq'), 'Weekly')
    await settles(() => message(page)).toBe('Alpha is every 1 week from 9/28.')
  })
})

describe('days that are cleared', () => {
  const pick = async (page: Page, ...days: string[]) => {
    await page.locator('#shiftBtn').click()
    for (const date of days) await day(page, date).locator('h2').click()
  }
  const repeats = async (name: string, date: string, weeks = 4) => {
    const store = await repeating(name, weeks)
    await planned(store, date, { rule_date: date })
    return store
  }
  const keep = 'Move them — everything else stays on schedule'

  test('take their calls along, and back again', async () => {
    await repeats('Alpha', '2026-10-01')
    await repeats('Birch', '2026-10-02')
    const page = await calendar()
    await settles(() => onDay(page, '10-02')).toBe('Birch every 4 wk')
    const before = await plan()
    await pick(page, '10-01', '10-02')
    await drag(page, callOn(page, '10-01'), day(page, '10-02'))
    await settles(() => asked(page)).toBe('2 calls from 2 days, moving 1 day later. 1 slid off a weekend.')
    // Every change arrives twice: browsers repeat a request by themselves when a connection breaks.
    site.line.by(async (call, pass) => {
      if (call.method === 'PATCH') await pass()
      return pass()
    })
    await answer(page, keep)
    await settles(() => message(page)).toBe('2 calls moved · undo (this session only)')
    site.line.by()
    expect((await plan()).slice(0, 2)).toEqual(['10-02', '10-05'])
    await page.locator('#msg').getByText('undo').click()
    await settles(() => message(page)).toBe('Put 2 calls back.')
    expect(await plan()).toEqual(before)

    await pick(page, '10-01')
    await drag(page, day(page, '10-01'), day(page, '10-01'), 0.9)
    expect(await message(page)).toBe('That is the same day.')
    await drag(page, day(page, '10-01'), day(page, '09-28'))
    await settles(() => asked(page)).toMatch('moving 3 days earlier')
    await answer(page, 'Cancel')
    expect(await day(page, '10-01').getAttribute('class')).toMatch('picked')
    // While days are picked, a press on a call's link unpicks its day, and doesn't open the call.
    await callOn(page, '10-01').locator('a').click()
    await settles(() => day(page, '10-01').getAttribute('class')).not.toMatch('picked')
    expect(page.url()).toMatch(/calendar\.html$/)
  })

  test('free each other’s places, on the way back too', async () => {
    const alpha = await aStore(site.backend, here.territory, { name: 'Alpha' })
    for (const date of ['2026-09-29', '2026-09-30']) await planned(alpha, date, { pinned: true })
    const page = await calendar()
    await pick(page, '09-29', '09-30')
    await drag(page, day(page, '09-29'), day(page, '09-30'))
    await answer(page, keep)
    await settles(() => message(page)).toBe('2 calls moved · undo (this session only)')
    expect(await plan()).toEqual(['09-30', '10-01'])
    await page.locator('#msg').getByText('undo').click()
    await settles(() => message(page)).toBe('Put 2 calls back.')
    expect(await plan()).toEqual(['09-29', '09-30'])
  })

  test('leave out a call that has gone; only without signal is that the reason', async () => {
    const [alpha, birch] = [
      await aStore(site.backend, here.territory, { name: 'Alpha' }),
      await aStore(site.backend, here.territory, { name: 'Birch' }),
    ]
    for (const store of [alpha, birch]) await planned(store, '2026-10-01', { pinned: true })
    site.line.by(refusing('rn_last_visit'))
    const page = await calendar()
    await settles(() => callOn(page, '10-01').count()).toBe(2)
    await pick(page, '10-01')
    await drag(page, day(page, '10-01'), day(page, '10-02'))
    await settles(() => asked(page)).toMatch(/^2 calls from 1 day/)
    await site.backend.sql('delete from rn_planned_calls where account_id = $1', [alpha.id])
    site.line.by()
    await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
    await settles(() => callOn(page, '10-01').count()).toBe(1)
    await answer(page, keep)
    await settles(() => message(page)).toBe('1 call moved · 1 could not move · undo (this session only)')

    await pick(page, '10-02')
    await drag(page, day(page, '10-02'), day(page, '10-01'))
    await settles(() => asked(page)).toMatch(/^1 call from 1 day/)
    await site.line.cut()
    await answer(page, keep)
    await settles(() => message(page)).toMatch(/^0 calls moved · 1 could not move — Birch → 10\/1: No signal /)
  })

  test('can take whole schedules along: what was placed by hand goes too, and begins the series', async () => {
    const alpha = await repeats('Alpha', '2026-10-01')
    const birch = await repeating('Birch', 4, '2026-09-28')
    await planned(birch, '2026-10-01', { rule_date: '2026-09-28', pinned: true })
    const cedar = await aStore(site.backend, here.territory, { name: 'Cedar' })
    await planned(cedar, '2026-10-01', { pinned: true })
    await planned(cedar, '2026-10-02', { status: 'skipped' })
    const page = await calendar()
    await settles(() => callOn(page, '10-01').count()).toBe(3)
    await pick(page, '10-01')
    await drag(page, day(page, '10-01'), day(page, '10-02'))
    await answer(page, "Move them and re-phase — each account's whole schedule shifts to follow")
    await settles(() => message(page)).toBe(
      '2 calls moved · schedules re-phased · 1 could not move — Cedar → 10/2: already has a call that day',
    )
    const series = ['10-02', '10-30', '11-27'].map(date => ({
      day: date,
      rule: date,
      pinned: false,
      status: 'planned',
    }))
    expect([await rows(alpha), (await rows(birch)).slice(0, 3)]).toEqual([series, series])
    await page.reload()
    await settles(() => callOn(page, '10-02').count()).toBe(2)
    expect((await rows(birch)).slice(0, 3)).toEqual(series)
  })

  test('have gone along where only the answer was lost', async () => {
    const birch = await repeating('Birch', 4, '2026-09-28')
    await planned(birch, '2026-10-01', { rule_date: '2026-09-28', pinned: true })
    const page = await calendar()
    await settles(() => callOn(page, '10-01').count()).toBe(1)
    await pick(page, '10-01')
    await drag(page, day(page, '10-01'), day(page, '10-02'))
    site.line.by(losing('rn_series_change', 'POST'))
    await answer(page, "Move them and re-phase — each account's whole schedule shifts to follow")
    await settles(() => message(page)).toBe('1 call moved · schedules re-phased')
  })
})

describe('by finger', () => {
  async function fingerOn(page: Page) {
    const line = await page.context().newCDPSession(page)
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...at: { x: number; y: number }[]) =>
      line.send('Input.dispatchTouchEvent', { type, touchPoints: at })
    return {
      async down(on: Locator, height = 0.25) {
        const [x, y] = await pointIn(on, height)
        await touch('touchStart', { x, y })
        return { x, y }
      },
      async move(from: { x: number; y: number }, x: number, y: number) {
        for (let i = 1; i <= 8; i++)
          await touch('touchMove', { x: from.x + ((x - from.x) * i) / 8, y: from.y + ((y - from.y) * i) / 8 })
      },
      up: () => touch('touchEnd'),
    }
  }

  test('a tap opens the store, a card that was held is carried, and a swipe scrolls', async () => {
    for (let i = 10; i < 60; i++) await aStore(site.backend, here.territory, { name: `Store ${i}` })
    for (const [i, name] of ['Birch', 'Cedar', 'Dogwood'].entries()) {
      await planned(await aStore(site.backend, here.territory, { name }), '2026-09-29', { pinned: true, sort: i })
    }
    await planned(await aStore(site.backend, here.territory, { name: 'Alpha' }), '2026-09-30', { pinned: true })
    const page = await calendar('', tablet)
    await settles(() => callOn(page, '09-29').count()).toBe(3)
    const finger = await fingerOn(page)
    const seen = writes()

    await finger.down(callOn(page, '09-30'))
    await settles(() => page.locator('.lifted').count()).toBe(1)
    await finger.up()
    await settles(() => page.locator('.lifted').count()).toBe(0)
    expect([page.url(), seen]).toEqual([expect.stringMatching(/calendar\.html$/), []])

    await finger.down(callOn(page, '09-30'))
    await finger.up()
    await page.waitForURL(/visit\.html\?a=/)
    await page.goBack()
    await settles(() => callOn(page, '09-29').count()).toBe(3)

    const [x, y] = await pointIn(callOn(page, '09-29', 'Dogwood'), 0.2)
    const top = await page.evaluate(() => scrollY)
    const from = await finger.down(callOn(page, '09-30'))
    await settles(() => page.locator('.lifted').count()).toBe(1)
    await finger.move(from, x, y)
    await settles(() => page.locator('.call.before').innerText()).toMatch('Dogwood')
    expect(await page.evaluate(() => scrollY)).toBe(top)
    await finger.up()
    await settles(() => route('09-29')).toEqual(['0 Birch', '1 Cedar', '2 Alpha', '3 Dogwood'])
    await page.reload()
    await settles(() => onDay(page, '09-29')).toBe('Birch one-off Cedar one-off Alpha one-off Dogwood one-off')

    const start = await finger.down(inPool(page, 'Store 10'))
    await finger.move(start, start.x, start.y - 300)
    await finger.up()
    await settles(() => page.evaluate(() => scrollY)).toBeGreaterThan(150)
    expect([await page.locator('.afloat, .taken').count(), page.url()]).toEqual([
      0,
      expect.stringMatching(/calendar\.html$/),
    ])
  })

  test('a card from far below is carried up: the page comes along at its edge', async () => {
    for (let i = 10; i < 90; i++) await aStore(site.backend, here.territory, { name: `Store ${i}` })
    const page = await calendar('', tablet)
    const finger = await fingerOn(page)
    const from = await finger.down(inPool(page, 'Store 80'))
    await settles(() => page.locator('.lifted').count()).toBe(1)
    await finger.move(from, 400, 20)
    await settles(() => page.evaluate(() => scrollY)).toBe(0)
    const { x, y } = (await day(page, '10-01').boundingBox())!
    await finger.move({ x: 400, y: 20 }, x + 60, y + 60)
    await finger.up()
    await settles(() => onDay(page, '10-01')).toBe('Store 80 one-off')
  })
})
