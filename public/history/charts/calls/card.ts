// What a dealer bought on each call, as bars and as a list.
import { newest } from '../../../page/index.ts'
import { sum } from '../../../session/index.ts'
import { draw, html, type Markup } from '../../../theme/index.ts'
import { whenChanged } from '../../changed.ts'
import type { Report } from '../../report.ts'
import { card } from '../../rungs/frame.ts'
import { chosen, page, type Dealer } from '../../state.ts'
import { callBars } from './bars.ts'
import { readCalls, type Call } from './read.ts'
import { callTable } from './table.ts'

/** The calls that were read so far, by login, dealer and year (`keyNow`). After a failed reading, the next drawing reads them again. */
const callsRead = new Map<string, Call[]>()

export const callsCard = ({ year }: Report): Markup =>
  card(
    'hVisits',
    'Purchases by visit',
    `Every call in ${year}: what V&O invoiced on it, with the incentive worked in on top. Newest first in the table.`,
    html`<div id="visitsBody" class="reading">Reading the calls…</div>`,
  )

/** The key under which `callsRead` has the calls to show now. It names the login, because another one may read other documents. */
const keyNow = (): string => [page.ME?.id, chosen.dealer, chosen.year, page.WITH_TEST].join('|')

const loadCalls = newest(
  (_: string, dealer: Dealer, year: number, withTest: boolean) => readCalls(dealer, year, withTest),
  ({ data, error }, key, dealer, year) => {
    if (!error) callsRead.set(key, data)
    if (key === keyNow()) drawCalls(error ? html`The calls could not be read: ${error}` : callsHtml(data, dealer, year))
    return !error
  },
)

function drawCalls(content: Markup): void {
  const host = document.getElementById('visitsBody')
  if (!host) return
  host.classList.remove('reading')
  draw(host, content)
}

/** Whether the dealer's months count more calls than its list shows, because this login may not open all documents. */
function lacksCalls(calls: Call[], { key }: Dealer, year: number): boolean {
  const own = page.PURCHASES.filter(row => row.isLive && row.dealer === key && row.year === year)
  return sum(own.flatMap(({ visits }) => visits)) > calls.filter(({ documents }) => documents).length
}

function callsHtml(calls: Call[], dealer: Dealer, year: number): Markup {
  const { isFar, sheetsTo = 0 } = dealer
  /** Says that documents are missing in the list, because this login can't open them. */
  const hidden =
    isFar && year >= sheetsTo
      ? "Your login can't open this account's documents, so none are listed."
      : lacksCalls(calls, dealer, year) &&
        "Some of this account's documents in the app are counted in the months above but are not yours to open one by one."
  const note = hidden && html`<p class="sub">${hidden}</p>`
  return calls.length ? html`${callBars(calls)}${callTable(calls)}${note}` : html`<p>No calls in ${year}.</p>${note}`
}

export function wireCalls(): void {
  whenChanged(['drawn'], () => {
    const dealer = page.DEALERS.get(chosen.dealer ?? '')
    if (!dealer || !document.getElementById('visitsBody')) return
    const readBefore = callsRead.get(keyNow())
    if (readBefore) drawCalls(callsHtml(readBefore, dealer, chosen.year))
    // The report is on the page already and doesn't wait for the calls.
    else void loadCalls(keyNow(), dealer, chosen.year, page.WITH_TEST)
  })
}
