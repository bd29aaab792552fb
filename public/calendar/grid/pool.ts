// The pool: the territory's stores, each a card that can be put on a day.
import { boxOf } from '../../page/index.ts'
import { $, device, html, type Markup } from '../../theme/index.ts'
import { nameOf, page, render } from '../state.ts'
import type { Account } from '../series/plan-changes.ts'
import { calledLabel, shortDay, shortWeekdayOf } from '../words.ts'
import { frequencyChip, nameLink } from './card.ts'
import { redraw } from './days.ts'
import { isHidden, matchesSearch, nextCalls, poolMembers } from './members.ts'

/** A store's card in the list of stores. `next`: the day of the store's next planned call. */
function poolCard({ id }: Account, next: string | undefined, today: string): Markup {
  return html`<div class="acct${next ? ' planned' : ''}" data-account="${id}">
    ${nameLink(id, id)}
    <p>${calledLabel(page.LASTVISIT.get(id), today)} · ${frequencyChip(id, 'no frequency')}</p>
    ${next && html`<p class="gold">on the calendar · ${shortWeekdayOf(next)} ${shortDay(next)}</p>`}
    <button type="button" id="hide-${id}" class="hider" data-account="${id}">${page.SHOW_HIDDEN ? 'Show in pool' : 'Hide'}</button>
  </div>`
}

export function drawPool(today: string): void {
  /** The day of each store's next planned call, by the store's id. */
  const next = nextCalls(page.CALLS, today)
  /** How many stores are hidden in the list of stores (the pool). */
  const hidden = page.ACCTS.filter(({ id }) => isHidden(page, id)).length
  $<HTMLSelectElement>('poolSort').value = page.POOL_SORT
  // The search may have hidden some cards. They are shown again first: with hidden cards in it, a list that has not changed would seem changed to
  // `redraw`, and be drawn anew.
  for (const card of $('poolList').querySelectorAll<HTMLElement>('[hidden]')) card.hidden = false
  redraw(
    $('poolList'),
    html`${poolMembers(page).map(account => poolCard(account, next.get(account.id), today))}${page.KNOWN && html`<p class="empty">Nothing here.</p>`}`,
  )
  filterPool()
  $('toggleHidden').textContent = page.SHOW_HIDDEN ? 'Back to the pool' : 'Show hidden'
  $('hiddenCount').textContent = hidden ? ` ${hidden} hidden` : ''
}

/** Runs at every key in the search box. It hides cards and shows them again, because redrawing the list would hold up the typing. */
function filterPool(): void {
  const filter = boxOf('pq').value
  const cards = [...$('poolList').querySelectorAll<HTMLElement>('.acct')]
  for (const card of cards) card.hidden = !matchesSearch(nameOf(card.dataset.account!), filter)
  const none = $('poolList').querySelector<HTMLElement>('.empty')
  // Before the stores are read, the list has no line that says “Nothing here”.
  if (none) none.hidden = cards.some(card => !card.hidden)
}

export function wirePool(): void {
  const sort = $<HTMLSelectElement>('poolSort')
  sort.addEventListener('change', () => {
    page.POOL_SORT = sort.value === 'az' ? 'az' : 'last'
    device.write('rnPoolSort', page.POOL_SORT)
    void render()
  })
  $('pq').addEventListener('input', filterPool)
  $('toggleHidden').addEventListener('click', () => {
    page.SHOW_HIDDEN = !page.SHOW_HIDDEN
    void render()
  })
}
