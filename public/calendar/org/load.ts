// The calendar of every territory: no stores and no calls, only what stands on all of them.
import type { Territory } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { page, render } from '../state.ts'

export async function loadOrg(territories: Territory[]): Promise<void> {
  page.ORG_TERRS = territories
  draw($('crumb'), html`<a href="app.html">Home</a> › Calendar`)
  $('title').textContent = 'Calendar — every territory'
  document.body.classList.add('org')
  await render()
}
