// A rep's hands and eyes on any page. They wait until the page has come to rest, read its messages, and answer its questions.
import type { BrowserContext, BrowserContextOptions, Page } from 'playwright-core'
import { serveFiles } from '../../backend/files.ts'
import type { Login } from '../backend/kit.ts'
import { dist } from '../pages/built.ts'
import { keep, loginOf, requestsOn, type TestSite } from '../pages/kit.ts'
import { lineTo, type Line } from '../pages/line.ts'
import { pause } from '../soak/dice.ts'

export interface Device {
  page: Page
  /** The device's own line, so that it can lose its signal alone. */
  line: Line
  /** Without signal. */
  isAway: boolean
  /** Closes the browser and opens it again. Only the device's storage stays. */
  restart: (options?: BrowserContextOptions) => Promise<void>
  close: () => Promise<void>
}

/** How long anything may take, in milliseconds. On a busy machine, a walk is slow without being wrong. */
const patience = 120_000

/** A device on which somebody is signed in. `trouble` takes the errors of its pages. `ready` prepares the browser, each time that it starts. */
export async function aDevice(
  site: TestSite,
  who: Login,
  trouble: string[],
  ready: (browser: BrowserContext) => Promise<unknown> = async () => {},
): Promise<Device> {
  const line = await lineTo(site.backend.url)
  const settings = { url: `http://127.0.0.1:${line.port}`, key: site.backend.keys.publishable }
  const files = await serveFiles({ dir: dist, settings })
  async function start(options?: BrowserContextOptions): Promise<Page> {
    const browser = await site.device({
      baseURL: files.url.replace('127.0.0.1', 'localhost'),
      viewport: { width: 1280, height: 900 },
      serviceWorkers: 'block',
      ...options,
    })
    browser.setDefaultTimeout(patience)
    browser.on('weberror', error => trouble.push(error.error().stack ?? String(error.error())))
    await keep(browser, { ...loginOf(who), 'rn.motion': 'off' })
    await ready(browser)
    const page = await browser.newPage()
    page.on('dialog', dialog => void dialog.accept())
    return page
  }
  const device: Device = {
    page: await start(),
    line,
    isAway: false,
    async restart(options) {
      const browser = device.page.context()
      const storageState = await browser.storageState({ indexedDB: true })
      await browser.close()
      device.page = await start({ ...options, storageState })
    },
    async close() {
      await device.page.context().close()
      await Promise.all([line.close(), files.close()])
    },
  }
  return device
}

/** What a page shows. */
interface Sight {
  busy: boolean
  /** The id of the dialog on top, and its text; both are empty without one. */
  asks: string
  question: string
  /** All messages, and lines that tell what stands on paper. */
  said: string[]
}

const look = (page: Page): Promise<Sight> =>
  page.evaluate(async () => {
    // What the page is still writing into the device's database has to be there.
    await Promise.all([window.RN_DATA?.cache(), window.rnOutbox?.count()])
    const text = (one: Element | undefined) => one?.textContent.replace(/\s+/g, ' ').trim() ?? ''
    const dialog = [...document.querySelectorAll<HTMLDialogElement>('dialog[open]')].at(-1)
    const telling = '.msg, #sumBlock, #sumDocs, #sheetPaper, #sumOnPaper, #fixedList, #listSub, #sumRows [colspan] i'
    const lines = [...document.querySelectorAll(telling)].filter(one => one.checkVisibility())
    const said = lines.map(text).filter(Boolean)
    const view = document.querySelector<HTMLElement>('.view.on')
    const isWorking =
      !view ||
      view.inert ||
      // The last press still waits for data.
      !!document.querySelector('.rnBusy') ||
      said.some(line => /^(Saving|Sending|Raising|Requesting|Loading)…/.test(line))
    return {
      busy: document.readyState !== 'complete' || (!dialog && isWorking),
      asks: dialog ? dialog.id || 'dialog' : '',
      question: text(dialog),
      said,
    }
  })

