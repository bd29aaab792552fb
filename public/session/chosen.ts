// Lists that act as soon as an option is chosen, such as “Showing”, which loads the page with another territory.
import { element, html } from '../theme/index.ts'

/**
 * Calls `act` when an option was chosen in one of the `lists` (a CSS selector) in `host`. Arrow keys and letters change a closed list to every option on
 * the way, so what they choose counts only at Enter, or once the list is left.
 */
export function onChosen(host: HTMLElement, lists: string, act: (list: HTMLSelectElement) => unknown): void {
  /** Whether the browser is handling a key. A change comes in that moment only if the list is closed. */
  let isAtKey = false
  /** The list in which somebody has chosen an option that doesn't count yet. */
  let pending: EventTarget | null = null
  const noteKey = () => {
    isAtKey = true
    setTimeout(() => {
      isAtKey = false
    })
  }
  const take = ({ target }: Event) => {
    if (target !== pending) return
    pending = null
    act(target as HTMLSelectElement)
  }
  host.addEventListener('keydown', event => {
    noteKey()
    if (event.key !== 'Enter' || event.target !== pending) return
    // Otherwise, Enter would open the list.
    event.preventDefault()
    take(event)
  })
  host.addEventListener('keypress', noteKey)
  host.addEventListener('focusout', take)
  host.addEventListener('change', event => {
    if (!(event.target as Element).matches(lists)) return
    pending = event.target
    if (!isAtKey) take(event)
  })
}

/**
 * Makes a list lead to another page: to the address that `addressOf` answers for the chosen option. It does so by a link, because pages ask about unsaved
 * work before they follow one. The person may stay, or come back, so the list goes on naming what the page shows.
 */
export function leadsOn(list: HTMLSelectElement, addressOf: (value: string) => string): void {
  onChosen(list, 'select', () => {
    const [chosen] = list.selectedOptions
    if (!chosen || chosen.defaultSelected) return
    const link = element(html`<a href="${addressOf(chosen.value)}" hidden></a>`)
    for (const option of list.options) option.selected = option.defaultSelected
    document.body.append(link)
    link.click()
    link.remove()
  })
}
