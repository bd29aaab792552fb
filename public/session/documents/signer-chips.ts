// Buttons under the box for the signer's name: one for each person of the store's parts department.
import { draw, html } from '../../theme/index.ts'
import { contains } from '../names.ts'

/** The buttons below a box for the signer's name: the names that they offer, and the function that draws them again. */
interface Chips {
  names: string[]
  redraw: () => void
}
/** The buttons with signers' names that were drawn so far, by the element that they are in. */
const wired = new WeakMap<HTMLElement, Chips>()

/** Draws the names as buttons: a press puts the name into the box. Once somebody types in the box, only names that match are left. */
export function rnSignerChips(host: HTMLElement | null, input: HTMLInputElement | null, names: string[]): void {
  if (!host || !input) return
  const knownChips = wired.get(host)
  if (knownChips) {
    knownChips.names = names
    return knownChips.redraw()
  }
  const chips: Chips = { names, redraw }
  wired.set(host, chips)
  host.classList.add('signers')
  host.addEventListener('click', event => {
    const button = (event.target as HTMLElement).closest<HTMLButtonElement>('.rnSigner')
    if (!button) return
    input.value = button.value
    input.dispatchEvent(new Event('input', { bubbles: true }))
  })
  input.addEventListener('input', redraw)
  redraw()

  function redraw(): void {
    const typed = input!.value.trim().toLowerCase()
    const shown = chips.names.filter(name => contains(name, typed))
    const isAnother = !!typed && shown.length > 0 && !shown.some(name => name.toLowerCase() === typed)
    const caption = !chips.names.length
      ? 'No parts people on this account yet — a name typed here is added to them.'
      : shown.length
        ? 'Tap a name:'
        : 'No parts person by that name — it is added when this is signed.'
    draw(
      host!,
      html`<span class="muted">${caption}</span>
      ${shown.map(name => html`<button type="button" class="btn sm rnSigner${name.toLowerCase() === typed ? ' on' : ''}" value="${name}" translate="no">${name}</button>`)}
      ${isAnother && html`<span class="muted">or the typed one is added as another person</span>`}`,
    )
  }
}
