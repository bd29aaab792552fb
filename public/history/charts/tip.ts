// The tooltips of charts. They say what a bar, a slice or a month stands for, beside the pointer or the finger.
import { $, draw, element, html } from '../../theme/index.ts'
import { changed, whenChanged } from '../changed.ts'
import { page } from '../state.ts'

/** In milliseconds: how long a tooltip stays after a tap, and how long the window must keep its new size before the charts are redrawn to fit it. */
const [tipTime, resizePause] = [2500, 250]

export function wireTips(): void {
  const tip = element(html`<div id="vizTip" class="noprint" aria-hidden="true"></div>`)
  document.body.append(tip)
  /** Until when the tooltip of a tap stays, in milliseconds since 1970. */
  let heldUntil = 0
  const hide = () => tip.classList.remove('on')

  function show(event: MouseEvent, source: HTMLElement | SVGElement): void {
    draw(tip, { markup: source.dataset.tip! })
    const { offsetWidth: width, offsetHeight: height } = tip
    const { clientX: x, clientY: y } = event
    const top = y + height + 22 > innerHeight ? y - height - 12 : y + 14
    tip.style.left = `${Math.max(6, Math.min(x + 14, innerWidth - width - 8))}px`
    tip.style.top = `${Math.max(6, top)}px`
    tip.classList.add('on')
  }
  const sourceOf = ({ target }: Event) =>
    target instanceof Element ? target.closest<HTMLElement | SVGElement>('#main [data-tip]') : null

  document.addEventListener('pointermove', event => {
    // A finger that moves is scrolling. Only a tap shows a tooltip.
    if (event.pointerType === 'touch' || Date.now() < heldUntil) return
    const source = sourceOf(event)
    if (source) show(event, source)
    else hide()
  })
  document.addEventListener('click', event => {
    const source = sourceOf(event)
    if (!source || source.closest('.click')) return
    show(event, source)
    heldUntil = Date.now() + tipTime
    setTimeout(() => Date.now() >= heldUntil && hide(), tipTime + 100)
  })
  document.addEventListener('scroll', hide, { capture: true, passive: true })
  whenChanged(['drawn'], hide)
  redrawOnResize()
}

/** Charts are drawn for the width of the page, and drawn again when that has changed. */
function redrawOnResize(): void {
  /** The page's width, in pixels, that the charts were drawn for. */
  let drawnFor = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  whenChanged(['drawn'], () => {
    drawnFor = $('main').clientWidth
  })
  addEventListener('resize', () => {
    clearTimeout(timer)
    timer = setTimeout(() => {
      const isResized = drawnFor && Math.abs($('main').clientWidth - drawnFor) > 40
      if (!isResized || !page.YEARS.length || document.querySelector('.card.rnScreen')) return
      const { scrollX, scrollY } = window
      void changed('report').then(() => scrollTo(scrollX, scrollY))
    }, resizePause)
  })
}
