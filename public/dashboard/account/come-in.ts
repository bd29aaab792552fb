// The Sales Tracker of one account: the same weeks and figures as for a territory, and some that only make sense for one store.
import { newest, planAhead, readTerritories, startLater, waitBriefly } from '../../page/index.ts'
import { RN_WEEK_END_ERROR, rnNav, rnReturnUrl, type Profile } from '../../session/index.ts'
import { everyWeeks, $, assign, draw, html, rnLoading } from '../../theme/index.ts'
import { chosenWeeks, followSpan } from '../load.ts'
import { page } from '../state.ts'
import { drawAccount } from './draw.ts'
import { readAccount, readFigures } from './read.ts'

/** The settings of one account, with the name of its price list. */
type Settings = NonNullable<Awaited<ReturnType<typeof readAccount>>[1]['data']>

export async function openAccount(id: string, me: Partial<Profile>, weekEnd: Promise<unknown>): Promise<void> {
  const [[accountAnswer, settings], territories] = await Promise.all([readAccount(id), readTerritories(), weekEnd])
  // If the backend refuses the request, there is no such account. After any other error nobody knows, and the page tries again.
  if (accountAnswer.error && (!accountAnswer.status || accountAnswer.status >= 500))
    return startLater('this account', accountAnswer.error.message)
  const account = accountAnswer.data
  page.TERRS = territories.data ?? []
  page.TERR = page.TERRS.find(territory => territory.id === account?.territory_id) ?? null
  rnNav('dashboard.html', me.role, page.TERR?.id, me.territory_id)
  $('toHistory').hidden = true
  if (!account) {
    $('spanBox').hidden = true
    $('sub').textContent = 'No account with that id is visible from this login.'
    return
  }
  if (RN_WEEK_END_ERROR) return startLater('on which day the week ends', RN_WEEK_END_ERROR)
  drawHead(account, settings.data)
  if (settings.error) $('sub').textContent = `Could not read how this account is set up: ${settings.error.message}`

  /** Reads and draws the weeks that are chosen on the page. */
  const load = newest(
    async () => {
      const weeks = chosenWeeks()
      rnLoading(true)
      $('period').ariaBusy = 'true'
      // The figures name the account's next planned call, so the territory's calls are planned ahead first.
      if (account.territory_id) await waitBriefly(planAhead(account.territory_id))
      const figures = await readFigures(id, weeks).finally(() => rnLoading(false))
      return { weeks, figures }
    },
    ({ weeks, figures }) => {
      $('period').ariaBusy = 'false'
      if (typeof figures === 'string') {
        draw(
          $('account'),
          html`<section class="card"><p class="msg">Could not read this account: ${figures}</p></section>`,
        )
        return false
      }
      assign(page, {
        WEEKS: weeks,
        CARDS: figures.cards,
        CARD_ERR: figures.cardError,
        OEM_ERR: figures.slipError,
      })
      drawAccount(account, figures)
      return page.CARD_ERR === null && page.OEM_ERR === null
    },
  )
  followSpan(load)
  await load()
}

function drawHead(
  { id, name, territory_id }: { id: string; name: string; territory_id: string | null },
  settings: Settings | null,
): void {
  /** The territory that the account is on; null if it is on none. */
  const { TERR } = page
  /** Where the store's name leads in the breadcrumbs at the top of the page. */
  const back = rnReturnUrl() ?? `accounts.html?t=${territory_id ?? ''}&a=${id}`
  draw(
    $('crumb'),
    html`<a href="app.html">Home</a> ›
    ${TERR && html`<a href="dashboard.html?t=${TERR.id}">Territory ${TERR.name}</a> › `}<a href="${back}">${name}</a> › Sales Tracker`,
  )
  $('title').textContent = name
  const { account_no, terms, is_delivery, call_frequency_weeks, internal_kind, rn_price_lists } = settings ?? {}
  /** What the line below the name says of the account. */
  const facts = [
    account_no && `#${account_no}`,
    TERR && `territory ${TERR.name}`,
    rn_price_lists?.name,
    terms,
    is_delivery && 'delivered',
    call_frequency_weeks && `called ${everyWeeks(call_frequency_weeks)}`,
    internal_kind && `throw-away (${internal_kind}) — not revenue`,
  ]
  $('sub').textContent = facts.filter(Boolean).join(' · ') || 'No settings on this account yet.'
}
