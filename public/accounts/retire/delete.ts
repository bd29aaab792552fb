// Deletes an account for good. One that has calls or documents can only be deleted if it is proven to be a copy of another.
import { isLive } from '../../data/index.ts'
import { allowOk, client, deleteRefusal, onlyCancel, tell, withButtonOff } from '../../page/index.ts'
import { closeModal } from '../../session/index.ts'
import { $, counted, html, rnBackLayerLeft, type Markup } from '../../theme/index.ts'
import { askRemove, confirmRemove, confirmThenTyped } from '../remove.ts'
import { page, type Account } from '../state.ts'
import { accountAttachments, areClearable, countsInWords, placesOf, tableWords, type Attachments } from './attached.ts'
import { proofOf, type Compared, type Proof } from './proof.ts'
import { archiveAccount, backToList } from './retire.ts'

const sayStopped = (error: unknown) => tell('endMsg', `Stopped: ${(error as Error).message}`)

const bold = (items: string[], between: string): Markup =>
  html`${items.map((item, i) => html`${i > 0 && between}<b>${item}</b>`)}`

/** Whether the account is only a copy of `survivor`, the account to keep. `answer`: what the backend found when it compared them. */
const proofOfCopy = (answer: unknown, { archived_at }: Account, survivor: string): Proof =>
  proofOf(answer as Compared, page.ACCTS.find(other => other.id === survivor)?.name ?? 'it', !!archived_at)

/**
 * Deletes the account. Returns why it was not deleted, or null. With `copyOf`, the backend checks again that this is a copy of that account, because
 * somebody may have worked here meanwhile.
 */
async function deleteCompletely(account: Account, seenMark: string, copyOf?: string): Promise<string | null> {
  const answer = await client.rpc('rn_account_delete', { p_id: account.id, p_copy_of: copyOf, p_seen: seenMark })
  if (!answer.error) return answer.data ? proofOfCopy(answer.data, account, copyOf!).words : null
  return deleteRefusal({ ...answer, data: null }, 1, () => client.from('accounts').select('id').eq('id', account.id))
}

async function deleteAccount(): Promise<void> {
  const account = page.CURRENT
  if (!account) return
  tell('endMsg', '')
  const attachments = await withButtonOff('delete', 'Checking…', () => accountAttachments(account.id)).catch(sayStopped)
  if (!attachments || page.CURRENT?.id !== account.id) return
  if (attachments.committed.length || attachments.logins || attachments.needed.length)
    return sayWhyNot(account, attachments)
  const runDelete = (copyOf?: string) =>
    withButtonOff('delete', 'Deleting…', async () => {
      const why = await deleteCompletely(account, attachments.mark, copyOf)
      if (why !== null) throw new Error(why)
      backToList('deleted', account.name)
    }).catch(sayStopped)
  const historyWords = historyOf(attachments)
  if (historyWords.length) duplicateDialog(account, attachments, runDelete)
  else
    confirmThenTyped(
      `Delete ${account.name}?`,
      html`${deletedWords(attachments)}
      <p>A tablet without signal may still hold a call here. If this is a <b>duplicate</b>, pick the account it duplicates, and the call goes there.</p>
      ${duplicatePicker(account, '— no duplicate —')}`,
      () => runDelete($<HTMLSelectElement>('duplicateOf').value || undefined),
    )
}

/** The hint that test data can be cleared on a page of its own. */
const testData = (
  id: string,
): Markup => html`Bogus test data is cleared on <a href="tools.html?t=${page.TERR?.id}&a=${id}"
  target="_blank" rel="noopener">Test data</a> — clear its calls, documents, payments and payout runs there, and this account will then delete
  cleanly.`

/**
 * Says why the account can't be deleted. `committed`: the numbers of its documents; `logins`: how many people of the store can sign in; `needed`:
 * what else would be lost, such as payments.
 */
function sayWhyNot({ id, name, archived_at }: Account, { committed, logins, needed }: Attachments): void {
  const title = 'This account cannot be deleted yet'
  if (committed.length) {
    // The numbers of the first four documents, as one text.
    const numberWords = committed
      .slice(0, 4)
      .map(number => number ?? 'no number')
      .join(', ')
    confirmRemove(
      name,
      '',
      () => {},
      html`Has the store closed? ${archived_at ? 'Leave the account retired' : 'Retire the account instead'}. Otherwise void the document${committed.length > 1 && 's'} first — a committed invoice is evidence, and rn-62 refuses
      to delete one. Voiding keeps the record and returns the stock.`,
      `cannot be deleted while it has ${counted(committed.length, 'committed document')} (${numberWords}).`,
      title,
    )
  } else if (logins) {
    confirmRemove(
      name,
      '',
      () => {},
      html`Those logins point at this account through <code>profiles.dealer_id</code>, which has no foreign key — nothing
      would cascade and nothing would report it. They would keep signing in and land in an app where nothing matches. Move or remove them first.`,
      `has ${counted(logins, 'shop-side login')} attached.`,
      title,
    )
  } else {
    confirmRemove(
      name,
      '',
      () => {},
      html`That would be lost with the account. Settle it first, ${placesOf(needed)}${!archived_at && ', or retire the account instead: it leaves the route and keeps everything it has done'}.${areClearable(needed) && html`<br><br>${testData(id)}`}`,
      `has ${countsInWords(needed).join(', ')}.`,
      title,
    )
  }
  onlyCancel()
}

