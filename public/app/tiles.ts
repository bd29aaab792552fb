// A tile leads to another page or to a view of this one, and shows a figure from there.
import { draw, html, type Markup } from '../theme/index.ts'

export interface Tile {
  /** Names the tile, and the view that it opens. */
  key: string
  title: string
  text: string
  /** The text for somebody who sees only some territories. */
  textForSome?: string
  /** What the tile's badge says until there is a figure. */
  badge?: string
  /** The page that the tile opens. Without one it opens the view named by `key`. */
  to?: string
  /** Whether the tile can't be opened, because there is nothing to do there yet. */
  off?: boolean
}

/** Whether a badge has no figure in its words, and so nothing to report. */
const isIdle = (words: string | null = '') => !/\d/.test(words ?? '')

function tile({ key, title, text, badge, to, off }: Tile): Markup {
  const badgeHtml = html`<span class="badge${isIdle(badge) && ' idle'}">${badge}</span>`
  const inside = html`<b>${title}</b>${badgeHtml}<span class="about">${text}</span>`
  if (off) return html`<div class="tile off" data-go="${key}">${inside}</div>`
  return to
    ? html`<a class="tile" data-go="${key}" href="${to}">${inside}</a>`
    : html`<a class="tile orgGo" data-go="${key}" href="app.html?v=${key}">${inside}</a>`
}

export const drawTiles = (grid: Element, tiles: Tile[]): void => draw(grid, html`${tiles.map(tile)}`)

/** Answers a function that writes the badges of the tiles drawn now. Once the tiles are redrawn, it has no effect any more. */
export function badgeWriter(grid: Element): (key: string, words: Markup | string | undefined) => void {
  const tiles = [...grid.querySelectorAll<HTMLElement>('.tile')]
  // The badge of each tile, by the tile's key.
  const badges = new Map(tiles.map(of => [of.dataset.go, of.querySelector('.badge')!]))
  return (key, words) => {
    const badge = badges.get(key)
    if (!badge || words === undefined) return
    draw(badge, html`${words}`)
    badge.classList.toggle('idle', isIdle(badge.textContent))
  }
}
