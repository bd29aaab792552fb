// A list that is no wider than its card needs no scroller of its own, which would take its headings along when the page is scrolled.
const fit: ResizeObserverCallback = changes => {
  for (const { target } of changes) {
    const isBox = getComputedStyle(target).maxHeight !== 'none'
    target.classList.toggle('whole', !isBox && target.scrollWidth <= target.clientWidth)
  }
}
let sizes: ResizeObserver | undefined

/** Lets the headings of this table stay in sight for as long as it isn't pushed sideways. */
export function keepInSight(head: Element): void {
  const scroller = head.parentElement!.parentElement
  if (scroller?.matches('.card .scroll')) (sizes ??= new ResizeObserver(fit)).observe(scroller)
}
