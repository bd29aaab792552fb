import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dist, version } from './built.ts'
import { frame, words } from './frame.ts'
import { settles } from './kit.ts'

const { site, open } = frame({ seeded: true })

const read = (name: string) => readFileSync(join(dist, name), 'utf8')

/** The markup of a page and the code of its scripts, because much of what a page shows comes only after a press. */
const writing = (page: string) =>
  [`${page}.html`, ...[page, 'session', 'page', 'theme'].map(name => `${version().mark}/${name}.js`)]
    .map(read)
    .join('\n')
    .replaceAll('&amp;', '&')

/** Whether `name` is a whole label in this text, and not a part of some sentence. */
const isLabel = (name: string, text: string) =>
  new RegExp(`[>'"\`]\\s*${name.replace(/[$()*+.?[\]^{|}]/g, '\\$&')}\\s*[<'"\`$]`).test(text)

/** Each button and heading that a guide names, with the page where it has to be. */
const named = (page: Page) =>
  page.locator('#sections > section').evaluateAll(sections =>
    sections.flatMap(section => {
      const [, leadsTo] = /(\w+)\.html/.exec(section.querySelector('.where a')!.getAttribute('href')!)!
      return [...section.querySelectorAll('li :is(kbd, b)')].map(({ textContent }) => [leadsTo!, textContent] as const)
    }),
  )

test('every button and heading that a guide names stands on the page that it leads to', async () => {
  const page = await open('help.html', { who: await site.backend.person('ann') })
  await page.locator('#picker').waitFor()
  const missing = []
  for (const guide of await page.locator('#guide option').all()) {
    await page.locator('#guide').selectOption(await guide.getAttribute('value'))
    const names = await named(page)
    expect(names.length).toBeGreaterThan(3)
    missing.push(...names.filter(([leadsTo, name]) => !isLabel(name, writing(leadsTo))))
  }
  expect(missing).toEqual([])
})

test('somebody of a store ticks what was done, and the device remembers it', async () => {
  const page = await open('help.html?g=fieldhand', { who: await site.backend.person('cal') })
  await page.getByText('0 of 3 sections done.').waitFor()
  expect(await words(page, 'header nav')).toBe('Your page Help')
  expect(await page.locator('#picker').isVisible()).toBe(false)
  const ticks = page.getByLabel('I have done this on a real screen')
  const tab = await open('help.html', page.context())
  await ticks.nth(0).check()
  // Another tab was drawn before this tick. Saving a tick there must not lose it.
  await tab.getByLabel('I have done this on a real screen').nth(1).check()
  await ticks.nth(2).check()
  await page.getByText('All 3 sections done. The ticks are kept on this device.').waitFor()
  await page.reload()
  await page.getByText('All 3 sections done.').waitFor()
  await ticks.nth(0).uncheck()
  await page.getByText('2 of 3 sections done.').waitFor()
  expect(await words(page, '#contents a >> nth=0')).toMatch(/^1 /)
})

test('a trainer goes from guide to guide; a picture opens at a tap and closes at the next', async () => {
  const page = await open('help.html#people', { who: await site.backend.person('ann') })
  await page.getByLabel('Guide for').selectOption('Territory sales rep')
  await page.getByRole('heading', { name: 'Help & training — Territory sales rep' }).waitFor()
  expect(new URL(page.url()).search + new URL(page.url()).hash).toBe('?g=fieldhand')
  await page
    .getByRole('button', { name: /^Enlarge/ })
    .first()
    .click()
  const picture = page.locator('#enlarged img')
  await settles(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(1000)
  await picture.click()
  await picture.waitFor({ state: 'hidden' })
})
