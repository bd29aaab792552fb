// The status bar: unsent work, no signal, old data. It goes by the application's own events, because browsers often claim to be online.
import type { OutboxSummary } from '../data/index.ts'
import { addStyle, element, html, showAboveAll } from '../theme/index.ts'
import css from './bar.css?inline'
import { heldRemark, offlineRemark, sentRemark, staleRemark, type Remark } from './words.ts'

/** What the status bar says while the backend doesn't answer; null while it does. */
let offline: Remark | null = null
/** Whether the application's files come from the service worker's copy, because their server doesn't answer. */
let serverStale = false
/**
 * A counter that goes up with each new remark of the status bar, and with each repaint that is planned. A planned repaint is dropped if the counter
 * has changed by then.
 */
let hideAt = 0
/** How often the status bar has said what became of sent work. A repaint that began before the latest of these messages leaves it on the screen. */
let resultCount = 0
/**
 * What `resultCount` was when a repaint was last asked for. If the bar has said since then what became of sent work, the repaint leaves that on the
 * screen.
 */
let resultCountBefore = 0
/** `isLooking`: a repaint is reading the held work. `looksAgain`: another repaint was asked for meanwhile, so the held work is read once more. */
let isLooking = false
let looksAgain = false

function theBar(): HTMLElement {
  const existingBar = document.getElementById('rnOffline')
  if (existingBar) return existingBar
  addStyle('rnOfflineCss', css)
  const bar = element(html`<div id="rnOffline" role="status" hidden></div>`)
  showAboveAll(bar)
  // When a tablet is turned, the bar's words wrap differently, and its height changes. The page always makes as much room as the bar needs.
  let height = 0
  new ResizeObserver(() => {
    const by = bar.offsetHeight - height
    height += by
    document.documentElement.style.setProperty('--rn-status', `${height}px`)
    holdPlace(by)
  }).observe(bar)
  return bar
}

/** Scrolls by as much as the status bar has grown, so that the box which somebody is about to press stays under the finger. */
function holdPlace(by: number): void {
  /** What scrolls: the card that fills the screen, or else the page. */
  const shown =
    document.querySelector('.card.rnScreen') ?? (document.querySelector('.view.on') && document.scrollingElement)
  if (shown) shown.scrollTop += by
}

function paint(remark: Remark | null): void {
  if (!remark && !document.getElementById('rnOffline')) return
  const bar = theBar()
  bar.hidden = !remark
  if (!remark || bar.textContent === remark.text) return
  bar.className = remark.tone
  bar.textContent = remark.text
}

/** Shows one remark in the status bar: unsent work first, because it can be lost; then old data, which somebody may act on; old files last. */
async function repaint(): Promise<void> {
  resultCountBefore = resultCount
  looksAgain = true
  if (isLooking) return
  isLooking = true
  let heldSummary: OutboxSummary | undefined
  do {
    looksAgain = false
    heldSummary = await window.rnOutbox?.summary()
  } while (looksAgain)
  isLooking = false
  if (resultCount !== resultCountBefore) return
  paint(heldSummary?.held ? heldRemark(heldSummary, !!offline) : (offline ?? (serverStale ? staleRemark : null)))
  // While work is held, the bar is repainted each minute: it says how old the work is, and the browser may delete the work without telling anybody.
  if (heldSummary?.held) repaintAfter(60_000)
}

/** Repaints the status bar after a while, unless it says something newer by then. */
function repaintAfter(ms: number): void {
  const mine = ++hideAt
  setTimeout(() => {
    if (mine === hideAt) void repaint()
  }, ms)
}

export function startBar(): void {
  window.addEventListener('rn-data-offline', event => {
    hideAt += 1
    offline = offlineRemark(event.detail)
    void repaint()
  })
  window.addEventListener('rn-data-online', () => {
    offline = null
    // The worker asks for a new version only when a page opens, and the lost signal may have cut that short. So it is told to ask again.
    navigator.serviceWorker?.controller?.postMessage({ type: 'rn-sw-online' })
    // The bar stays a little longer, so that it doesn't flicker when the signal is patchy.
    repaintAfter(1500)
  })
  window.addEventListener('rn-outbox-changed', () => void repaint())
  window.addEventListener('rn-outbox-sent', event => {
    const remark = sentRemark(event.detail, sent => window.rnSentWords?.(sent) ?? '')
    if (!remark) return
    resultCount += 1
    hideAt += 1
    paint(remark)
    if (remark.tone === 'good') repaintAfter(6000)
  })
  hearWorker()
  // After `DOMContentLoaded` the page's other scripts have run, so work that was held before a reload shows at once.
  if (document.readyState === 'complete') void repaint()
  else document.addEventListener('DOMContentLoaded', () => void repaint())
}

/** Learns from the service worker whether the application's files come from the server. */
function hearWorker(): void {
  const workers = navigator.serviceWorker as ServiceWorkerContainer | undefined
  workers?.addEventListener('message', event => {
    const type = (event.data as { type?: unknown } | null)?.type
    if (type !== 'rn-sw-stale' && type !== 'rn-sw-fresh') return
    serverStale = type === 'rn-sw-stale'
    void repaint()
  })
  // Asks the worker whether the server answers: the worker may have said so before this page had a script to hear it.
  workers?.ready.then(
    ({ active }) => (workers.controller ?? active)?.postMessage({ type: 'rn-sw-status' }),
    () => {},
  )
}
