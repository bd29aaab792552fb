// A list that fits into its card gets the class `whole`, and no scroller of its own: inside a scroller, its headings would scroll away with the page.
const markIfWhole: ResizeObserverCallback = changes => {
  for (const { target } of changes) {
    const hasMaxHeight = getComputedStyle(target).maxHeight !== 'none'
    target.classList.toggle('whole', !hasMaxHeight && target.scrollWidth <= target.clientWidth)
  }
}
let sizeObserver: ResizeObserver | undefined

/** Keeps the headings of this table in sight while the page scrolls, as long as the table isn't too wide for its card. */
export function keepInSight(head: Element): void {
  const scroller = head.parentElement!.parentElement
  if (scroller?.matches('.card .scroll')) (sizeObserver ??= new ResizeObserver(markIfWhole)).observe(scroller)
}
