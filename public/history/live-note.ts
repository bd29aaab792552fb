// The note under the figures: which of them come from the old runsheets, and which from this system's own documents.
import { rnIsAdmin, rnLevel, withCommas } from '../session/index.ts'
import { $, counted, draw, html, rnLoading, type Markup } from '../theme/index.ts'
import { whenChanged } from './changed.ts'
import { loadLive } from './load.ts'
import { page } from './state.ts'

/** Says which figures are from the old runsheets, and which from this system's own documents. */
function sourceWords(): Markup {
  /** How many calls are known from this system's own documents, why these could not be read, and whether they ever were. */
  const { calls, error, isRead } = page.LIVE
  if (error && !isRead)
    return html`<span class="gold"
      >The app's own invoices could not be read (${error}), so these figures are the runsheets alone.</span
    >`
  if (!calls)
    return html`These are the old runsheets. The app's completed invoices join them, account by account, after each
    account's last card visit — none yet outside proving mode.`
  const testNote = page.WITH_TEST && html`, <span class="gold">counting proving-mode test documents</span>`
  return html`Up to each account's last runsheet visit the figures are the cards; after it they are the app's completed
  invoices — ${withCommas(calls)} ${calls === 1 ? 'call' : 'calls'} so far${testNote}.
  Returns are not taken off these invoices.`
}

/** Says for how many dealers only the old runsheets count, because this login can't read their documents. */
function outOfReachWords(): Markup | null {
  const count = [...page.DEALERS.values()].filter(({ isFar }) => isFar).length
  if (!count) return null
  return html` <span class="gold"
    >Your login can't open ${counted(count, 'dealer')}. For ${count === 1 ? 'it' : 'them'}, the figures end with the old
    runsheets.</span
  >`
}

/** If this person sees the dealers of a single territory, says why the others are missing, and who can change that. */
function whyOneTerritory(): Markup | null {
  const territories = new Set([...page.DEALERS.values()].map(({ terr }) => terr))
  if (territories.size > 1 || page.EVERYWHERE || rnLevel(page.ME?.role) === 'distributor') return null
  return html` You see your own territory; a distributor admin can let your role see every territory (Users, "See every
  territory’s history").`
}

function drawNote(): void {
  const isAdmin = rnIsAdmin(page.ME?.role)
  $('liveNote').hidden = page.VIEW !== 'report' || (!page.YEARS.length && !isAdmin)
  const box = html` <label
    ><input type="checkbox" id="withTest"${page.WANTS_TEST && html` checked`}> count test documents</label
  >`
  const { error, isRead } = page.LIVE
  const failed = isRead && error && html` <span class="gold">They could not be read again: ${error}</span>`
  draw($('liveNote'), html`${sourceWords()}${isAdmin && box}${failed}${outOfReachWords()}${whyOneTerritory()}`)
}

export function wireLiveNote(): void {
  whenChanged(['report'], drawNote)
  $('liveNote').addEventListener('change', event => {
    rnLoading(true)
    void loadLive((event.target as HTMLInputElement).checked).finally(() => rnLoading(false))
  })
}
