// The header's tabs and who is signed in, handed from page to page: a new page shows them from its first frame.
import { parsed, tab } from './storage.ts'

/** The header's markup as the page before had it: its tabs (`nav`), and who is signed in (`who`). */
interface CarriedHeader {
  nav: string
  who: string
  /** When the page before was left. */
  t: number
}

export function highlightTab(bar: Element, isOn: (link: HTMLAnchorElement) => boolean): void {
  for (const link of bar.querySelectorAll('a')) {
    const on = isOn(link)
    link.classList.toggle('on', on)
    if (on) link.setAttribute('aria-current', 'page')
    else link.removeAttribute('aria-current')
  }
}

const theBar = () => document.querySelector<HTMLElement>('header nav')
/** The place in the header that says who is signed in. */
const theWho = () => document.getElementById('who')

/** The elements in the markup of another page's header. All texts in it were escaped when that page drew them. */
const nodesOf = (markup: string) => [...new DOMParser().parseFromString(markup, 'text/html').body.childNodes]

/** Shows the previous page's header until this page has drawn its own. */
function fillHeader(): void {
  const carriedHeader = parsed<CarriedHeader>(tab.read('rn.hdr'))
  if (!carriedHeader || !(Date.now() - carriedHeader.t <= 60_000)) return
  const bar = theBar()
  if (bar && !bar.querySelector('a')) {
    bar.replaceChildren(...nodesOf(carriedHeader.nav))
    const page = location.pathname.split('/').at(-1) || 'app.html'
    highlightTab(bar, link => link.dataset.of === page)
  }
  const who = theWho()
  if (who && !who.hasChildNodes() && carriedHeader.who) who.replaceChildren(...nodesOf(carriedHeader.who))
}

/** On a narrow screen the tabs are a row that scrolls: the current one is moved into view. */
function scrollToLit(bar: HTMLElement): void {
  const lit = bar.querySelector<HTMLElement>('.on')
  if (lit) bar.scrollLeft = lit.offsetLeft - bar.offsetLeft - (bar.clientWidth - lit.offsetWidth) / 2
}

/** Sets `--head` for what stays in place below the header: the header's height, or 0 where it scrolls away itself. */
function measureHeader(header: HTMLElement): void {
  const stays = getComputedStyle(header).position === 'sticky'
  document.documentElement.style.setProperty('--head', `${stays ? header.offsetHeight : 0}px`)
}

export function setUpHeader(): void {
  fillHeader()
  const bar = theBar()
  if (bar) {
    scrollToLit(bar)
    new MutationObserver(() => scrollToLit(bar)).observe(bar, { childList: true })
  }
  const header = document.querySelector<HTMLElement>('body > header')
  if (header) new ResizeObserver(() => measureHeader(header)).observe(header)
  addEventListener('pagehide', () => {
    const bar = theBar()
    if (bar?.querySelector('a'))
      tab.write(
        'rn.hdr',
        JSON.stringify({ nav: bar.innerHTML, who: theWho()?.innerHTML ?? '', t: Date.now() } satisfies CarriedHeader),
      )
  })
}
