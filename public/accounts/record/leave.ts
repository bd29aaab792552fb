// Asks before unsaved work is lost, whichever way somebody leaves a record.
import { guardUnsavedWork, linkAway } from '../../page/index.ts'
import { closeModal, openModal, rnParam, rnPushView, rnReturnUrl } from '../../session/index.ts'
import { $, rnBackLayerLeft } from '../../theme/index.ts'
import { clearReport } from '../runsheet/card.ts'
import { accountWith, page } from '../state.ts'
import { isShowing, show } from '../views.ts'
import { detailDirty, mayDropSideEdits, seed } from './cards.ts'
import { openAccount, readLacking } from './open.ts'
import { closeDetail, isDirty, rnPaintSaves, saveDetail, saveState, savingDone, spiffDirty } from './save.ts'

/** Asks whether to save or discard changes. False when the person stays, by choice or because something could not be saved. */
export async function askUnsaved(what: string, save: () => Promise<boolean>, discard: () => unknown): Promise<boolean> {
  $('unsavedWhat').textContent = `You have unsaved changes to ${what}.`
  const button = $<HTMLButtonElement>('unsavedSave')
  openModal('mUnsaved', $('unsavedStay'))
  const answer = await new Promise<'stay' | 'discard' | 'save'>(resolve => {
    $('unsavedStay').onclick = () => resolve('stay')
    $('unsavedDiscard').onclick = () => resolve('discard')
    button.onclick = () => resolve('save')
  })
  let mayLeave = answer === 'discard'
  if (answer === 'save') {
    button.disabled = true
    button.textContent = 'Saving…'
    mayLeave = await save()
    button.disabled = false
    button.textContent = 'Save'
  }
  if (answer === 'discard') await discard()
  closeModal('mUnsaved')
  // Closing the dialog takes its entry out of the browser's history. Going elsewhere before that has ended would fail.
  await rnBackLayerLeft()
  rnPaintSaves()
  return mayLeave
}

const accountName = () => page.CURRENT?.name ?? 'this account'

function whatIsUnsaved(): string {
  if (!spiffDirty()) return accountName()
  return detailDirty() ? `${accountName()} and its incentive counts` : `the incentive counts for ${accountName()}`
}

/** Saves the record and the incentive counts, as far as they were changed. Returns whether that has succeeded. */
const saveAll = async () => (!detailDirty() || (await saveDetail())) && (!spiffDirty() || (await page.SPIFF!.save()))

/** Puts the cards back to what is saved. Otherwise Back could show the discarded input again: the browser may bring the page back as it was left. */
function discardDetail(): void {
  if (page.CURRENT) seed(page.CURRENT)
  clearReport()
  saveState()
  void readLacking()
}

/** Asks about unsaved work, if there is any, and saves or drops it. Returns whether the record may be left. */
export async function leaveDetail(): Promise<boolean> {
  await savingDone()
  const mayLeave =
    (!detailDirty() && !spiffDirty()) ||
    (await askUnsaved(whatIsUnsaved(), saveAll, () => {
      discardDetail()
      page.SPIFF?.discard()
    }))
  return mayLeave && mayDropSideEdits()
}

/** Closes the record, and goes to the list of accounts, or to the page from which somebody has come. */
async function leaveToList(): Promise<void> {
  if (!(await leaveDetail())) return
  closeDetail()
  const back = rnReturnUrl()
  if (back) return location.assign(back)
  rnPushView({ t: page.TERR?.id })
  show('list')
}

/** The id of the account that an address names. */
const accountIn = (address: string | null) => new URL(address ?? '', location.href).searchParams.get('a')

/** Puts the record's address back after a Back: the record still shows while the person is asked, and the next Back has to ask again. */
async function restoreAddress(): Promise<void> {
  const { navigation } = window
  // The place of the present entry in the browser's history.
  const at = navigation?.currentEntry?.index ?? 0
  // The entry in the browser's history that shows this record, and is the fewest steps away.
  const [nearest] = (navigation?.entries() ?? [])
    .filter(({ url }) => accountIn(url) === page.CURRENT?.id)
    .sort((a, b) => Math.abs(a.index - at) - Math.abs(b.index - at))
  if (nearest) {
    // Waits for `popstate`, because `traverseTo` resolves earlier. Otherwise the event would close the question about unsaved work.
    const arrived = new Promise(done => addEventListener('popstate', done, { once: true }))
    navigation.traverseTo(nearest.key)
    await arrived
  }
  rnPushView({ t: page.TERR?.id, a: page.CURRENT?.id })
}

/**
 * After the question about unsaved work, goes on to where Back or Forward was leading. Opening the question may have removed that entry from the
 * browser's history. Then its address is added again.
 */
async function leadOn(entry: string | undefined, address: string): Promise<void> {
  const traversal = entry && window.navigation.traverseTo(entry).finished
  if (
    traversal &&
    (await traversal.then(
      () => true,
      () => false,
    ))
  )
    return
  history.pushState({}, '', address)
  await followAddress()
}

/** Shows what the address names, after Back or Forward. */
async function followAddress(): Promise<void> {
  const accountId = rnParam('a')
  if (isShowing('detail') && accountId === page.CURRENT?.id) return
  if (isShowing('detail') && isDirty()) {
    // Where Back or Forward was leading: the entry in the browser's history, and its address.
    const [entry, address] = [window.navigation?.currentEntry?.key, location.href]
    await restoreAddress()
    if (await leaveDetail()) await leadOn(entry, address)
    return
  }
  if (accountWith(accountId)) return openAccount(accountId!, true)
  closeDetail()
  show('list')
}

/** Asks about unsaved work before a card closes that fills the screen, as on a phone. Returns whether it may close. */
async function rnScreenGuard(card: HTMLElement): Promise<boolean> {
  const account = page.CURRENT
  if (!account) return true
  await savingDone()
  if (card.id === 'cardSpiff') {
    return (
      !spiffDirty() ||
      askUnsaved(
        `the incentive counts for ${accountName()}`,
        () => page.SPIFF!.save(),
        () => {
          page.SPIFF!.discard()
          return page.SPIFF!.load(account)
        },
      )
    )
  }
  return !detailDirty() || askUnsaved(accountName(), saveDetail, discardDetail)
}

export function wireLeave(): void {
  window.rnScreenGuard = rnScreenGuard
  $('backBtn').addEventListener('click', () => void leaveToList())
  document.addEventListener(
    'click',
    event => {
      if (!isShowing('detail') || !linkAway(event)?.matches('.toList')) return
      event.preventDefault()
      void leaveToList()
    },
    true,
  )
  guardUnsavedWork({ isDirty, ask: leaveDetail })
  addEventListener('popstate', () => void followAddress())
}
