// All markup goes through this file: every value is escaped, and one function puts the result on the page.

/** Markup that `html` has made, and that can be drawn on the page. */
export interface Markup {
  readonly markup: string
}

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

export const esc = (value: unknown): string =>
  ((value ?? '') as string | number).toString().replace(/[&<>"']/g, sign => entities[sign]!)

const markupOf = (value: unknown): string => {
  if (Array.isArray(value)) return value.map(markupOf).join('')
  if (value === false) return ''
  return isMarkup(value) ? value.markup : esc(value)
}

// Only objects that `html` has made are markup. A record from the database that happens to have a field `markup` is text.
const made = new WeakSet<object>()
const isMarkup = (value: unknown): value is Markup => typeof value === 'object' && value !== null && made.has(value)

/** Markup from a template; values are text unless they are markup themselves, lists are joined, `false` and null are nothing. */
export function html(parts: TemplateStringsArray, ...values: unknown[]): Markup {
  const result = { markup: parts.reduce((text, part, i) => text + markupOf(values[i - 1]) + part) }
  made.add(result)
  return result
}

/**
 * Keeps browsers from remembering what stands in the boxes of `host`. When a tab is opened again, they would put that over what the page has filled in,
 * and Firefox would report it as typed. Boxes that browsers should fill in, such as the one for the password, have an `autocomplete` of their own.
 * On Android, notes do without it, because the keyboard would then suggest no words.
 */
export function forgetBoxes(host: ParentNode): void {
  const kinds = /Android/.test(navigator.userAgent) ? 'input, select' : 'input, select, textarea'
  const boxes = host.querySelectorAll(`:is(${kinds}):not([autocomplete])`)
  for (const box of boxes) box.setAttribute('autocomplete', 'off')
}

/** Replaces what an element holds. The class `awaited` keeps room for content that is still being read, and goes with the first drawing. */
export function draw(host: Element, markup: Markup): void {
  host.innerHTML = markup.markup
  forgetBoxes(host instanceof HTMLTemplateElement ? host.content : host)
  host.closest('.awaited')?.classList.remove('awaited')
}

/** For `redraw`: the markup that an element was last given, and how the browser writes it. */
const lastDrawn = new WeakMap<Element, { markup: string; written: string }>()

/** Replaces what an element holds, but only if that has changed. Otherwise the browser would lay out the page again for nothing. */
export function redraw(host: Element, content: Markup | string): void {
  if (typeof content === 'string') {
    if (host.textContent !== content) host.textContent = content
    return
  }
  const last = lastDrawn.get(host)
  if (last?.markup === content.markup && last.written === host.innerHTML) return
  const made = document.createElement('template')
  draw(made, content)
  const written = made.innerHTML
  lastDrawn.set(host, { markup: content.markup, written })
  if (written !== host.innerHTML) host.replaceChildren(made.content)
}

/** The first element of some markup, not on the page yet. */
export function element<E extends HTMLElement = HTMLElement>(markup: Markup): E {
  const host = document.createElement('template')
  draw(host, markup)
  return host.content.firstElementChild as E
}

/** Adds a style element to the page's head, once. */
export function addStyle(id: string, css: string): void {
  if (document.getElementById(id)) return
  const style = document.createElement('style')
  style.id = id
  style.textContent = css
  document.head.append(style)
}

/** The element with this id. If the page's markup lacks it, the page is broken, and the error names the id. */
export function $<E extends HTMLElement = HTMLElement>(id: string): E {
  const found = document.getElementById(id)
  if (!found) throw new Error(`The page has no element "${id}".`)
  return found as E
}