/** How many calls and documents the account has, in words; empty without any. */
function historyOf({ counts }: Attachments): string[] {
  const [visits, documents] = ['rn_visits', 'rn_invoices'].map(table => counts.get(table))
  return [visits && `${counted(visits, 'call')} with their lines`, documents && counted(documents, 'document')].filter(
    item => typeof item === 'string',
  )
}

/** What Servatra keeps of a deleted account, in words. */
const staysInServatra = ({ presentations, accountApps }: Attachments): string[] =>
  [
    presentations && counted(presentations, 'saved presentation'),
    accountApps && counted(accountApps, 'activation record'),
  ].filter(item => typeof item === 'string')

function deletedWords(attached: Attachments): Markup {
  const rows = [...attached.counts].map(([table, n]) => `${n} × ${tableWords(table)}`)
  const stays = staysInServatra(attached)
  return html`<p>${rows.length ? html`This removes ${bold(rows, ', ')}, and then the account itself.` : 'Nothing is attached to it. Only the account row goes.'}</p>
    <p>${
      stays.length > 0 &&
      html`${bold(stays, ' and ')} in Servatra stay — they snapshot the account name and are deliberately not attached to it, so billing
      and saved presentations survive.`
    } This cannot be undone.</p>`
}

/** A list to choose the account that this one is a copy of. `none`: the words for no choice. */
function duplicatePicker({ id }: Account, none: string): Markup {
  const others = page.ACCTS.filter(other => other.id !== id).sort((a, b) => a.name.localeCompare(b.name))
  return html`<label class="f">Duplicate of <select id="duplicateOf"><option value="">${none}</option>
      ${others.map(other => html`<option value="${other.id}">${other.name}</option>`)}</select></label>`
}

/** What is deleted with a duplicate account besides its calls, documents and settings, as counts in words. */
const alsoDeleted = ({ counts }: Attachments): string[] =>
  countsInWords([...counts].filter(([table]) => !['rn_visits', 'rn_invoices', 'rn_account_settings'].includes(table)))

/** Asks before an account with calls or documents is deleted. That is only possible as a copy of another account. */
function duplicateDialog(account: Account, attached: Attachments, run: (copyOf: string) => unknown): void {
  const { id, name, archived_at } = account
  // In words: the account's calls and documents, what Servatra keeps of it, and what else is deleted.
  const [history, stays, also] = [historyOf(attached), staysInServatra(attached), alsoDeleted(attached)]
  askRemove(
    `Delete ${name}?`,
    html`
    <p><b>${name}</b> has history: ${bold(history, ', ')}.</p>
    <p>A dated record of something that happened is meant to outlive the account — that is why its calls and documents have no foreign key to it.
      ${
        !archived_at &&
        html`If this account is simply finished, <a id="retireInstead" href="#">retire it instead</a> — it leaves the route and keeps
        everything it has done.`
      }
      ${stays.length > 0 && `${stays.join(' and ')} in Servatra would stay.`}</p>
    <p><b>If it is a DUPLICATE</b>, pick the account it duplicates and I will check every call against it. Nothing is deleted unless the copy is
      provably redundant.${
        also.length > 0 &&
        html` Only calls are compared. Deleted along with them, prices and payout accounts included: ${bold(also, ', ')}.`
      }</p>
    <p>${testData(id)}</p>
    ${duplicatePicker(account, '— pick the account to keep —')}
    <p id="proof" class="msg" role="status"></p>`,
    'Delete',
    () => run($<HTMLSelectElement>('duplicateOf').value),
  )
  allowOk(false)
  $('duplicateOf').addEventListener('change', () => void prove(account))
  document.getElementById('retireInstead')?.addEventListener('click', event => {
    event.preventDefault()
    closeModal('mRemove')
    void rnBackLayerLeft().then(archiveAccount)
  })
}

/** Has the backend compare the account with `survivor`, the account to keep. */
async function redundancyAgainst(account: Account, survivor: string): Promise<Proof> {
  const answer = await client.rpc('rn_account_copy', { p_id: account.id, p_kept: survivor }, { get: true })
  return isLive(answer)
    ? proofOfCopy(answer.data, account, survivor)
    : { holds: false, words: answer.error?.message ?? 'No signal' }
}

/** Called when an account to keep was chosen: Delete can be pressed only if the open account is a copy of that one. */
async function prove(account: Account): Promise<void> {
  const picker = $<HTMLSelectElement>('duplicateOf')
  const survivorId = picker.value
  const say = (words: string, tone = '') => {
    $('proof').className = `msg ${tone}`
    $('proof').textContent = words
  }
  allowOk(false)
  say(survivorId && 'Checking every call…', 'busy')
  if (!survivorId) return
  const { holds, words } = await redundancyAgainst(account, survivorId)
  // Another account was chosen meanwhile, or the dialog shows something else.
  if (!picker.isConnected || picker.value !== survivorId) return
  say(words, holds ? 'ok' : '')
  allowOk(holds)
}

export function wireRetire(): void {
  $('retire').addEventListener('click', () => void archiveAccount())
  $('delete').addEventListener('click', () => void deleteAccount())
}
