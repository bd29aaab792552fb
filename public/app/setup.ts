// A new distributor's first-run card: without a prefix no document gets a number.
import { rnIsAdmin, rnWeekEndsOn } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { boxOf, tell, typedIn } from './controls.ts'
import { onSubmit } from '../page/forms.ts'
import { pressed } from './pressed.ts'
import { isPrefix, proposedPrefix } from './settings-values.ts'
import { client, page } from './state.ts'

export async function checkSetup(): Promise<void> {
  const distributor = page.ME?.distributor_id
  if (!rnIsAdmin(page.ME?.role) || !distributor) return
  const { data, error, statusText } = await client.from('rn_distributor_settings')
    .select('document_prefix').eq('distributor_id', distributor).maybeSingle()
  const isSetUp = !!error || !!data?.document_prefix || statusText === 'cached'
  if (!isSetUp) {
    boxOf('su_prefix').value = proposedPrefix(page.ORG_NAME)
    // It may have been chosen under Settings already.
    const day = $('su_week').querySelector<HTMLOptionElement>(`[value="${rnWeekEndsOn()}"]`)
    if (day) day.selected = true
  }
  $('setupCard').hidden = isSetUp
}

async function setUp(): Promise<void> {
  const prefix = typedIn('su_prefix').toUpperCase()
  if (!isPrefix(prefix)) return tell('su_msg', 'The prefix is 2 to 8 letters or digits.')
  tell('su_msg', '')
  const { data, error } = await pressed('su_go', 'Setting up…', () => client.rpc('rn_setup_distributor', {
    p_prefix: prefix, p_timezone: boxOf('su_zone').value, p_week_ends_on: Number(boxOf('su_week').value),
  }))
  if (error) return tell('su_msg', `Could not set it up: ${error.message}`)
  const { settings_created, prefix: inForce, grants_added = 0 } = data as { settings_created: boolean, prefix: string, grants_added?: number }
  tell('su_msg', `${settings_created ? 'Set up.' : 'Already set up.'} Documents will be numbered ${inForce}-000001 onward; ${
    grants_added} role permissions granted. Reloading…`, 'ok')
  setTimeout(() => location.reload(), 1200)
}

export const wireSetup = (): void => onSubmit('setupCard', setUp)
