// People who work by keyboard always see where the focus is, and reach everything.
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { settles } from './kit.ts'
import { demonstration } from './looks.ts'

const { open } = demonstration()

/**
 * Answers the id if the element has one, otherwise its trimmed text. So a button is compared by
 * its id, such as rulesSave, and a heading without an id by its words, such as Settings. With the
 * focus on nothing, the active element is the body.
 */
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement!.id || document.activeElement!.textContent.trim())

test('what the keyboard stands on is never covered, on a window at 200 %', async () => {
  const page = await open('ann', 'app.html?v=orgsettings')
  // A window of 1280 by 800 at 200 % leaves 640 by 400 CSS pixels.
  await page.setViewportSize({ width: 640, height: 400 })
  await page.locator('#rules [name]').first().focus()
  const covered: string[] = []
  const stops = await page.locator('#v-orgsettings :is(a, input, select, button):enabled').count()
  for (let i = 0; i < stops - 2; i++) {
    await page.keyboard.press('Tab')
    const hidden = await page.evaluate(async () => {
      // Two frames, because the first callback runs before the next paint. By the second,
      // scrolling and layout caused by Tab have been through a whole frame, and the places
      // measured below are current.
      await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))
      const box = document.activeElement!
      const { left, width, top, bottom } = box.getBoundingClientRect()
      // Tests one point in the middle of the width. A hit on a child or on an ancestor counts as
      // shown, anything else lies over the element. Outside the window elementFromPoint gives
      // null, so an element scrolled out of sight counts as covered too.
      const shows = (y: number) => {
        const hit = document.elementFromPoint(left + width / 2, y)
        return !!hit && (box.contains(hit) || hit.contains(box))
      }
      // Looks 3 pixels inside both edges: for a box from 100 to 140 these are 103 and 137. A bar
      // over just one edge is therefore found. The start of the markup names the culprit when the
      // test fails.
      return shows(top + 3) && shows(bottom - 3) ? '' : box.outerHTML.slice(0, 80)
    })
    if (hidden) covered.push(hidden)
  }
  // Without the lower limit a page with no stops would pass, since the loop would never run and
  // the list would stay empty.
  expect([stops > 20, covered]).toEqual([true, []])
})

test('the keyboard goes on at the heading of a new view, and after a save where it was', async () => {
  const page = await open('ann', 'app.html')
  expect(await page.title()).toBe('Home — Fieldhand')
  await page.locator('.tile[data-go=orgsettings]').press('Enter')
  await settles(() => focused(page)).toBe('Settings')
  expect(await page.title()).toBe('Settings — Fieldhand')
  await page.locator('#rulesSave:enabled').press('Enter')
  await settles(() => page.locator('#rulesMsg').textContent()).toMatch(/saved/i)
  expect(await focused(page)).toBe('rulesSave')
})

test('screen readers know the line for a message before it says something, or some would not read it out', async () => {
  const page = await open('ann', 'app.html?v=orgsettings')
  const session = await page.context().newCDPSession(page)
  await session.send('Accessibility.enable')
  const heard = async () => (await session.send('Accessibility.getFullAXTree')).nodes
  // The ids are taken before the save. The message's parent must be among them, so a status line
  // that is inserted together with its text fails.
  const linesBefore = (await heard()).filter(({ role }) => role?.value === 'status').map(({ nodeId }) => nodeId)
  await page.locator('#rulesSave:enabled').press('Enter')
  await settles(() => page.locator('#rulesMsg').textContent()).toMatch(/^Saved/)
  const message = (await heard()).find(({ name }) => String(name?.value).startsWith('Saved — '))
  expect(linesBefore).toContain(message!.parentId)
})

test('a page begins at its heading, where no key writes, also where it slides in', async () => {
  const page = await open('joy', 'stock.html')
  const isAtHeading = () => page.evaluate(() => document.activeElement!.matches('.view.on h1'))
  await settles(isAtHeading).toBe(true)
  await page.evaluate(() => localStorage.removeItem('rn.motion'))
  await page.reload()
  await settles(isAtHeading).toBe(true)
})

