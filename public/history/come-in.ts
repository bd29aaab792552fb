// Opens this page: reads what dealers bought and sold, as far as the signed-in person may see it, and chooses what the report begins with.
import type { Session } from '@supabase/supabase-js'
import { isOfStore } from '../page/index.ts'
import { rnParam, type Profile } from '../session/index.ts'
import { $, assign, html, type Markup } from '../theme/index.ts'
import { chooseByAddress, chooseProductAndGroup } from './address.ts'
import { changed } from './changed.ts'
import { chooseStores, loadGroups } from './groups/groups.ts'
import { loadHistory, loadLive, loadSales } from './load.ts'
import { drawPlace } from './rungs/head.ts'
import { defaultSegment } from './segment.ts'
import { chosen, isStorePage, page } from './state.ts'
import { loadTools } from './store/tools.ts'
import { forgetTyped } from './store/typed.ts'
import { clearView, drawNav, drawView, say, settleView } from './view.ts'

export async function comeIn(me: Partial<Profile>, session: Session): Promise<void> {
  clearView()
  forgetTyped()
  drawNav(me)
  // Whether sales are read before the first drawing: a store's page begins with them, and the address may name a product, or a dealer that has only
  // sales.
  const withSales = isOfStore(me.role) || ['a', 'p', 'd'].some(rnParam)
  const readingHistory = loadHistory(session.user.id, withSales)
  const readingGroups = isOfStore(me.role) ? null : loadGroups()
  if (!(await settleView(me))) return
  drawView(me)
  if (page.VIEW !== 'report') drawPlace()
  if (isOfStore(me.role)) void loadTools()
  if (isStorePage() && page.STORE) void changed('store')

  const { error, hasHistory } = await readingHistory
  await readingGroups
  if (error) {
    onceAnswered(me, () => comeIn(me, session))
    return say(`Could not read the history: ${error}`)
  }
  $<HTMLButtonElement>('groupsOpen').disabled = false
  await openReport(me, hasHistory)
  if (!page.SOLD.isRead) void loadSales(session.user.id)
}

/** Shows the report, or says why there is none. `hasHistory`: whether the distributor has any history. */
async function openReport(me: Partial<Profile>, hasHistory: boolean): Promise<void> {
  const isFound = page.YEARS.length > 0 && choose()
  if (!isFound && !page.LIVE.isRead) {
    // This system's own documents may have figures that the old runsheets lack. They could not be read, so they are read again as soon as the backend
    // answers.
    onceAnswered(me, () => loadLive(false).then(() => openReport(me, hasHistory)))
    return say(`Could not read the history: ${page.LIVE.error}`)
  }
  if (!page.YEARS.length) say(nothingLoadedWords(me, hasHistory))
  else if (!isFound) say(unmatchedWords())
  await changed('report')
}

/** Calls `act` as soon as the backend answers again, unless somebody else has signed in by then. */
function onceAnswered(me: Partial<Profile>, act: () => Promise<void>): void {
  addEventListener('rn-data-again', () => page.ME === me && void act(), { once: true })
}

/** Chooses what the report is first about: all stores of a login, one store, or what the address names. Answers false if the store has no history. */
function choose(): boolean {
  if (page.VIEW === 'stores') {
    chooseStores()
  } else if (isStorePage()) {
    const own = page.STORE && [...page.DEALERS.values()].find(({ account_id }) => account_id === page.STORE)
    if (!own) return false
    page.MINE = own.key
    chooseProductAndGroup()
    assign(chosen, { terr: own.terr, dealer: own.key })
  } else {
    chosen.segment = defaultSegment()
    chooseByAddress()
  }
  return true
}

function nothingLoadedWords({ role }: Partial<Profile>, hasHistory: boolean): Markup | string {
  if (isOfStore(role)) return 'No history is matched to your account yet.'
  if (hasHistory) return "Your login can't open any history."
  const loader = window.RN_HISTORY_LOADER
  return html`No history has been loaded.${loader && html` A distributor admin loads it from <code>${loader}</code>`}`
}

const unmatchedWords = (): string =>
  page.VIEW === 'rep'
    ? 'No history off the old runsheets is matched to this account yet; the Revenue Report and pricing above and below are live.'
    : 'No history is matched to your account yet.'
