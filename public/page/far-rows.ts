// Of a long list the browser keeps three windows' worth of rows ready, and looks at all their boxes again for every key that is typed. What is
// clipped away it leaves out; it keeps its place, and whoever steps into it, searches it or prints it finds it.

/** So many rows more on either side of what shows, for a finger that scrolls. */
const spare = 8

/** Watches rows that were just drawn. A list that is drawn anew is watched anew. */
export function clipFarRows(rows: HTMLElement[]): void {
  const inSight = new Set<Element>()
  const watcher = new IntersectionObserver(entries => {
    for (const { target, isIntersecting } of entries) {
      if (isIntersecting) inSight.add(target)
      else inSight.delete(target)
    }
    // After a jump none of those that are not clipped shows: then all of them are asked.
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
