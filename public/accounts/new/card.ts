// The view in which a new account is typed in or imported. An admin creates it at once; anybody else requests it from the distributor.
import { guardUnsavedWork, tell, typedIn, whyUnreadIn } from '../../page/index.ts'
import { askDiscard, hasUnsavedInput, markClean, norm } from '../../session/index.ts'
import { $, isCovered, rnBackLayer, rnBackLayerDone, rnBackLayerLeft, rnBackLayerOpened } from '../../theme/index.ts'
import { clearImport, hasUnsavedReview, isToBeSeen, wireImport } from '../bulk/pane.ts'
import { bulk } from '../bulk/state.ts'
import { liveContacts, seedContacts } from '../contacts/editor.ts'
import { whyUntitled } from '../contacts/records.ts'
import { sayOnList } from '../list/done.ts'
import { loadList } from '../load.ts'
import { openAccount } from '../record/open.ts'
import { closeDetail } from '../record/save.ts'
import { setForm } from '../settings/form.ts'
import { accountWith, isDistributor, page } from '../state.ts'
import { crumb, isShowing, show } from '../views.ts'
import { createWithDetails, requestAccount, type NewAccount } from './create.ts'

/** The account that the form makes. Its id stays until the view opens again, so that another press makes no second account. */
let newAccount: NewAccount

const view = () => $('v-new')
const say = (words: string, tone?: 'busy') => tell('createMsg', words, tone)

/** What the form says below its title: to an admin (`create`), and to everybody else. */
const subtitles = {
  create: 'Only the name is required. Anything you leave blank stays blank — nothing is filled in for you.',
  ask:
    "Only the name is required. A new account needs the distributor's approval and an account number from MAS, so this goes to them " +
    'as a request; the account appears on your list once it is approved.',
}

/** Shows one of the two ways to make accounts: typing one in, or importing runsheets. */
function showWay(way: string): void {
  for (const button of $('newWays').querySelectorAll<HTMLElement>('button'))
    button.ariaPressed = String(button.dataset.way === way)
  $('typePane').hidden = way !== 'type'
  $('importPane').hidden = way !== 'import'
  if (way === 'import') bulk.isUnseen = false
}

function openNew(): void {
  newAccount = { id: crypto.randomUUID() }
  // A store that was pressed in the list, and is still being read, doesn't open any more.
  closeDetail()
  clearImport()
  // Somebody who comes back during an import, or after it, wants to see how far it is, or how it has ended.
  showWay(isToBeSeen() ? 'import' : 'type')
  crumb('newCrumb', 'New')
  $('newTitle').textContent = `New account — territory ${page.TERR!.name}`
  $('newSub').textContent = isDistributor() ? subtitles.create : subtitles.ask
  $('create').textContent = isDistributor() ? 'Create account' : 'Send for approval'
  $<HTMLInputElement>('m_name').value = ''
  setForm('m_')
  seedContacts('m_')
  markClean('typePane')
  say('')
  show('new')
  rnBackLayerOpened()
  if (!$('typePane').hidden) $('m_name').focus({ preventScroll: true })
}

/** Why a name can't be used, or null. Retired accounts, and those of other territories, keep their names, too. */
function whyTaken(name: string): string | null {
  const other = page.ALL.find(account => account.id !== newAccount.id && norm(account.name) === norm(name))
  if (!other) return null
  return other.territory_id === page.TERR!.id
    ? `"${other.name}" already exists in this territory.${other.archived_at ? ' It is retired, and a distributor admin can restore it.' : ''}`
    : `"${other.name}" already exists in another territory. Have a distributor admin move it in Servatra, rather than making a second one.`
}

async function createOrRequest(): Promise<void> {
  const name = typedIn('m_name')
  const why = name ? whyTaken(name) : 'Give it a name.'
  if (why) {
    say(why)
    return $('m_name').focus()
  }
  const refused = whyUntitled(liveContacts('m_')) || whyUnreadIn('#typePane')
  if (refused) return say(refused)
  // The form is locked: what is typed now would be missing in the account.
  const boxInUse = document.activeElement
  view().inert = true
  say(isDistributor() ? 'Creating…' : 'Sending…', 'busy')
  // Why the account could not be made or requested; null if it was.
  const failed = await (isDistributor() ? createWithDetails(newAccount, name) : requestAccount(newAccount.id, name))
  if (failed === null) await leaveCreated(name)
  else say(failed)
  view().inert = false
  if (failed !== null && boxInUse instanceof HTMLElement) boxInUse.focus({ preventScroll: true })
}

/** Opens the account that was just made. If it was only requested, or can't be read, the list of accounts shows again, with a message. */
async function leaveCreated(name: string): Promise<void> {
  await loadList()
  await rnBackLayerLeft()
  if (isDistributor() && accountWith(newAccount.id)) return openAccount(newAccount.id)
  sayOnList(
    isDistributor()
      ? `Created "${name}".`
      : `Sent "${name}" to the distributor for approval — it appears here once it is approved.`,
  )
  show('list')
}

/** Whether leaving the view would lose something that is typed in the form, or for the import. */
const isTyped = () => hasUnsavedInput('typePane') || (isShowing('new') && hasUnsavedReview())

/** Leaves the form, after a question if anything is typed. A save that failed halfway may have made the account, so the list is read again. */
function leaveForm(): false | void {
  if (view().inert) return false
  if (isTyped()) {
    void askDiscard().then(goes => {
      if (!goes) return
      markClean('typePane')
      clearImport()
      rnBackLayerDone()
    })
    return false
  }
  show('list')
  if (newAccount.name) void loadList()
}

export function wireNew(): void {
  wireImport()
  $('newAccount').addEventListener('click', openNew)
  $('create').addEventListener('click', () => void createOrRequest())
  $('newWays').addEventListener('click', ({ target }) => {
    const way = (target as HTMLElement).dataset.way
    if (way) showWay(way)
  })
  view().addEventListener('click', event => {
    if (!(event.target as Element).closest('.toList, #newBack')) return
    event.preventDefault()
    rnBackLayerDone()
  })
  guardUnsavedWork({ isDirty: isTyped, ask: askDiscard })
  // Back closes the form; if a question is open over it, that closes first.
  rnBackLayer(() => isShowing('new') && !isCovered(), leaveForm)
}