test('after an act in a list the next row has the focus, not its button', async () => {
  const page = await open('ann', 'app.html?v=orgreq')
  const rows = page.locator('#reqWaiting tbody tr')
  // Counting does not wait for rows, so the second one has to be there before the count and its
  // text are read.
  await rows.nth(1).waitFor()
  const before = await rows.count()
  const next = (await rows.nth(1).innerText()).slice(0, 40)
  // Has to be set before the key is pressed: without a listener Playwright dismisses dialogs, and
  // the act would be cancelled.
  page.on('dialog', dialog => void dialog.accept(''))
  await rows.first().locator('[data-act=decline]').press('Enter')
  await settles(() => rows.count()).toBe(before - 1)
  await settles(() => page.evaluate(() => document.activeElement!.matches('#reqWaiting tr:focus-visible'))).toBe(true)
  expect((await page.locator(':focus').innerText()).slice(0, 40)).toBe(next)
})

const record = 'accounts.html?a=00000000-0000-4000-8000-000000000325'
test.each([
  ['a person is removed', record, '#cardPeople', '[data-act=remove]', '#removeOk'],
  ['a shelf line is removed', record, '#cardShelf', '[data-remove]', '#removeOk'],
  ['a territory is saved', 'app.html?v=orgterr', '#terrTable', '[data-act=manage]', '#editSave'],
])('once %s, the keyboard goes on from the row in its place', async (_, address, card, button, ok) => {
  const page = await open('ann', address)
  if (address === record) await page.locator(`${card} h2`).press('Enter')
  // The index counts from 0 within the table body. It is undefined when the focus is outside a
  // row, so a lost focus can't equal the index from before.
  const row = () =>
    page.evaluate(() => document.activeElement!.closest<HTMLTableRowElement>('tbody tr')?.sectionRowIndex)
  // A handle stays with this one element, while a locator would find the button of the row that
  // takes its place. That is how the wait below can tell that the old row is gone.
  const pressed = await page.locator(`${card} tbody ${button}`).nth(1).elementHandle()
  await pressed.focus()
  const before = await row()
  await page.keyboard.press('Enter')
  await page.locator(`${ok}:visible`).press('Enter')
  await settles(() => pressed.evaluate(one => one.isConnected)).toBe(false)
  // After a removal the following row moves up to the same index; after a save the redrawn row has
  // it again.
  await settles(row).toBe(before)
})

test('a list that a search has made short is reached and walked by keyboard, its headings too', async () => {
  const page = await open('ann', 'catalog.html')
  await page.locator('#search').fill('coolant')
  await page.locator('#listFilter').focus()
  await page.keyboard.press('Tab')
  expect(await focused(page)).toBe('listBox')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  // The second Enter turns the order round only if the heading still has the focus after the
  // first.
  await page.keyboard.press('Enter')
  expect(await page.locator('#list th').first().getAttribute('aria-sort')).toBe('descending')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.locator('#rows tr.on').waitFor()
})

test('Tab leads from box to box, and Alt with the Down key to the buttons beside one, which may be drawn anew by that', async () => {
  const page = await open('rae', 'stock.html')
  await page.locator('#loadBtn').click()
  await page.locator('[data-pool=all]').click()
  const row = page.locator('#lpBody tr', { has: page.locator('[data-step]') }).first()
  await row.locator('[data-box]').focus()
  for (const key of ['1', 'Alt+ArrowDown', 'Alt+ArrowDown', 'Enter', 'Enter']) await page.keyboard.press(key)
  // Read after both presses, when the button already offers the third step. If its target ends in
  // 36, one step is 12 and the box must hold 24.
  const size = Number(/\d+$/.exec((await row.locator('[data-step="1"]').getAttribute('data-to'))!)) / 3
  expect(await row.locator('[data-box]').inputValue()).toBe(String(2 * size))
  await page.keyboard.press('Shift+Tab')
  expect(await row.locator('[data-box]:focus').count()).toBe(1)
})

