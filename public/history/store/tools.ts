// The cards on a store's own page with what the distributor writes to its stores, and with a link to Servatra.
import { client, newest } from '../../page/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'

/** The ids of the two cards on the page that show what the distributor writes. */
const slots = ['newsletter', 'feature']

const readCards = async () =>
  client.from('rn_shop_cards').select('slot, title, body, link_url, link_label').in('slot', slots)
/** A text of the distributor for its stores, perhaps with a link. */
type Card = NonNullable<Awaited<ReturnType<typeof readCards>>['data']>[number]

const comingSoon = html`<p class="muted">Coming soon.</p>`

function cardHtml({ title, body, link_url, link_label }: Card): Markup {
  // Only a web address becomes a link: anything else could be a script.
  const isLink = /^https?:\/\//i.test(link_url ?? '')
  return html`${title && html`<h3>${title}</h3>`}${body && html`<p class="lines">${body}</p>`}${
    isLink &&
    html`<a class="btn" href="${link_url}" target="_blank" rel="noopener noreferrer">${link_label || 'Read more'}</a>`
  }`
}

export const loadTools = newest(readCards, ({ data, error }) => {
  for (const slot of slots) {
    const card = data?.find(one => one.slot === slot && (one.title || one.body))
    draw($(slot).querySelector('div')!, card ? cardHtml(card) : comingSoon)
  }
  const servatraUrl = window.RN_SERVATRA_URL
  if (servatraUrl) draw($('servatra'), html`<a class="btn" href="${servatraUrl}">Open Servatra</a>`)
  return !error
})
