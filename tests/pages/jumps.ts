// Finds what moves under the finger while a page fills. The answers come one at a time, and the page gets a moment after each.
import type { Page } from 'playwright-core'
import type { Line } from './line.ts'

/** How many pixels something may move before a finger would miss it. */
const slack = 6

/** The places of all buttons, links and boxes on the screen, by their names. */
function places(): Record<string, [x: number, y: number]> {
  const found: Record<string, [number, number]> = {}
  const twice = new Set<string>()
  for (const one of document.querySelectorAll('main :is(button, a[href], input, select, textarea)')) {
    const { left, top, bottom } = one.getBoundingClientRect()
    if (bottom <= 0 || top >= innerHeight || !one.checkVisibility({ visibilityProperty: true })) continue
    const name = one.id || one.getAttribute('aria-label') || one.textContent.trim()
    if (name in found) twice.add(name)
    found[name] = [Math.round(left), Math.round(top)]
  }
  for (const name of twice) delete found[name]
  return found
}

/** Switches animations off, so that everything is at its final place at once. */
function still(): void {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('* { animation: none !important; transition: none !important } #rnLoadBar { visibility: hidden }')
  document.adoptedStyleSheets.push(sheet)
}

/** Opens an address on a page whose time is stopped. Answers what moved by itself after it had appeared. */
export async function jumps(page: Page, line: Line, address: string): Promise<string[]> {
  /** Answers that are held back. `asked`: how many requests have no answer yet. */
  const answers: (() => void)[] = []
  let asked = 0
  line.by(async ({ method }, pass) => {
    if (method === 'OPTIONS') return pass()
    asked++
    const reply = await pass().finally(() => asked--)
    await new Promise<void>(done => answers.push(done))
    return reply
  })

  const moved = new Set<string>()
  let before: ReturnType<typeof places> = {}
  async function look(): Promise<void> {
    await page.evaluate(() => window.RN_DATA?.cache())
    await page.clock.runFor(100)
    const now = await page.evaluate(places)
    for (const [name, [x, y]] of Object.entries(now)) {
      const [left, top] = before[name] ?? [x, y]
      if (Math.max(Math.abs(x - left), Math.abs(y - top)) > slack)
        moved.add(`“${name}” moved by ${x - left}, ${y - top}`)
    }
    before = now
  }

  await page.addInitScript(still)
  await page.goto(address)
  // The page's time passes only after an answer, or when none is outstanding. So a busy machine gives the same result.
  for (let calm = 0; calm < 20; calm++) {
    if (answers.length || asked) calm = 0
    if (!answers.length && asked) await new Promise(done => setTimeout(done, 5))
    else {
      answers.pop()?.()
      await look()
    }
  }
  line.by()
  return [...moved]
}
