// What a dealer's commission report adds to the Incentives card: the place to drop it, what it says, and the answers that it needs.
import { boxOf, takesFiles } from '../../../page/index.ts'
import { $ } from '../../../theme/index.ts'
import { touched } from '../draft.ts'
import { figure, redraw, spiff, whenRedrawn } from '../state.ts'
import { takeReport } from './file.ts'
import { assignLoose, looseSection } from './loose.ts'
import { clearReport, paidSection, typePay } from './paid.ts'
import { closeReview, drawReview, fill } from './review.ts'
import { closeSplit, giveOut, openSplit, splitPot, typeShare, type Half } from './split.ts'
import { answerLine, unplacedSection } from './unplaced.ts'

/** Above the grids, each as long as it holds something. */
export const reportSections = [paidSection, looseSection, unplacedSection]

const acts: Record<string, () => Promise<void>> = {
  fillGrid: fill,
  closeReview,
  clearReport,
  splitEvenly: splitPot,
  evenSplit: openSplit,
  closeSplit,
  giveOut,
}

function chosen({ target }: Event): void {
  const { dataset, value } = target as HTMLSelectElement
  const payee = spiff.DMS_LOOSE[Number(dataset.loose ?? -1)]
  const line = spiff.DMS_UNPLACED[Number(dataset.unplaced ?? -1)]
  const isRemembered = () =>
    !!(target as Element).closest('td')!.querySelector<HTMLInputElement>('[type=checkbox]')?.checked
  if (payee) void assignLoose(payee, value, isRemembered())
  if (line) void answerLine(line, value)
}

function typed({ target }: Event): void {
  const { dataset, value } = target as HTMLInputElement
  const { person, share, payPot } = dataset
  if (share) return typeShare(person!, share as Half, figure(value))
  if (!payPot) return
  typePay(person!, payPot as Half, figure(value))
  touched()
  void redraw('totals')
}

export function wireReport(): void {
  takesFiles($('spiffDrop'), boxOf('spiffFile'), ([file]) => takeReport(file!))
  whenRedrawn(['card'], drawReview)
  const card = $('cardSpiff')
  card.addEventListener('click', event => {
    const { act = '' } = (event.target as Element).closest<HTMLElement>('[data-act]')?.dataset ?? {}
    void acts[act]?.()
  })
  card.addEventListener('change', chosen)
  $('spiffBody').addEventListener('input', typed)
}
