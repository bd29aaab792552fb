// Shows an element's `title` after a tap, since a finger can't hover.
import { layerOf } from './dialog.ts'
import { element, html } from './html.ts'
import { device } from './storage.ts'

const busyAlready =
  'a, button, input, select, textarea, summary, label, tr.click, .tile, [data-go], [data-org], [data-rn-case]'
const factBox = ':is(input, select, textarea):is(.pending, .shopedit, .odd, [data-fact])[title]'

let tip: { box: HTMLElement; of: HTMLElement; isFact: boolean; timer: number } | null = null

function putAway(): void {
  if (!tip) return
  clearTimeout(tip.timer)
  tip.box.remove()
  tip = null
}

function show(of: HTMLElement, isFact: boolean): void {
  putAway()
  const box = element(html`<div class="rnTip noprint" role="tooltip">${of.title.trim()}</div>`)
  layerOf(of).append(box)
  tip = { box, of, isFact, timer: window.setTimeout(putAway, isFact ? 12_000 : 7000) }
  place()
}

/** Puts the tip below its element. The tip of a box in use (`isFact`) goes above it, clear of the keypad, where there is room. */
function place(): void {
  if (!tip) return
  const { box, of, isFact } = tip
  const { left, top, bottom } = of.getBoundingClientRect()
  const { width, height } = box.getBoundingClientRect()
  box.style.left = `${Math.max(8, Math.min(left, innerWidth - width - 8))}px`
  box.style.top = `${isFact && top > height + 14 ? top - height - 8 : bottom + 8}px`
}

function tapped(event: MouseEvent): void {
  const target = event.target as Element
  // The tap that gave a box the focus also ends in a click on it, which must not close the tip.
  if (tip?.isFact && tip.of === target) return
  const last = tip?.of
  const inside = tip?.box.contains(target)
  putAway()
  if (inside) return
  const of = target.closest<HTMLElement>('[title]')
  if (!of?.title.trim() || of === last || target.closest(busyAlready) || getComputedStyle(of).cursor === 'pointer')
    return
  show(of, false)
}

export function setUpTips(): void {
  const setting = device.read('rn.tips')
  const touched = matchMedia('(hover: none), (pointer: coarse)').matches
  if (setting === 'off' || (setting !== 'on' && !touched)) return
  document.documentElement.classList.add('rnTips')
  document.addEventListener('click', tapped, true)
  document.addEventListener('focusin', event => {
    const box = event.target as HTMLElement
    if (box.matches(factBox) && box.title.trim()) show(box, true)
  })
  document.addEventListener('focusout', event => {
    if (tip?.isFact && event.target === tip.of) putAway()
  })
  addEventListener('scroll', () => (tip?.isFact ? place() : putAway()), true)
}
