// A rep's hands and eyes on the visit page: what shows there, and what can be pressed.
import type { BrowserContext, Locator, Page } from 'playwright-core'
import { agree } from '../pages/kit.ts'
import { pause } from './dice.ts'

/** So many seconds pass on the device in one of ours. */
export const pace = 10

/**
 * Lets a device wait less: what takes a page ten seconds is over after one. Its clock begins an hour late, so that it never comes to run ahead:
 * the backend does not believe such a clock. `shift` puts it forward or back. `isPatient`: an answer may take as long as ever. On a busy machine
 * each would come too late, and the page take that for no signal.
 */
export async function hurry(device: BrowserContext, since: number, isPatient = false): Promise<void> {
  await device.addInitScript(agree)
  await device.addInitScript(
    ([times, start, patient]) => {
      const Real = Date
      const [later, every] = [setTimeout, setInterval]
      const now = () =>
        Math.round(start - 3_600_000 + (Real.now() - start) * times) + (window.shifted ?? 0) + (window.strays ?? 0)
      window.Date = class extends Real {
        constructor(...given: []) {
          super(...((given.length ? given : [now()]) as []))
        }
        static override now = now
      } as DateConstructor
      type Timer = (act: TimerHandler, ms?: number, ...given: unknown[]) => number
      // The device's own database is no faster than ever: a page gives it three seconds to open.
      const sooner =
        (timer: unknown): Timer =>
        (act, ms = 0, ...given) =>
          (timer as Timer)(act, ms === 3000 ? ms : ms / times, ...given)
      // Only answers are waited for at intervals.
      Object.assign(window, { setTimeout: sooner(later), setInterval: patient ? every : sooner(every) })
    },
    [pace, since, isPatient] as const,
  )
}

declare global {
  interface Window {
    shifted?: number
  }
}

/** So much later than its own time is it on a device from now on, also on pages that stand open there; and its clock is wrong by `strays`. */
export async function shift(device: BrowserContext, shifted: number, strays = 0): Promise<void> {
  const put = (by: Pick<Window, 'shifted' | 'strays'>) => {
    Object.assign(window, by)
  }
  await device.addInitScript(put, { shifted, strays })
  for (const page of device.pages()) await page.evaluate(put, { shifted, strays })
}

/** Some time on the device. */
export const rest = (ms: number) => pause(ms / pace)

export interface Sight {
  view: string
  store: string
  /** What the boxes of the sheet hold, each under its part and column. */
  boxes: Record<string, string>
  /** The head of a question, and its answers. */
  question: string
  answers: string[]
  /** A plain yes or no. */
  confirms: boolean
  sheet: string
  list: string
  held: string
  state: string
  sum: string
}

export const look = (page: Page): Promise<Sight> =>
  page.evaluate(() => {
    const words = (selector: string) => document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim() ?? ''
    const boxes: Record<string, string> = { notes: document.querySelector<HTMLTextAreaElement>('#visitNotes')!.value }
    for (const row of document.querySelectorAll('#sheetRows tr')) {
      for (const box of row.querySelectorAll<HTMLInputElement>('[data-box]'))
        boxes[`${row.querySelector('.part b')!.textContent} ${box.dataset.box}`] = box.value
    }
    return {
      view: document.querySelector('.view.on')?.id.slice(2) ?? '',
      store: words('#sheetTitle'),
      boxes,
      question: words('#mAsk.on h2'),
      answers: [...document.querySelectorAll('#mAsk.on #askBtns button')].map(button => button.textContent),
      confirms: !!document.querySelector('#rnConfirm[open]'),
      sheet: words('#sheetMsg'),
      list: words('#pickMsg'),
      held: words('#heldMsg'),
      sum: words('#sumMsg'),
      state: words('#sheetSub'),
    }
  })

/** Empties the lines in which the page tells something: what stands there afterwards is new. */
export const hush = (page: Page) =>
  page.evaluate(() => {
    for (const id of ['sheetMsg', 'pickMsg', 'heldMsg', 'lostMsg', 'sumMsg', 'heldDocMsg', 'hsMsg'])
      document.getElementById(id)!.textContent = ''
  })

