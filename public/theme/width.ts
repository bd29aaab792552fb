// The page's column widens for a table that would otherwise scroll sideways while the window has room beside it.

/** Tables in one of these don't depend on the width of the page's column. */
const outsideColumn = '.modal, .rnSheetHost, .rnScreen'

/** How many pixels can't be seen of the table that is cut off the most. */
function shortfall(column: Element): number {
  /** For each table, how many pixels of it can't be seen. */
  const hidden = [...column.querySelectorAll('table')].map(table => {
    if (!table.getClientRects().length || table.closest(outsideColumn)) return 0
    for (let box = table.parentElement; box && box !== column; box = box.parentElement) {
      const { overflowX } = getComputedStyle(box)
      // In Safari, a table's box has `hidden` while its page slides in (`motion.ts`).
      const scrolls = /auto|scroll/.test(overflowX) || (overflowX === 'hidden' && box.matches('.scroll'))
      if (scrolls && box.scrollWidth > box.clientWidth) return box.scrollWidth - box.clientWidth
    }
    return 0
  })
  return Math.max(0, ...hidden)
}

function widenColumn(): void {
  const column = document.querySelector<HTMLElement>('.wrap')
  if (!column || matchMedia('print').matches) return
  column.style.maxWidth = ''
  /** The usual width of the page's column. */
  const base = parseFloat(getComputedStyle(column).maxWidth)
  if (!base || innerWidth <= base + 40) return
  // A table that takes only part of the column gets only part of what the column gains. So the rest is added in a second pass.
  for (let width = base, pass = 0; pass < 2; pass++) {
    const missing = shortfall(column)
    if (missing <= 1) return
    width += missing + 2
    column.style.maxWidth = `${width}px`
  }
}

export function setUpWidth(): void {
  let timer: number | undefined
  const widenSoon = () => {
    clearTimeout(timer)
    timer = window.setTimeout(widenColumn, 120)
  }
  addEventListener('resize', widenSoon)
  new MutationObserver(widenSoon).observe(document.querySelector('.wrap') ?? document.body, {
    subtree: true,
    childList: true,
    attributeFilter: ['class', 'hidden'],
  })
  new MutationObserver(widenSoon).observe(document.body, { attributeFilter: ['class'] })
  widenSoon()
}