test.each([
  ['receipts', 'rae', 'checkin.html', ['#miscAdd'], '#miscRows'],
  ['machines on an agreement', 'ann', `${record}#equipment`, ['#eqAgree', '#agreeAddRow'], '#agreeNew'],
  ['the parts of a kit', 'ann', 'catalog.html', ['#rows tr', '#kit [data-add]'], '#kit'],
])(
  '%s are typed one after the other with Tab, and a blank in a name removes none',
  async (_, who, address, presses, list) => {
    const page = await open(who, address)
    // The last button is clicked twice, so that there are several entries to go through: for an
    // agreement that is eqAgree, agreeAddRow, agreeAddRow.
    for (const press of [...presses, presses.at(-1)!]) await page.locator(press).first().click()
    const boxes = page.locator(`${list} input`)
    // Each text differs, so one that lands in the wrong box shows. Each has a blank, because Space
    // would press a button if Tab stopped on one between the boxes.
    const typed = Array.from({ length: await boxes.count() }, (_box, i) => `a ${i}`)
    await boxes.first().focus()
    for (const text of typed) {
      // Selects what the box holds, so that typing replaces it.
      await page.keyboard.press('Control+A')
      await page.keyboard.type(text)
      await page.keyboard.press('Tab')
    }
    expect(await boxes.evaluateAll(all => all.map(box => (box as HTMLInputElement).value))).toEqual(typed)
  },
)

test('nothing behind the sign-in card can be reached', async () => {
  const page = await open('nobody', 'visit.html')
  for (let i = 0; i < 8; i++) {
    await page.keyboard.press('Tab')
    // The body is allowed, as it is the active element when Tab has left the last stop of the
    // page.
    expect(await page.evaluate(() => document.activeElement!.matches('body, #login *'))).toBe(true)
  }
})

test('who has to pick a territory comes from the question straight to the answers', async () => {
  for (const address of ['calendar.html', 'visit.html']) {
    const page = await open('joy', `${address}?t=00000000-0000-4000-8000-000000000000`)
    await settles(() => focused(page)).toBe('Which territory?')
    await page.keyboard.press('Tab')
    expect(await focused(page)).toMatch(/^Territory /)
    await page.keyboard.press('Shift+Tab')
    // Going back from the first answer must leave main altogether, so the question's heading is no
    // stop of its own.
    expect(await page.evaluate(() => document.activeElement!.closest('main'))).toBe(null)
  }
})

test('the territory to show is reached by arrow keys, and the page loads once: at Enter, or when the list is left', async () => {
  for (const last of ['Enter', 'Tab']) {
    const page = await open('ann', 'dashboard.html')
    const territory = await page.locator('#rnScope option').nth(2).getAttribute('value')
    const loads: string[] = []
    // Listens only after the page has opened, so the first load is not in the list.
    page.on('request', request => {
      if (request.isNavigationRequest()) loads.push(new URL(request.url()).search)
    })
    await page.locator('#rnScope').focus()
    for (const key of ['ArrowDown', 'ArrowDown', last]) await page.keyboard.press(key)
    // Two steps down from the first option lead to index 2, the territory read above. If the first
    // arrow key loaded at once, the list would begin with another territory.
    await settles(() => loads).toEqual([`?t=${territory}`])
  }
})

test('a key leads from any box of a count to the summary, and takes along what was typed', async () => {
  const page = await open('rae', 'visit.html')
  await page.locator('#pickRows button').first().click()
  const box = page.locator('#sheetRows [data-box=order]:enabled').first()
  await box.fill('24')
  // Pressed while the box still has the focus, so the value must get across without the box having
  // been left.
  await page.keyboard.press('Control+Enter')
  await page.locator('#v-sum.on').waitFor()
  expect(
    await page.locator('#v-sum input').evaluateAll(boxes => boxes.map(box => (box as HTMLInputElement).value)),
  ).toContain('24')
})
