import { $, html, type Markup } from '../../theme/index.ts'

/** One card of the report. Whether it is open is remembered by its id. */
export const card = (
  id: string,
  title: Markup | string,
  sub: Markup | string,
  body: Markup | string,
  control?: Markup | null,
): Markup =>
  html`<section id="${id}" class="card">
    <div class="head">
      <h2>${title}</h2>
      <span class="spacer"></span>
      ${control}
      <p class="sub">${sub}</p>
    </div>
    ${body}
  </section>`

/** A figure, with its name (`key`) above and an explanation (`line`) below. Its place is in a `dl` of class `figures`. */
export const tile = (key: string, value: Markup | string, line: string): Markup =>
  html`<div><dt>${key}</dt><dd><b>${value}</b> <small>${line}</small></dd></div>`

/** Marks the chosen button of a switch. */
export function markChosen(id: string, value: string): void {
  for (const button of $(id).querySelectorAll('button')) button.ariaPressed = String(button.value === value)
}
