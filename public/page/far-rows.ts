// Clips the rows of a long list that are far from the window. Browsers keep about three windows' worth of rows ready, and look at all their boxes
// again at every key; clipped rows they leave out. Such a row keeps its place, and Tab, search and printing still find it.

/** How many rows above and below the visible ones are not clipped, for a finger that scrolls. */
const spare = 8

/** Clips the rows of a list that are far from the window. Call it with the new rows each time the list was drawn. */
export function clipFarRows(rows: HTMLElement[]): void {
  const inSight = new Set<Element>()
  const watcher = new IntersectionObserver(entries => {
    for (const { target, isIntersecting } of entries) {
      if (isIntersecting) inSight.add(target)
      else inSight.delete(target)
    }
    // After a jump in the list none of the watched rows is visible: then all rows are shown and watched again.
    const first = inSight.size ? rows.findIndex(row => inSight.has(row)) : 0
    const last = inSight.size ? rows.findLastIndex(row => inSight.has(row)) : rows.length
    for (const [i, row] of rows.entries()) {
      const isFar = i < first - spare || i > last + spare
      if (row.classList.contains('far') === isFar) continue
      row.classList.toggle('far', isFar)
      if (isFar) watcher.unobserve(row)
      else watcher.observe(row)
    }
  })
  for (const row of rows) watcher.observe(row)
}
