// The bar of tabs, and the choice of the territory that a page works on.
import { rnFetchAll, type Client } from '../../data/index.ts'
import { draw, element, html, redraw, type Markup } from '../../theme/index.ts'
import { leadsOn } from '../chosen.ts'
import { rnIsAdmin, rnLevel } from '../login/roles.ts'
import { rnViewUrl, type View } from './address.ts'
import { rnTabs, withTerritory } from './tabs.ts'

export interface Territory {
  id: string
  name: string
}

/** The id of a territory, or the name of a role; blank if there is none. */
type Id = string | null | undefined

/** Draws the tabs. `active`: the open page. `territory`: the one that the page shows. `homeTerritory`: the person's own. */
export function rnNav(active: string, role: Id, territory?: Id, homeTerritory?: Id): void {
  const bar = document.querySelector('nav')
  if (!bar) return
  const tabs = rnTabs(role, territory, homeTerritory)
  // Logins of the warehouse have only two tabs: on every page but Help the first one is lit.
  const page = tabs.length === 2 && active !== 'help.html' ? 'warehouse.html' : active
  redraw(
    bar,
    html`${tabs.map(
      ({ label, of, page: leadsTo, query }) =>
        html`<a href="${leadsTo}${query}" data-of="${of}"${lit(of === page)}>${label}</a>`,
    )}`,
  )
}

/** The attributes that highlight the tab of the open page. */
const lit = (on: boolean): Markup => (on ? html` class="on" aria-current="page"` : html``)

/** The territories, sorted by name. */
const byName = (territories: Territory[]) => [...territories].sort((a, b) => (a.name ?? '').localeCompare(b.name ?? ''))

/** Why nobody can tell which territory is meant. */
const reasons = {
  above: 'You are signed in above every territory, so there is no default that would be true.',
  loose:
    'Your login is not attached to a territory yet, so there is no default that would be true. If none of these is yours, ask your distributor admin to set your territory.',
  lost: 'The territory in this link does not exist.',
}
export type Reason = keyof typeof reasons

/** Covers the page with the question which territory it is about; a choice loads the page with it. */
export function rnPickTerritory(
  territories: Territory[],
  page: string,
  what = 'This screen belongs to a territory',
  reason: Reason = 'above',
): HTMLElement {
  const panel = element(html`
    <section id="rnTerrPick" aria-label="Which territory?"><div class="inner">
      <h1>Which territory?</h1>
      <p>${what} — pick one to work in. ${reasons[reason]}</p>
      ${
        territories.length
          ? html`<div class="choices">${byName(territories).map(
              ({ id, name }) => html`<a class="btn" href="${page}${withTerritory(id)}">Territory ${name}</a>`,
            )}</div>`
          : html`<p class="muted">No territories yet. ${reason === 'above' && html`<a href="app.html?v=orgterr">Create one first.</a>`}</p>`
      }
      <a href="app.html">← Back to the organization</a>
    </div></section>`)
  // The panel begins below the header, also when the status bar pushes the header down later.
  panel.style.top = `calc(${document.querySelector('header')?.offsetHeight ?? 0}px + var(--rn-status, 0px))`
  document.body.append(panel)
  // The panel covers the page. Otherwise, the Tab key would lead to boxes and buttons that nobody sees.
  const covered = document.querySelector('main')
  if (covered) covered.inert = true
  return panel
}

/**
 * The territories to offer to a login: those whose stores it can read. It isn't enough that a login can read a territory's name, because every login
 * can read all names.
 */
export async function rnMyTerritories<T extends Territory>(
  client: Client,
  territories: T[] | PromiseLike<T[]>,
  role: Id,
  homeTerritory: Id,
): Promise<T[]> {
  if (rnIsAdmin(role)) return [...(await territories)]
  const [all, { data }] = await Promise.all([
    territories,
    rnFetchAll(() => client.from('accounts').select('territory_id')),
  ])
  /** The ids of the territories whose stores the login can read. */
  const mine = new Set<Id>(data.map(account => account.territory_id))
  mine.add(homeTerritory)
  return all.filter(territory => mine.has(territory.id))
}

/**
 * Draws the list “Showing”, in which people who look after several territories choose one of them or all. `view`: what else that page's address names
 * of what shows here, such as the week.
 */
export function rnScopeControl(
  host: HTMLElement | null | undefined,
  page: string,
  territory: Id,
  territories: Territory[],
  role: Id,
  view: () => View = () => ({}),
): void {
  if (!host) return
  host.classList.toggle('hide', rnLevel(role) !== 'distributor')
  if (rnLevel(role) !== 'distributor') return
  const option = (value: string, label: string) =>
    html`<option value="${value}"${value === (territory ?? '') && html` selected`}>${label}</option>`
  draw(
    host,
    html`<label for="rnScope">Showing</label>
    <select id="rnScope" title="Which book this page is reporting on">
      ${option('', rnIsAdmin(role) ? 'Every territory' : 'Your territories')}${byName(territories).map(({ id, name }) => option(id, `Territory ${name}`))}
    </select>`,
  )
  leadsOn(host.querySelector('select')!, t => rnViewUrl({ t, ...view() }, page))
}
