// The head of the report: its title, the way back up to all territories, how the year compares with the one before, and what can be chosen.
import { withCommas } from '../../session/index.ts'
import { $, draw, html, redraw, type Markup } from '../../theme/index.ts'
import { accountUrl } from '../accounts.ts'
import {
  activeMonths,
  inScope,
  isUnknown,
  monthsOf,
  partialWords,
  segOn,
  segPlural,
  segWords,
  soFar,
  spanWords,
  sumOfYearBefore,
  visitsOf,
} from '../figures.ts'
import { pct, pctCell, usd, usdBefore } from '../formats.ts'
import { groupOf } from '../groups/groups.ts'
import type { Report } from '../report.ts'
import { productName, segmentOf } from '../rows.ts'
import { chosen, isStorePage, page } from '../state.ts'
import { storeName } from '../view.ts'
import { markChosen, tile } from './frame.ts'

export function drawHead(report: Report): void {
  drawChoices()
  draw($('tiles'), tiles(report))
  drawPlace()
}

/** Draws the title, the path above it (from all territories down to what is shown), and the links to other pages. */
export function drawPlace(): void {
  $('title').textContent = title()
  $('everySheet').textContent = page.VIEW === 'store' ? `${storeName()} — ${title()}` : title()
  draw($('crumb'), crumb())
  drawLinks()
}

function drawChoices(): void {
  for (const id of ['metricSeg', 'yearPick']) $(id).hidden = false
  const segments = new Set([...page.DEALERS.values()].map(segmentOf))
  $('segSeg').hidden = page.VIEW !== 'report' || !!chosen.dealer || !!chosen.group || segments.size < 2
  markChosen('segSeg', chosen.segment ?? 'all')
  markChosen('metricSeg', chosen.metric)
  $('metricSeg').querySelector<HTMLButtonElement>('[value=revenue]')!.disabled = !page.SOLD.isRead
  redraw($('year'), html`${page.YEARS.map(year => html`<option value="${year}">${year}</option>`)}`)
  $<HTMLSelectElement>('year').value = String(chosen.year)
}

/** The figures at the head of the report, each with its name and an explanation. */
function tiles(report: Report): Markup {
  const { year, upto, figureName, cur, rows, isUnread, isUnreadBefore } = report
  const isPurchases = chosen.metric === 'purchases'
  /** The chosen figure in the months that are compared, and in the same months of the year before. */
  const ytd = soFar(cur, upto)
  const pytd = sumOfYearBefore(year, upto)
  /** The sum of the figure that isn't chosen: reported sales beside purchases, or the other way round. */
  const otherFigure = soFar(monthsOf(year, inScope, isPurchases ? 'revenue' : 'purchases'), upto)
  const name = `${figureName} ${year}${upto < 12 ? ' to date' : ''}`
  const monthsWords = spanWords(upto)
  // Whether a tile shows a dash, because unread documents would add to its figure. If no documents could be read at all, the part from the old
  // runsheets is shown, and marked as such.
  const isHidden = (figure: number, isPart = isUnread) => isPart && (page.LIVE.isRead || !figure)
  const unreadWords = page.LIVE.isRead ? 'not open to your login' : `not read: ${page.LIVE.error}`
  const runsheetsAloneWords = isUnread && !page.LIVE.isRead ? ', the runsheets alone' : ''
  /** A tile with purchases, or a dash if they are unknown. */
  const invoiced = (key: string, figure: number, line: string) =>
    isHidden(figure) ? tile(key, '—', unreadWords) : tile(key, usd(figure), `${line}${runsheetsAloneWords}`)
  const callCount = visitsOf(year, inScope)
  /** Whether some months that are over have not been reported by enough dealers yet. */
  const areReportsLate = upto < activeMonths(year, 'purchases')
  const leftOutWords = areReportsLate ? ' · later months not reported' : partialWords(year, upto)
  const appWords = page.LIVE.calls ? ' and calls in the app' : ''
  return html`${[
    isPurchases
      ? invoiced(name, ytd, `${monthsWords}${leftOutWords} · invoiced by V&O`)
      : tile(name, ytd || upto ? usd(ytd) : '—', `${monthsWords}${leftOutWords} · rep-reported guide`),
    tile(
      `Same months ${year - 1}`,
      isPurchases && (isHidden(pytd, isUnreadBefore) || (isUnread && !pytd)) ? '—' : usdBefore(pytd, upto),
      upto ? 'the comparison that is fair to a part year' : 'nothing to compare yet',
    ),
    tile(
      'Year on year',
      isUnknown(report) ? '—' : pctCell(pct(ytd, pytd)),
      `${figureName.toLowerCase()}, ${monthsWords}`,
    ),
    isPurchases
      ? tile(
          'Revenue guide',
          otherFigure ? usd(otherFigure) : page.SOLD.isRead || page.SOLD.error !== null ? '—' : '…',
          'what the dealer reported selling',
        )
      : invoiced('Purchases', otherFigure, `what V&O invoiced${areReportsLate ? `, ${monthsWords}` : ''}`),
    isHidden(callCount)
      ? tile('Calls', '—', unreadWords)
      : tile('Calls', withCommas(callCount), `visits on the cards${appWords}, ${year}`),
    whoTile(rows.length),
  ]}`
}

