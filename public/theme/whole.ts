// A list that fits into its card gets the class `whole`, and no scroller of its own: inside a scroller, its headings would scroll away with the page.
const markIfWhole: ResizeObserverCallback = changes => {
  for (const { target } of changes) {
    const isBox = getComputedStyle(target).maxHeight !== 'none'
    target.classList.toggle('whole', !isBox && target.scrollWidth <= target.clientWidth)
  }
}
let sizeObserver: ResizeObserver | undefined

/** Lets the headings of this table stay in sight for as long as it isn't pushed sideways. */
export function keepInSight(head: Element): void {
  const scroller = head.parentElement!.parentElement
  if (scroller?.matches('.card .scroll')) (sizeObserver ??= new ResizeObserver(markIfWhole)).observe(scroller)
}
