// The one bar that says what is not right with a page. It listens, and trusts no browser's word on being online.
import type { OutboxSummary } from '../data/index.ts'
import { addStyle, element, html, layAbove } from '../theme/index.ts'
import css from './bar.css?inline'
import { heldRemark, offlineRemark, sentRemark, staleRemark, type Remark } from './words.ts'

/** Nothing answers: what the screen shows instead. */
let offline: Remark | null = null
/** The application's files come from the worker's copy. */
let serverStale = false
/** Counts whatever a delayed repaint would have to give way to. */
let hideAt = 0
/** Counts the results painted: a repaint that began before one leaves it standing. */
let results = 0
/** How many there were when a repaint was last asked for. */
let since = 0
/** A repaint looks at what is held, and whether it has to look once more: every read of a page may ask for one. */
let isLooking = false
let looksAgain = false

function theBar(): HTMLElement {
  const made = document.getElementById('rnOffline')
  if (made) return made
  addStyle('rnOfflineCss', css)
  const bar = element(html`<div id="rnOffline" role="status" hidden></div>`)
  layAbove(bar)
  // Words wrap differently on a turned tablet, so the page follows the bar's own height.
  let height = 0
  new ResizeObserver(() => {
    const by = bar.offsetHeight - height
    height += by
    document.documentElement.style.setProperty('--rn-status', `${height}px`)
    holdPlace(by)
  }).observe(bar)
  return bar
}

/** The signal comes and goes while somebody counts: the box that they are about to press stays under the finger. */
function holdPlace(by: number): void {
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

/** Unsent work first, because it can be lost; then old data, which can be acted on; old files last. */
async function repaint(): Promise<void> {
  since = results
  looksAgain = true
  if (isLooking) return
  isLooking = true
  let held: OutboxSummary | undefined
  do {
    looksAgain = false
    held = await window.rnOutbox?.summary()
  } while (looksAgain)
  isLooking = false
  if (results !== since) return
  paint(held?.held ? heldRemark(held, !!offline) : (offline ?? (serverStale ? staleRemark : null)))
  // Work grows older, and a browser may have thrown it away: nobody tells.
  if (held?.held) repaintAfter(60_000)
}

/** Repaints after a while, unless something newer was said by then. */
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
    // The worker asks its server when a page opens; this one is open, and a new version may have been cut short.
    navigator.serviceWorker?.controller?.postMessage({ type: 'rn-sw-online' })
    // A patchy signal must not make the bar flicker.
    repaintAfter(1500)
  })
  window.addEventListener('rn-outbox-changed', () => void repaint())
  window.addEventListener('rn-outbox-sent', event => {
    const remark = sentRemark(event.detail, sent => window.rnSentWords?.(sent) ?? '')
    if (!remark) return
    results += 1
    hideAt += 1
    paint(remark)
    if (remark.tone === 'good') repaintAfter(6000)
  })
  hearWorker()
  // By then the page's other scripts have run, and a queue that outlived a reload is said at once.
  if (document.readyState === 'complete') void repaint()
  else document.addEventListener('DOMContentLoaded', () => void repaint())
}

function hearWorker(): void {
  const workers = navigator.serviceWorker as ServiceWorkerContainer | undefined
  workers?.addEventListener('message', event => {
    const type = (event.data as { type?: unknown } | null)?.type
    if (type !== 'rn-sw-stale' && type !== 'rn-sw-fresh') return
    serverStale = type === 'rn-sw-stale'
    void repaint()
  })
  // A page that came from the copy had no script yet to hear so.
  workers?.ready.then(
    ({ active }) => (workers.controller ?? active)?.postMessage({ type: 'rn-sw-status' }),
    () => {},
  )
}
