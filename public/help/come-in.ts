// Opens the guide for the role of the person who has signed in.
import { boxOf, isOfStore } from '../page/index.ts'
import { rnNav, rnParam, rnViewUrl, type Profile } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { drawGuide } from './draw.ts'
import { GUIDES, guidesFor, ownGuide } from './guides.ts'
import { page } from './state.ts'

export function comeIn({ role, territory_id }: Partial<Profile>): void {
  if (isOfStore(role))
    draw(
      document.querySelector('header nav')!,
      html`<a href="history.html">Your page</a><a href="help.html" class="on" aria-current="page">Help</a>`,
    )
  else rnNav('help.html', role, territory_id, territory_id)

  // The guides that this person may read, by their keys in `GUIDES`.
  const keys = guidesFor(role)
  // The key of the guide for the person's own role.
  const own = ownGuide(role)
  if (!own) return draw($('sections'), html`<p class="card">There is no guide for this login's role yet.</p>`)
  page.ROLE = keys.find(key => key === rnParam('g')) ?? own
  $('picker').hidden = keys.length < 2
  draw(
    $('guide'),
    html`${keys.map(key => html`<option value="${key}">${GUIDES[key]!.name}${key === own && ' (yours)'}</option>`)}`,
  )
  boxOf('guide').value = page.ROLE
  drawGuide()
  // The address may name a section. The browser has looked for it before the guide was drawn, so the page scrolls to it now.
  if (location.hash) document.getElementById(location.hash.slice(1))?.scrollIntoView()
}

export function wirePicker(): void {
  $('guide').addEventListener('change', () => {
    page.ROLE = boxOf('guide').value
    history.replaceState(history.state, '', rnViewUrl({ g: page.ROLE }))
    drawGuide()
    scrollTo(0, 0)
  })
}
