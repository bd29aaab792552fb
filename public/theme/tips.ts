// Shows an element's `title` after a tap, since a finger can't hover.
import { layerOf } from './dialog.ts'
import { element, html } from './html.ts'
import { device } from './storage.ts'

/** A tap on one of these already does something else, so it shows no tip. */
const pressable =
  'a, button, input, select, textarea, summary, label, tr.click, .tile, [data-go], [data-org], [data-rn-case]'
/** Boxes whose `title` is a remark on what they hold. */
const boxWithNote = ':is(input, select, textarea):is(.pending, .shopedit, .odd, [data-fact])[title]'

/** The tip that shows now (`box`), and the element that it belongs to (`target`). */
let tip: { box: HTMLElement; target: HTMLElement; isOfBox: boolean; timer: number } | null = null

function hideTip(): void {
  if (!tip) return
  clearTimeout(tip.timer)
  tip.box.remove()
  tip = null
}

function show(target: HTMLElement, isOfBox: boolean): void {
  hideTip()
  const box = element(html`<div class="rnTip noprint" role="tooltip">${target.title.trim()}</div>`)
  layerOf(target).append(box)
  tip = { box, target, isOfBox, timer: window.setTimeout(hideTip, isOfBox ? 12_000 : 7000) }
  place()
}

/** Puts the tip below its element. The tip of a box in use (`isOfBox`) goes above it, clear of the keypad, where there is room. */
function place(): void {
  if (!tip) return
  const { box, target, isOfBox } = tip
  const { left, top, bottom } = target.getBoundingClientRect()
  const { width, height } = box.getBoundingClientRect()
  box.style.left = `${Math.max(8, Math.min(left, innerWidth - width - 8))}px`
  box.style.top = `${isOfBox && top > height + 14 ? top - height - 8 : bottom + 8}px`
}

function onTap(event: MouseEvent): void {
  const target = event.target as Element
  // The tap that gave a box the focus also ends in a click on it, which must not close the tip.
  if (tip?.isOfBox && tip.target === target) return
  /** The element whose tip showed before this tap. */
  const last = tip?.target
  const isInside = tip?.box.contains(target)
  hideTip()
  if (isInside) return
  const titled = target.closest<HTMLElement>('[title]')
  if (
    !titled?.title.trim() ||
    titled === last ||
    target.closest(pressable) ||
    getComputedStyle(titled).cursor === 'pointer'
  )
    return
  show(titled, false)
}

export function setUpTips(): void {
  const setting = device.read('rn.tips')
  /** Whether the device has a touch screen. */
  const touched = matchMedia('(hover: none), (pointer: coarse)').matches
  if (setting === 'off' || (setting !== 'on' && !touched)) return
  document.documentElement.classList.add('rnTips')
  document.addEventListener('click', onTap, true)
  document.addEventListener('focusin', event => {
    const box = event.target as HTMLElement
    if (box.matches(boxWithNote) && box.title.trim()) show(box, true)
  })
  document.addEventListener('focusout', event => {
    if (tip?.isOfBox && event.target === tip.target) hideTip()
  })
  addEventListener('scroll', () => (tip?.isOfBox ? place() : hideTip()), true)
}
