// Shows an agreement or a receipt on the screen, as the sheet that is printed and signed.
import { SEE_LATER, whyNot } from '../../../data/index.ts'
import { client, tell } from '../../../page/index.ts'
import { closeModal, openModal } from '../../../session/index.ts'
import { rnPaperHtml, rnPaperStyle } from '../../../paper/index.ts'
import { $, assign, draw } from '../../../theme/index.ts'
import { eqSay, isOpen } from '../acts.ts'
import { equipDistributor } from '../prices.ts'
import { changed, equipment, type Agreement, type Machine, type Receipt } from '../state.ts'

export type PaperKind = 'agreement' | 'return'
/** A loan agreement, or the receipt for machines that came back. */
export type MachinePaper = Agreement | Receipt

/** The agreement or the receipt that is on the screen. */
export const onScreen = {
  /** The agreement or receipt that shows; null while none does. */
  AGR_SHOWING: null as MachinePaper | null,
  /** Whether `AGR_SHOWING` is an agreement or a receipt. */
  AGR_KIND: 'agreement' as PaperKind,
}

/** Whether the agreement or receipt is signed: on the pad, or on a printed sheet. */
export const isInked = ({ signature, signed_on_paper }: MachinePaper): boolean => !!signature || signed_on_paper
/** The store's agreements, or its receipts. */
export const papersOf = (kind: PaperKind): MachinePaper[] =>
  kind === 'return' ? equipment.RETURNS : equipment.AGREEMENTS

/** The machines on an agreement or receipt. An unsigned agreement leaves out those that have been returned: nobody signs for them as lent. */
export const machinesOn = (kind: PaperKind, paper: MachinePaper): Machine[] =>
  equipment.EQUIP_ROWS.filter(({ return_id, agreement_id, removed_on }) =>
    kind === 'return' ? return_id === paper.id : agreement_id === paper.id && (isInked(paper) || !removed_on),
  )

/** Machines that were on this receipt when it was signed, and are on a later one now, because their return was undone. */
export const undoneReturns = (paper: MachinePaper): Machine[] =>
  'undone' in paper ? (paper.undone as unknown as Machine[]) : []

/** What the sheet shows of a machine, and people sign for. The sheet is drawn from this alone, so nothing else of the machine can be printed. */
export function seenOf(
  { id, part_no, description, serial_no, placed_on, cost, ...found }: Machine,
  kind: PaperKind,
): Partial<Machine> {
  const { returned_condition, fittings_complete, fittings_missing, removed_note } = found
  return kind === 'agreement'
    ? { id, part_no, description, serial_no, placed_on, cost }
    : { id, part_no, description, serial_no, returned_condition, fittings_complete, fittings_missing, removed_note }
}

/** A machine as a line of the printed sheet. */
function lineOf(machine: Machine, kind: PaperKind) {
  const seen = seenOf(machine, kind)
  return { ...seen, amount: seen.cost, condition: seen.returned_condition, note: seen.removed_note }
}

/** Shows an agreement or receipt as it is now, with a message below. */
export async function showPaper(kind: PaperKind, paper: MachinePaper, words = ''): Promise<void> {
  const { dist: distributor, error } = await equipDistributor()
  if (!isOpen(paper.account_id)) return
  // Without the distributor's name, the sheet isn't shown, because somebody might sign it.
  if (error) return eqSay(`Could not read the letterhead: ${error}`)
  const date = 'return_date' in paper ? paper.return_date : paper.agreement_date
  const lines = [...machinesOn(kind, paper), ...undoneReturns(paper)].map(machine => lineOf(machine, kind))
  rnPaperStyle()
  draw($('paperHost'), rnPaperHtml({ ...paper, kind, doc_date: date }, lines, distributor))
  tell('paperMsg', words, 'ok')
  const inked = isInked(paper)
  $('paperClear').hidden = !inked
  // There is nothing to sign if somebody has meanwhile taken the last machine off the agreement or receipt.
  $('paperSign').hidden = inked || !machinesOn(kind, paper).length
  assign(onScreen, { AGR_SHOWING: paper, AGR_KIND: kind })
  document.body.classList.add('rnPrintSheet')
  openModal('mPaper', $('paperClose'))
}

function closePaper(): void {
  closeModal('mPaper')
  document.body.classList.remove('rnPrintSheet')
  onScreen.AGR_SHOWING = null
}

/** Puts an agreement or receipt, as it was just saved, in the place of the old one. */
export async function replacePaper(kind: PaperKind, saved: MachinePaper): Promise<void> {
  const list = papersOf(kind)
  const index = list.findIndex(({ id }) => id === saved.id)
  if (index >= 0) list[index] = saved
  await changed('register')
}

const tableNames = { agreement: 'rn_equipment_agreements', return: 'rn_equipment_returns' } as const
/** The table of agreements or of receipts. To the compiler both are receipts: they share the columns that are used here. */
export const tableOf = (kind: PaperKind) => client.from(tableNames[kind] as 'rn_equipment_returns')

async function printPaper(): Promise<void> {
  const { AGR_SHOWING: paper, AGR_KIND: kind } = onScreen
  if (!paper) return
  window.print()
  const now = new Date().toISOString()
  // Only a draft becomes "issued". An agreement or receipt that was printed or signed before stays as it is.
  const answer = await tableOf(kind)
    .update({ status: 'issued', printed_at: now, updated_at: now })
    .eq('id', paper.id)
    .eq('status', 'draft')
    .select()
  if (answer.data?.[0]) await replacePaper(kind, answer.data[0])
  if (onScreen.AGR_SHOWING?.id !== paper.id) return
  if (answer.error) return tell('paperMsg', whyNot('Printed, but could not stamp it', answer.error.message, SEE_LATER))
  if (answer.data[0]) onScreen.AGR_SHOWING = answer.data[0] as MachinePaper
  tell(
    'paperMsg',
    kind === 'agreement' ? 'Printed. The agreement is issued and its terms are now fixed.' : 'Printed.',
    'ok',
  )
}

export function wirePaper(): void {
  $('paperClose').addEventListener('click', closePaper)
  $('paperPrint').addEventListener('click', () => void printPaper())
}
