// Makes the rows of a long list invisible (clips them) while they are far from the window. Browsers keep about three windows' worth of rows ready to
// show, and look at all their boxes again at every key, but they leave out clipped rows. Such a row keeps its place, and Tab, search and printing
// still find it.

/** So many rows just outside of the window aren't clipped (made invisible) either. Otherwise a finger that scrolls would meet empty rows. */
const rowsBeyond = 8

/**
 * Makes the rows of a list invisible while they are far from the window, to spare the browser work. Call it with the new rows each time the list was
 * drawn.
 */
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
      const isFar = i < first - rowsBeyond || i > last + rowsBeyond
      if (row.classList.contains('far') === isFar) continue
      row.classList.toggle('far', isFar)
      if (isFar) watcher.unobserve(row)
      else watcher.observe(row)
    }
  })
  for (const row of rows) watcher.observe(row)
}