const everywhereWords = (): string => (page.EVERYWHERE ? 'every territory' : 'your territories')

/** The tile that says whom the figures are about. `count`: how many dealers there are. */
function whoTile(count: number): Markup {
  const dealer = page.DEALERS.get(chosen.dealer ?? '')
  const where = chosen.terr ? `territory ${chosen.terr}` : everywhereWords()
  if (dealer) return tile(segmentOf(dealer) === 'independent' ? 'Shop' : 'Dealer', dealer.name, where)
  return page.VIEW === 'stores'
    ? tile('Stores', String(count), `with card history, of ${page.STORES.length} you oversee`)
    : tile(segWords().title, withCommas(count), where)
}

const groupName = (): string => groupOf(chosen.group)?.name ?? ''
const productShown = (): string => productName(chosen.product!, page.SALES)

/** What the report is about: a dealer, a territory, a group, or everything. */
function rungName(): string {
  if (chosen.dealer) return page.DEALERS.get(chosen.dealer)!.name
  if (chosen.terr) return `territory ${chosen.terr}`
  return chosen.group ? `group ${groupName()}` : everywhereWords()
}

function title(): string {
  if (page.VIEW === 'report') {
    const product = chosen.product ? `${productShown()} at ` : ''
    return `Dashboard — ${product}${segOn() ? `${segPlural()} in ` : ''}${rungName()}`
  }
  const ownTitle = {
    rep: `Revenue reporting — ${storeName()}`,
    store: 'Your KX Program',
    stores: 'Your KX Program — all your stores',
  }[page.VIEW]
  return chosen.product ? `${ownTitle} — ${productShown()}` : ownTitle
}

/** What the people of a store call their store. */
const myWord = (): string =>
  segmentOf(page.DEALERS.get(page.MINE ?? '')) === 'independent' ? 'Your shop' : 'Your dealership'

function crumb(): Markup {
  const stepButton = (to: string, words: string) => html`<button type="button" data-up="${to}">${words}</button>`
  const product = chosen.product && html` › ${productShown()}`
  if (page.VIEW === 'stores') return html`${stepButton('', 'Your stores')}${product}`
  if (isStorePage()) return html`${stepButton('', myWord())}${product}`
  return html`<a href="app.html">Home</a> › ${stepButton('all', page.EVERYWHERE ? 'All territories' : 'Your territories')}
    ${segOn() && html` <span class="pill">${segWords().title}</span>`}
    ${chosen.group && html` › ${stepButton('group', groupName())}`} ${chosen.terr && html` › ${stepButton('terr', chosen.terr)}`}
    ${chosen.dealer && html` › ${stepButton('dealer', page.DEALERS.get(chosen.dealer)!.name)}`}${product}`
}

/** Draws the button “Back”, and the link to the dealer's account. */
function drawLinks(): void {
  /** Whether “Back” leads to the account's own page. */
  const isToAccount = page.VIEW === 'rep' && !chosen.product
  $('backUp').hidden = !isToAccount && (page.VIEW === 'report' || !chosen.product)
  $('backUp').textContent = isToAccount ? '‹ Back to the account' : '‹ Back'
  $('backUp').title = isToAccount ? `Back to ${storeName()}` : "Back to your dealership's own page"
  const account = page.VIEW === 'report' ? accountUrl(page.DEALERS.get(chosen.dealer ?? '')) : null
  const openAccountLink = $<HTMLAnchorElement>('openAccount')
  openAccountLink.hidden = !account
  if (account) openAccountLink.href = account
}
