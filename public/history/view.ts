// Which of its four views the page opens on, and what each has in its head.
import { client, isOfStore, startLater } from '../page/index.ts'
import { rnCanWork, rnNav, rnParam, type Profile } from '../session/index.ts'
import { $, assign, draw, html, type Markup } from '../theme/index.ts'
import { chosen, isStorePage, nothingChosen, nothingRead, page } from './state.ts'

/** Whoever was here before has left nothing. */
export function clearView(): void {
  assign(chosen, nothingChosen())
  assign(page, nothingRead())
  $('title').textContent = 'Dashboard'
  for (const id of ['crumb', 'tiles', 'body', 'cproMsg', 'shopMsg']) $(id).replaceChildren()
  for (const id of ['metricSeg', 'segSeg', 'yearPick', 'storePick', 'openAccount', 'backUp', 'liveNote', 'groupsOpen'])
    $(id).hidden = true
  for (const id of ['groupPanel', 'cproCard', 'rrReport', 'rrProduct', 'shopCard', 'tools']) $(id).hidden = true
}

/** Who comes in, and through which address, decides. Answers whether there is anything to see for them. */
export async function settleView(me: Partial<Profile>): Promise<boolean> {
  const account = isOfStore(me.role) ? null : rnParam('a')
  if (account) {
    const { data, error, status } = await client.from('accounts').select('id, name').eq('id', account).maybeSingle()
    const isWorking = rnCanWork(me.role)
    // An address can name what is no account at all, and will never be answered otherwise.
    if (error && status !== 400) startLater('the account', error.message)
    else if (!data) say('That account is not one you can see.')
    else if (!isWorking) say(`What ${data.name} sells is outside your reach.`)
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

/** In place of the report. */
export const say = (words: Markup | string): void => draw($('body'), html`<p class="card">${words}</p>`)

export const storeName = (): string => page.STORES.find(({ id }) => id === page.STORE)?.name ?? ''

const subs = {
  report:
    'What each dealer bought from V&O on every call, off the old runsheets and invoices, with what the dealer reported selling beside it as a guide.',
  rep: "What this store sold off its shelf between our counts, at its own prices, and its pricing as the store sees it. Read-only here: pricing is set on the account's Products / Pricing card, and the customer-pay RO count is the store's to type on its own dashboard.",
  store:
    'What your store bought from V&O and what it reported selling, this year against the same months of last, month by month.',
  stores:
    'Every store you oversee, this year against the same months of last. Tap a store for its own Revenue Report and pricing.',
}

export function drawNav({ role, territory_id }: Partial<Profile>): void {
  // The people of a store have this page alone.
  if (isOfStore(role)) draw(document.querySelector('nav')!, html`<a href="help.html">Help</a>`)
  else rnNav('dashboard.html', role, null, territory_id)
}

/** What stays as it is while the page lives. */
export function drawView({ role, dealer_id }: Partial<Profile>): void {
  const isAlone = isStorePage()
  // Every rung of the report begins at its top. On a store's own page Back leads to where one was.
  history.scrollRestoration = page.VIEW === 'report' ? 'manual' : 'auto'
  // What a store made is what its people are measured on. Whoever looks after many goes by what was invoiced.
  chosen.metric = isAlone ? 'revenue' : 'purchases'
  $('titleSub').textContent = subs[page.VIEW]
  $('cproCard').hidden = $('shopCard').hidden = !isAlone || !page.STORE
  $('tools').hidden = !isOfStore(role)
  $('groupsOpen').hidden = page.VIEW !== 'report'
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
  $('store').addEventListener('change', event => {
    const address = new URL(location.href)
    address.searchParams.set('s', (event.target as HTMLSelectElement).value)
    address.searchParams.delete('sp')
    location.assign(address)
  })
}
