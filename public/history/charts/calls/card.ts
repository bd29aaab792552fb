// What a dealer bought on each call, as bars and as a list.
import { newest } from '../../../page/index.ts'
import { draw, html, type Markup } from '../../../theme/index.ts'
import { whenChanged } from '../../changed.ts'
import type { Report } from '../../report.ts'
import { card } from '../../rungs/frame.ts'
import { chosen, page, type Dealer } from '../../state.ts'
import { callBars } from './bars.ts'
import { readCalls, type Calls } from './read.ts'
import { callTable } from './table.ts'

/** Read whole; whatever failed is asked for again by the next drawing. */
const kept = new Map<string, Calls>()

export const callsCard = ({ year }: Report): Markup =>
  card(
    'hVisits',
    'Purchases by visit',
    `Every call in ${year}: what V&O invoiced on it, with the incentive worked in on top. Newest first in the table.`,
    html`<div id="callsBody" class="reading">Reading the calls…</div>`,
  )

const keyOf = (dealer: string, year: number, withTest: boolean): string => `${dealer}|${year}|${withTest ? 't' : ''}`
const keyNow = (): string => keyOf(chosen.dealer ?? '', chosen.year, page.WITH_TEST)

const loadCalls = newest(
  (dealer: Dealer, year: number, withTest: boolean) => readCalls(dealer, year, withTest),
  ({ data, error }, dealer, year, withTest) => {
    const key = keyOf(dealer.key, year, withTest)
    if (!error) kept.set(key, data)
    if (key === keyNow()) drawCalls(error ? html`The calls could not be read: ${error}` : callsOf(data, dealer, year))
    return !error
  },
)

function drawCalls(content: Markup): void {
  const host = document.getElementById('callsBody')
  if (!host) return
  host.classList.remove('reading')
  draw(host, content)
}

function callsOf({ calls, isHidden }: Calls, { unknownFrom = Infinity }: Dealer, year: number): Markup {
  const hidden =
    year >= unknownFrom
      ? "This account's documents in the app are outside your reach, and none of them is listed."
      : isHidden &&
        "Some of this account's documents in the app are counted in the months above but are not yours to open one by one."
  const note = hidden && html`<p class="sub">${hidden}</p>`
  return calls.length ? html`${callBars(calls)}${callTable(calls)}${note}` : html`<p>No calls in ${year}.</p>${note}`
}

export function wireCalls(): void {
  whenChanged(['drawn'], () => {
    const dealer = page.DEALERS.get(chosen.dealer ?? '')
    if (!dealer || !document.getElementById('callsBody')) return
    const known = kept.get(keyNow())
    if (known) drawCalls(callsOf(known, dealer, chosen.year))
    // Nobody waits for it: the report stands.
    else void loadCalls(dealer, chosen.year, page.WITH_TEST)
  })
}
