// The cards that lead a new distributor through its first steps, one after the other: the prefix for document numbers, the letterhead, the stores.
import { isLive } from '../../data/index.ts'
import { boxOf, client, onSubmit, tell, typedIn, withButtonOff } from '../../page/index.ts'
import { rnIsAdmin, rnWeekEndsOn } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { areStoresUnread, page, whenChanged } from '../state.ts'
import { isOwnZone, isPrefix, proposedPrefix, weekEndWords } from './values.ts'

/** Whether there are stores. Throw-away accounts don't count: every territory is made with one. */
const hasStores = () => [...page.ACCT_BY.values()].flat().some(({ id }) => !page.SETT_BY.get(id)?.internal_kind)

const drawWeekEndNote = () => {
  $('su_late').textContent = weekEndWords(boxOf('su_week').value)
}

/** Shows the card for the first step of the setup that is still to do. */
async function checkSetup(): Promise<void> {
  const distributorId = page.ME?.distributor_id
  if (!rnIsAdmin(page.ME?.role) || !distributorId) return
  const settings = await client
    .from('rn_distributor_settings')
    .select('document_prefix, legal_name, address')
    .eq('distributor_id', distributorId)
    .maybeSingle()
  // Without an answer from the server, the distributor counts as set up.
  const isSetUp = !isLive(settings) || !!settings.data?.document_prefix
  if (!isSetUp) {
    boxOf('su_prefix').value = proposedPrefix(page.ORG_NAME)
    // The first time zone in the list that has the same time as this device.
    const ownZone = [...$<HTMLSelectElement>('su_zone').options].find(({ value }) => isOwnZone(value))
    if (ownZone) ownZone.selected = true
    // If the day on which the week ends was chosen under Settings already, the box shows it.
    const day = $('su_week').querySelector<HTMLOptionElement>(`[value="${rnWeekEndsOn()}"]`)
    if (day) day.selected = true
    drawWeekEndNote()
  }
  $('setupCard').hidden = $('usersWait').hidden = isSetUp
  const { data } = settings
  const hasLetterhead = !!(data?.legal_name || data?.address)
  $('headCard').hidden = !data?.document_prefix || hasLetterhead
  $('nextCard').hidden = !data?.document_prefix || !hasLetterhead || areStoresUnread() || hasStores()
}

async function setUp(): Promise<void> {
  const prefix = typedIn('su_prefix').toUpperCase()
  if (!isPrefix(prefix)) return tell('su_msg', 'The prefix is 2 to 8 letters or digits.')
  tell('su_msg', '')
  const { data, error } = await withButtonOff('su_go', 'Setting up…', () =>
    client.rpc('rn_setup_distributor', {
      p_prefix: prefix,
      p_timezone: boxOf('su_zone').value,
      p_week_ends_on: Number(boxOf('su_week').value),
    }),
  )
  if (error) return tell('su_msg', `Could not set it up: ${error.message}`)
  const result = data as { settings_created: boolean; prefix: string; grants_added?: number }
  tell(
    'su_msg',
    [
      result.settings_created ? 'Set up.' : 'Already set up.',
      `Documents will be numbered ${result.prefix}-000001 onward; ${result.grants_added ?? 0} role permissions granted.`,
      'Reloading…',
    ].join(' '),
    'ok',
  )
  setTimeout(() => location.reload(), 1200)
}

/** The cards for a distributor's first steps. */
export const setup: HomeCard = {
  wire() {
    whenChanged(['arrival', 'letterhead'], () => void checkSetup())
    $('su_week').addEventListener('change', drawWeekEndNote)
    onSubmit('setupCard', setUp)
  },
}
