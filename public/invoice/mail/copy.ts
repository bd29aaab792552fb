// Emails the store's people a copy of a completed document.
import { client, withButtonOff } from '../../page/index.ts'
import { rnPaperHtml, rnPaperPdf, rnPdfName } from '../../paper/index.ts'
import {
  mailText,
  rnDocName,
  rnDocTitle,
  rnMailDesk,
  rnMailDialog,
  toCents,
  money,
  usDate,
  isInked,
  usDayAt,
} from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { hasLetterhead } from '../letterhead.ts'
import { page, type Doc, type Line } from '../state.ts'
import { storeOf, thanks } from './words.ts'

/** The line of the mail that tells the total. An OEM slip has no prices, and no such line. */
function totalLine({ kind, tax_amount }: Doc, lines: Line[]): string[] {
  if (kind === 'oem') return []
  const total = toCents(lines.reduce((sum, { amount }) => sum + Number(amount ?? 0), Number(tax_amount ?? 0)))
  return [kind === 'credit' ? `Credit total: ${money(Math.abs(total))}` : `Invoice total: ${money(total)}`]
}

/** Whether a driver still has to bring the goods. The store may have signed for them already. */
const isToCome = ({ status }: Doc) => status === 'ordered'

/**
 * Says when the goods were delivered, and who signed for them. A document whose signature was cleared still has the signer's name, which is left out
 * then.
 */
function handoverWords(doc: Doc): string {
  const { received_by, signed_on_paper, delivered_at, doc_date } = doc
  const day = usDayAt(delivered_at) || usDate(doc_date)
  if (!isInked(doc)) return `Delivered ${day}`
  const signed = received_by ? `Signed for by ${received_by}${signed_on_paper ? ' (on paper)' : ''}` : 'Signed'
  return isToCome(doc) ? signed : `${signed} · delivered ${day}`
}

async function emailCopy(doc: Doc): Promise<void> {
  if (!(await hasLetterhead())) return
  const lines = page.LINES
  /** The document as it is printed. */
  const sheet = rnPaperHtml(doc, lines, page.DIST)
  const { data, error } = await client
    .from('rn_account_contacts')
    .select('role_label, name, email')
    .eq('account_id', doc.account_id)
    .order('sort')
  /** The store's contacts that have a mail address. */
  const people = (data ?? []).filter(({ email }) => email?.includes('@'))
  /** Whether a contact's title is one of the parts department. */
  const isParts = (title: string | null) => /parts/i.test(title ?? '')
  /** The store's name. */
  const store = storeOf(doc)
  /** The name of the attached PDF. */
  const name = rnPdfName(`${rnDocTitle(doc)} - ${store}`)
  await rnMailDialog({
    title: `Email a copy to ${store}?`,
    sub: `The parts manager is ticked by default; tick anyone else who should have it. ${
      rnMailDesk()
        ? 'Only “Draft with the PDF attached” attaches the PDF'
        : 'Opens in your mail app with the PDF attached'
    }; nothing is sent from here.`,
    to: people.map(({ name: who, role_label, email }) => ({
      label: who || role_label,
      detail: role_label,
      email,
      checked: isParts(role_label),
    })),
    none: error
      ? `Could not read the account's contacts: ${error.message}`
      : "No contact on this account has an email on file — add the parts manager's email on the account page, or type the address in your mail app.",
    note:
      people.length && !people.some(({ role_label }) => isParts(role_label))
        ? "No contact with an email is titled Parts — tick who should have it, or add the parts manager's email on the account page."
        : undefined,
    subject: `${rnDocTitle(doc)} — ${store} — ${usDate(doc.doc_date)}`,
    body: mailText(
      `Attached is the ${isToCome(doc) ? '' : 'completed '}${rnDocName(doc)} for ${store}, dated ${usDate(doc.doc_date)}.`,
      handoverWords(doc),
      ...totalLine(doc, lines),
      '',
      `The signed original is on file with ${page.DIST.name || 'your KX distributor'}.`,
      '',
      ...thanks(),
    ),
    attach: { name, make: () => rnPaperPdf([sheet], name) },
  }).done
}

export function wireCopy(): void {
  for (const id of ['mailDocCopy', 'mailDocCopyBar'])
    $(id).addEventListener('click', () => void withButtonOff(id, null, () => emailCopy(page.SHOWING!)))
}
