// Opens the page for the person who has signed in: everybody may look, admins import.
import { rnIsAdmin, rnNav, rnRoleLabel, type Profile } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'

export function comeIn({ role, territory_id }: Partial<Profile>): void {
  const mayImport = rnIsAdmin(role)
  rnNav('import.html', role, null, territory_id)
  $<HTMLFieldSetElement>('choices').disabled = !mayImport
  $('drop').classList.toggle('off', !mayImport)
  if (mayImport) return
  $('who').append(' · read-only')
  draw($('drop'), html`<b>Importing needs distributor admin</b><span>You are signed in as ${rnRoleLabel(role)}</span>`)
}
