/*
 * Checks the install page as different browsers and devices meet it: the held offer, the matching
 * steps, the installed copy, the package row and the entry addresses. The local open makes a
 * device with a stopped clock, loads install.html and lets one second pass; from there a test
 * moves the time itself with runFor, which decides whether the page's own four-second message has
 * come. What the browser would do by itself is imitated inside the page with events and redefined
 * properties of navigator.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { frame, type Device } from './frame.ts'
import { quiet, settles, tablet } from './kit.ts'

const { site, device, open: openPage } = frame()

async function open(options: Device = {}): Promise<Page> {
  // Time is stopped, because after four seconds the page says something by itself.
  const on = await device({ stopped: true, ...options })
  // The browser's imitation of a tablet knows one finger only.
  if (options.hasTouch) await on.addInitScript(() => Object.defineProperty(navigator, 'maxTouchPoints', { value: 5 }))
  const page = await openPage('install.html', on)
  // With the clock stopped, the page's timers run only as far as they are told to. One second lets
  // the page start up and stays short of the four after which it speaks by itself.
  await page.clock.runFor(1000)
  return page
}
const button = (page: Page) => page.locator('#installBtn')
const says = (page: Page) => page.locator('#installMsg').textContent()
/** The browser's offer, which a test cannot bring about, with the answer that the person will give. */
const offer = (page: Page, outcome: 'accepted' | 'dismissed') =>
  page.evaluate(given => {
    // The event has to be cancelable, or defaultPrevented would stay false even after the page had
    // called preventDefault.
    const event = Object.assign(new Event('beforeinstallprompt', { cancelable: true }), {
      prompt: async () => {},
      userChoice: Promise.resolve({ outcome: given }),
    })
    // Listeners run before dispatchEvent returns, so the next line already sees whether the page
    // has held the offer back.
    window.dispatchEvent(event)
    return event.defaultPrevented
  }, outcome)

test('an offer to install is held for the button, and good for one press', async () => {
  const page = await open()
  expect([await says(page), await button(page).isDisabled()]).toEqual([
    'Checking whether this browser can install it…',
    true,
  ])
  expect(await offer(page, 'dismissed')).toBe(true)
  expect(await says(page)).toBe('This browser can install it. Press the button.')
  await button(page).click()
  expect(await says(page)).toBe('Not installed. Press the button again, or use the menu steps below.')
  // The dismissed offer is used up, so this second press finds none and points to the menu steps.
  await button(page).click()
  expect(await says(page)).toBe('The browser has not offered to install yet — use the menu steps below.')
  await offer(page, 'accepted')
  await button(page).click()
  // Five seconds go beyond the four-second mark, and the late message must not replace
  // "Installing…".
  await page.clock.runFor(5000)
  expect([await says(page), await button(page).isDisabled()]).toEqual(['Installing…', true])
  await page.evaluate(() => window.dispatchEvent(new Event('appinstalled')))
  expect([await says(page), await button(page).isVisible()]).toEqual([
    'Installed. Open Fieldhand from the Start menu (or the home screen) and sign in.',
    false,
  ])
})

test.each([
  [
    'a browser without offers',
    { userAgent: 'Mozilla/5.0 (Windows NT 10.0; rv:130.0) Gecko/20100101 Firefox/130.0' },
    'win',
    'This browser does not install sites as apps. Use Microsoft Edge or Google Chrome, or the steps below.',
  ],
  [
    'an iPad that calls itself a Mac',
    { ...tablet, userAgent: 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Version/17.4 Safari/605.1.15' },
    'ipad',
    'This browser does not install sites as apps. Use Microsoft Edge or Google Chrome, or the steps below.',
  ],
])('%s finds its own steps first', async (_, options, mine, message) => {
  const page = await open(options)
  const cards = await page.evaluate(() =>
    [...document.querySelectorAll('.devices .card')].map(card => [
      card.id,
      card.classList.contains('mine'),
      !card.querySelector<HTMLElement>('.pill')!.hidden,
    ]),
  )
  // The device's own card is moved to the front, carries the class and shows its pill. The other
  // cards, flattened into one list of ids and flags, may then hold no true.
  expect(cards[0]).toEqual([mine, true, true])
  expect(cards.slice(1).flat()).not.toContain(true)
  // With the second from open this makes 5.1 seconds, enough for the page's own message.
  await page.clock.runFor(4100)
  expect(await says(page)).toBe(message)
})

test('the installed copy offers nothing', async () => {
  const page = await open()
  // An init script takes effect at the next load, hence the reload.
  await page.addInitScript(() => Object.defineProperty(navigator, 'standalone', { value: true }))
  await page.reload()
  await page.clock.runFor(5000)
  expect([await says(page), await button(page).isVisible()]).toEqual([
    'Fieldhand is already installed on this device — you are looking at the installed copy.',
    false,
  ])
})

test('the package is offered only where it is served as one', async () => {
  const page = await open()
  for (const [type, shown] of [
    ['text/html', false],
    ['application/vnd.android.package-archive', true],
    ['application/octet-stream', true],
  ] as const) {
    let asked = 0
    site.files.by(async ({ path }, pass) => {
      if (path !== '/runsheet.apk') return pass()
      asked += 1
      return { status: 200, headers: { 'content-type': type }, body: Buffer.from('') }
    })
    await page.reload()
    // The row is judged after the page has asked for the package once; before that, a hidden row
    // would prove nothing.
    await settles(() => asked).toBe(1)
    await quiet(page)
    // A present hidden attribute reads as an empty string and a missing one as null.
    await settles(() => page.locator('#apkRow').getAttribute('hidden')).toBe(shown ? null : '')
  }
})

test('the entry addresses lead on, and Back does not return to them', async () => {
  const page = await open()
  await page.evaluate(() => {
    // Query and hash must survive the way to the dashboard. Back then lands on install.html, so
    // the address in between has left no entry in the history.
    location.href = 'tracker.html?t=12&y=2026#goals'
  })
  await page.waitForURL(`${site.url}dashboard.html?t=12&y=2026#goals`)
  await page.goBack()
  expect(page.url()).toBe(`${site.url}install.html`)
  await page.evaluate(() => {
    location.href = './'
  })
  await page.waitForURL(`${site.url}app.html`)
  await page.goBack()
  expect(page.url()).toBe(`${site.url}install.html`)
})
