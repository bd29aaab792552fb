// Chooses which of its four views the page opens on, and draws the parts that stay the same in each: titles, links and choices.
import { client, isOfStore, startLater } from '../page/index.ts'
import { leadsOn, rnCanWork, rnNav, rnParam, type Profile } from '../session/index.ts'
import { $, assign, draw, html, type Markup } from '../theme/index.ts'
import { chosen, isStorePage, nothingChosen, nothingRead, page } from './state.ts'

/** Clears all that was read and drawn for the person who was signed in before. */
export function clearView(): void {
  assign(chosen, nothingChosen())
  assign(page, nothingRead())
  $('title').textContent = 'Dashboard'
  for (const id of ['crumb', 'tiles', 'body', 'cproMsg', 'shopMsg']) $(id).replaceChildren()
  for (const id of ['metricSeg', 'segSeg', 'yearPick', 'storePick', 'openAccount', 'backUp', 'liveNote', 'groupsOpen'])
    $(id).hidden = true
  for (const id of ['groupPanel', 'cproCard', 'rrReport', 'rrProduct', 'shopCard', 'tools']) $(id).hidden = true
}

/** Chooses the view by the person's role and the address. Answers whether there is anything for them to see. */
export async function settleView(me: Partial<Profile>): Promise<boolean> {
  /** The account that the address names; null for people who work at a store, because another parameter names theirs. */
  const account = isOfStore(me.role) ? null : rnParam('a')
  if (account) {
    const { data, error, status } = await client.from('accounts').select('id, name').eq('id', account).maybeSingle()
    const isWorking = rnCanWork(me.role)
    // A status of 400 means that the address names no account at all: trying again would not help.
    if (error && status !== 400) startLater('the account', error.message)
    else if (!data) say('That account is not one you can see.')
    else if (!isWorking) say(`Your login can't see what ${data.name} sells.`)
    if (!data || !isWorking) return false
    assign(page, { VIEW: 'rep', STORE: account, STORES: [data] })
  } else if (isOfStore(me.role)) {
    const { data, error } = await client.from('accounts').select('id, name').order('name')
    if (error) {
      startLater('your stores', error.message)
      return false
    }
    page.STORES = data
    const wanted = rnParam('s')
    if (data.length > 1 && (!wanted || wanted === 'all')) {
      page.VIEW = 'stores'
    } else {
      page.VIEW = 'store'
      page.STORE = data.find(({ id }) => id === wanted)?.id ?? me.dealer_id ?? null
      page.HOME = !!page.STORE && page.STORE === me.dealer_id
    }
  }
  return true
}

/** Shows words in place of the report. */
export const say = (words: Markup | string): void => draw($('body'), html`<p class="card">${words}</p>`)

export const storeName = (): string => page.STORES.find(({ id }) => id === page.STORE)?.name ?? ''

/** The sentence below the title, by view. */
const subtitles = {
  report:
    'What each dealer bought from V&O on every call, off the old runsheets and invoices, with what the dealer reported selling beside it as a guide.',
  rep: "What this store sold off its shelf between our counts, at its own prices, and its pricing as the store sees it. Read-only here: pricing is set on the account's Products / Pricing card, and the customer-pay RO count is the store's to type on its own dashboard.",
  store:
    'What your store bought from V&O and what it reported selling, this year against the same months of last, month by month.',
  stores:
    'Every store you oversee, this year against the same months of last. Tap a store for its own Revenue Report and pricing.',
}

export function drawNav({ role, territory_id }: Partial<Profile>): void {
  // People who work at a store have no other page than this one and Help.
  if (isOfStore(role)) draw(document.querySelector('nav')!, html`<a href="help.html">Help</a>`)
  else rnNav('dashboard.html', role, null, territory_id)
}

/** Draws what stays the same as long as the page is open. */
export function drawView({ role, dealer_id }: Partial<Profile>): void {
  const isOneStore = isStorePage()
  // In the report, Back leads to the top of the page. On a store's page it leads to where the reader had scrolled.
  history.scrollRestoration = page.VIEW === 'report' ? 'manual' : 'auto'
  // The page of one store begins with what the store sold, the other views with what was invoiced.
  chosen.metric = isOneStore ? 'revenue' : 'purchases'
  $('titleSub').textContent = subtitles[page.VIEW]
  $('cproCard').hidden = $('shopCard').hidden = !isOneStore || !page.STORE
  $('tools').hidden = !isOfStore(role)
  assign($<HTMLButtonElement>('groupsOpen'), { hidden: page.VIEW !== 'report', disabled: true })
  if (page.VIEW === 'rep') document.title = `Revenue reporting — ${storeName()}`
  $('storePick').hidden = !isOfStore(role) || page.STORES.length < 2
  const option = (value: string, label: string) =>
    html`<option value="${value}"${value === (page.STORE ?? 'all') && html` selected`}>${label}</option>`
  draw(
    $('store'),
    html`${option('all', 'All your stores')}${page.STORES.map(({ id, name }) =>
      option(id, id === dealer_id ? `${name} (your store)` : name),
    )}`,
  )
}

export function wireView(): void {
  leadsOn($<HTMLSelectElement>('store'), store => {
    const address = new URL(location.href)
    address.searchParams.set('s', store)
    address.searchParams.delete('sp')
    return address.href
  })
}