/** Waits until the page has nothing left to do, and answers what it shows then. */
export async function rest(page: Page): Promise<Sight> {
  let sight: Sight | null = null
  const end = Date.now() + patience
  for (let calm = 0; calm < 4;) {
    if (Date.now() > end)
      throw new Error(`The page never comes to rest: ${JSON.stringify(sight)}, ${requestsOn(page).join()}`)
    const asked = Date.now()
    // While the browser goes from one page to the next, nothing can be read.
    sight = await look(page).catch(() => null)
    calm = !sight || sight.busy || requestsOn(page).length ? 0 : calm + 1
    // If the page answers slowly, it also needs longer between two steps of its work.
    await pause(Math.max(10, 3 * (Date.now() - asked)))
  }
  return sight!
}

/** What the rep answers to questions. */
export interface Answers {
  yes: boolean
  /** What becomes of parts that the van lacks. Without it, they are invoiced. */
  short?: 'lost' | 'invoice'
  /** Says no where something would be billed a second time. */
  isCareful?: boolean
  /** The button to press where a question has several. It may depend on the question. */
  choice?: RegExp | ((question: string) => RegExp)
}

/** Whether a page asks to bill a second time what was billed already. */
export const billsAgain = (question: string): boolean =>
  /already been invoiced/.test(question) && !/beyond them/.test(question)

/** Answers all questions until the page rests without one. `heard` takes its messages, and its questions with a "?" before them. */
export async function talk(page: Page, answers: Answers, heard: string[]): Promise<Sight> {
  for (let i = 0; i < 15; i++) {
    const sight = await rest(page)
    heard.push(...sight.said)
    if (!sight.asks) return sight
    heard.push(`? ${sight.question}`)
    const isRefused = answers.isCareful && billsAgain(sight.question)
    const choice = typeof answers.choice === 'function' ? answers.choice(sight.question) : answers.choice
    await reply(page, sight.asks, { ...answers, choice, yes: answers.yes && !isRefused })
  }
  throw new Error('The page asks without end.')
}

/** The buttons of dialogs, by the dialog's id. */
const buttons: Record<string, [yes: string, no: string]> = {
  rnConfirm: ['#rnConfYes', '#rnConfNo'],
  rnSay: ['#rnSayOk', '#rnSayOk'],
  mSubmit: ['#submitGo', '#submitBack'],
  mSerial: ['#serialSkip', '#serialSkip'],
  mShort: ['#shortGo', '#shortCancel'],
}

async function reply(
  page: Page,
  asks: string,
  { yes, short = 'invoice', choice }: Answers & { choice?: RegExp },
): Promise<void> {
  if (asks === 'mShort' && yes)
    for (const box of await page.locator(`#shortRows [value=${short}]`).all()) await box.check()
  if (asks === 'mAsk') {
    if (await shows(page, '#askTime')) await page.locator('#askTime').fill('12:00')
    const all = page.locator('#askBtns button')
    const words = await all.allInnerTexts()
    const wanted = [choice, /^Open the most recent/].map(one => (one ? words.findIndex(text => one.test(text)) : -1))
    return all.nth(wanted.find(i => i >= 0) ?? words.length - 1).click()
  }
  const button = buttons[asks]?.[yes ? 0 : 1]
  if (button) await page.locator(button).click()
  else await page.keyboard.press('Escape')
}

export const shows = (page: Page, selector: string): Promise<boolean> => page.locator(selector).first().isVisible()

/** Presses a button if it shows and isn't disabled. Answers whether that worked. */
export async function press(page: Page, selector: string): Promise<boolean> {
  const button = page.locator(selector).first()
  if (!(await button.and(page.locator(':not(:disabled)')).isVisible())) return false
  return button.click({ timeout: 30_000 }).then(
    () => true,
    () => false,
  )
}