/**
 * Waits until the page has done what it was asked for, or asks something itself. `told`: until it has said what came of it, too, in one of
 * these lines, or has gone to the list (`pick`).
 */
export async function done(page: Page, told = ''): Promise<Sight> {
  await page.waitForFunction(
    lines => {
      const words = (id: string) => document.getElementById(id)?.textContent.trim() ?? ''
      if (document.readyState !== 'complete') return false
      if (document.querySelector('#mAsk.on, #rnConfirm[open]')) return true
      const isBusy = ['saveVisit', 'saveLost', 'sendHeld'].some(
        id => document.querySelector<HTMLButtonElement>(`#${id}`)!.disabled,
      )
      return (
        document.querySelector('.view.on') &&
        !isBusy &&
        !document.querySelector<HTMLElement>('#v-sheet')!.inert &&
        !['sheetMsg', 'heldMsg', 'lostMsg'].some(id => /^(Saving|Sending)…/.test(words(id))) &&
        (!lines || lines.split(' ').some(line => document.querySelector(`#v-${line}.on`) ?? words(line)))
      )
    },
    told,
    { timeout: 60_000, polling: 10 },
  )
  return look(page)
}

/** What keeps somebody from going on: views and buttons that are out of reach, and what the tabs of the device wait for. */
export const waitsFor = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    const { held = [], pending = [] } = await navigator.locks.query()
    const off = [...document.querySelectorAll('.view[inert], button:disabled')].map(({ id }) => id)
    const told = ['sheetMsg', 'heldMsg', 'lostMsg'].map(id => document.getElementById(id)?.textContent)
    return JSON.stringify({ off, told, held: held.map(({ name }) => name), pending: pending.map(({ name }) => name) })
  })

/** Waits until an order has become paper, or why not is told or asked. */
export async function raised(page: Page): Promise<Sight> {
  await page.waitForFunction(
    () => {
      if (document.readyState !== 'complete') return false
      if (location.pathname.endsWith('invoice.html') || document.querySelector('#rnConfirm[open]')) return true
      if (document.querySelector<HTMLElement>('#v-sum')?.inert !== false) return false
      return (
        !!document.querySelector('#v-held.on') ||
        /[^…]$/.test(document.querySelector('#v-sheet.on #sheetMsg, #v-sum.on #sumMsg')?.textContent.trim() ?? '')
      )
    },
    null,
    { timeout: 60_000, polling: 10 },
  )
  if (!page.url().includes('invoice.html')) return look(page)
  return {
    view: 'doc',
    store: '',
    boxes: {},
    question: '',
    answers: [],
    confirms: false,
    sheet: '',
    list: '',
    held: '',
    state: '',
    sum: '',
  }
}

export async function press(page: Page, button: string): Promise<void> {
  await page.locator(button).first().click({ timeout: 20_000 })
}

/** Answers false where the button went before it could be pressed. */
export const clicked = (button: Locator): Promise<boolean> =>
  button.click({ timeout: 2000 }).then(
    () => true,
    () => false,
  )

export async function answer(page: Page, words: string): Promise<void> {
  await page.locator('#mAsk.on #askBtns button', { hasText: words }).click({ timeout: 20_000 })
}

/** Types into a box, unless it is fixed. While the page takes no keys it waits, as a hand would have to. */
export async function write(page: Page, box: string, text: string): Promise<boolean> {
  const outcome = await page.waitForFunction(
    ([name, typed]) => {
      const [part, column] = name!.split(' ')
      const row = [...document.querySelectorAll('#sheetRows tr')].find(
        one => one.querySelector('.part b')!.textContent === part,
      )
      const there =
        name === 'notes'
          ? document.querySelector<HTMLTextAreaElement>('#visitNotes')
          : row?.querySelector<HTMLInputElement>(`[data-box=${column}]`)
      if (!there || document.querySelector<HTMLElement>('#v-sheet')!.inert) return false
      if (there.disabled) return 'fixed'
      there.value = typed!
      for (const event of ['input', 'change']) there.dispatchEvent(new Event(event, { bubbles: true }))
      return 'written'
    },
    [box, text],
    { timeout: 60_000, polling: 5 },
  )
  return (await outcome.jsonValue()) === 'written'
}
