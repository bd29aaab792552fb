// What a dealer's commission report adds to the Incentives card: the place to drop it, what it says, and the answers that it needs.
import { boxOf, refocus, takesFiles } from '../../../page/index.ts'
import { $ } from '../../../theme/index.ts'
import { touched } from '../draft.ts'
import { figure, redraw, spiff, whenRedrawn } from '../state.ts'
import { takeReport } from './file.ts'
import { assignLoose, looseSection } from './loose.ts'
import { clearReport, paidSection, typePay } from './paid.ts'
import { drawReview, fill, showReview } from './review.ts'
import { closeSplit, giveOut, openSplit, splitPot, typeShare, type Half } from './split.ts'
import { answerLine, unplacedSection } from './unplaced.ts'

/** Above the grids, each as long as it holds something. */
export const reportSections = [paidSection, looseSection, unplacedSection]

const acts: Record<string, () => unknown> = {
  fillGrid: fill,
  closeReview: () => showReview(null),
  clearReport,
  splitEvenly: splitPot,
  evenSplit: openSplit,
  closeSplit,
  giveOut,
}

/** What was pressed, or chosen in, is mostly gone afterwards. */
async function goOn(act: unknown): Promise<void> {
  await act
  refocus($('spiffDrop'))
}

function chosen({ target }: Event): void {
  const { dataset, value } = target as HTMLSelectElement
  const payee = spiff.DMS_LOOSE[Number(dataset.loose ?? -1)]
  const line = spiff.DMS_UNPLACED[Number(dataset.unplaced ?? -1)]
  const isRemembered = () =>
    !!(target as Element).closest('td')!.querySelector<HTMLInputElement>('[type=checkbox]')?.checked
  if (payee) void goOn(assignLoose(payee, value, isRemembered()))
  if (line) void goOn(answerLine(line, value))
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
    if (acts[act]) void goOn(acts[act]())
  })
  card.addEventListener('change', chosen)
  $('spiffBody').addEventListener('input', typed)
}
