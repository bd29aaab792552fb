// A rep's hands and eyes on the visit page: what shows there, and what can be pressed. The page's time runs faster than ours, so that plays take
// less.
import type { BrowserContext, Locator, Page } from 'playwright-core'
import { agree } from '../pages/kit.ts'
import { pause } from './dice.ts'

/** How many seconds pass on a device in one of ours. */
export const pace = 10

/**
 * Time on a device runs `pace` times as fast from now on. Its clock begins an hour late, because the backend doesn't believe a clock that is ahead,
 * and this one gains on it. `isPatient`: pages wait for answers as long as ever. On a busy machine each answer would come too late otherwise, and
 * pages would take that for no signal.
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
      // The device's own database isn't faster than usual, and pages give it three seconds to open.
      const sooner =
        (timer: unknown): Timer =>
        (act, ms = 0, ...given) =>
          (timer as Timer)(act, ms === 3000 ? ms : ms / times, ...given)
      // Pages use intervals only while they wait for answers.
      Object.assign(window, { setTimeout: sooner(later), setInterval: patient ? every : sooner(every) })
    },
    [pace, since, isPatient] as const,
  )
}

declare global {
  interface Window {
    /** How much later it is on a device than by the clock that `hurry` gives it, in milliseconds. */
    shifted?: number
  }
}

/** Sets the time on all pages of a device: `shifted` milliseconds later than `hurry` has it. Its clock shows `strays` milliseconds more than that. */
export async function shift(device: BrowserContext, shifted: number, strays = 0): Promise<void> {
  const put = (by: Pick<Window, 'shifted' | 'strays'>) => {
    Object.assign(window, by)
  }
  await device.addInitScript(put, { shifted, strays })
  for (const page of device.pages()) await page.evaluate(put, { shifted, strays })
}

/** Waits while so many milliseconds pass on the device. */
export const rest = (ms: number) => pause(ms / pace)

/** What a rep sees on the visit page. */
export interface Sight {
  /** "pick" is the list, "sheet" the count sheet, "sum" the summary of an order, "held" the documents on this device, and "doc" an invoice. */
  view: string
  store: string
  /** What the boxes of the sheet hold, by part and column, as in "K7-5 count". That of the notes is "notes". */
  boxes: Record<string, string>
  /** The head of a question, and its answers. */
  question: string
  answers: string[]
  /** The page asks a question that can only be answered with yes or no. */
  confirms: boolean
  /** The messages on the sheet, on the list, about held work and on the summary. */
  sheet: string
  list: string
  held: string
  sum: string
  /** The line under the store's name. It tells where the call comes from, and whether there is signal. */
  state: string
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

/** Empties the lines for messages: what stands there afterwards is new. */
export const hush = (page: Page) =>
  page.evaluate(() => {
    for (const id of ['sheetMsg', 'pickMsg', 'heldMsg', 'lostMsg', 'sumMsg', 'heldDocMsg', 'hsMsg'])
      document.getElementById(id)!.textContent = ''
  })

/**
 * Waits until the page has done what it was asked for, or asks a question. `told` names lines for messages and views, as in "sheetMsg pick": the page
 * also has to show one of these views, or a message in one of these lines.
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

/**
 * What keeps the rep from going on, for a report: views and buttons that can't be used, messages, and the locks that the device's tabs hold or want.
 */
export const waitsFor = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    const { held = [], pending = [] } = await navigator.locks.query()
    const off = [...document.querySelectorAll('.view[inert], button:disabled')].map(({ id }) => id)
    const told = ['sheetMsg', 'heldMsg', 'lostMsg'].map(id => document.getElementById(id)?.textContent)
    return JSON.stringify({ off, told, held: held.map(({ name }) => name), pending: pending.map(({ name }) => name) })
  })

/** Waits until an order has become documents, or the page says or asks something instead. */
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

/** Whether the button could be pressed. It may vanish before that. */
export const clicked = (button: Locator): Promise<boolean> =>
  button.click({ timeout: 2000 }).then(
    () => true,
    () => false,
  )

/** Answers a question. Calls that were saved in the same minute have the same words on their buttons: the first of them is pressed. */
export async function answer(page: Page, words: string): Promise<void> {
  await page.locator('#mAsk.on #askBtns button', { hasText: words }).first().click({ timeout: 20_000 })
}

/** Types into a box. Answers false if the box can't be changed. While the page takes no keys, the hand waits. */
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
