// What a store's commission report adds to the Incentives card: the place to drop it, what it says, and the answers that it needs.
import { acceptFiles, boxOf, refocus } from '../../../page/index.ts'
import { $ } from '../../../theme/index.ts'
import { noteUnsaved } from '../draft.ts'
import { dollarsIn, redraw, spiff, whenRedrawn } from '../state.ts'
import { takeReport } from './file.ts'
import { assignLoose, looseSection } from './loose.ts'
import { clearReport, paidSection, setReportPay } from './paid.ts'
import { drawReview, fillFromReview, showReview } from './review.ts'
import { closeSplit, giveOutShares, openSplit, splitPartsPot, typeShare, type PotName } from './split.ts'
import { applyAnswer, unplacedSection } from './unplaced.ts'

/** The sections that a commission report adds above the grids. Each of them shows only while it has something to say. */
export const reportSections = [paidSection, looseSection, unplacedSection]

/** What the buttons in the sections about a commission report do, by their `data-act`. */
const actions: Record<string, () => unknown> = {
  fillGrid: fillFromReview,
  closeReview: () => showReview(null),
  clearReport,
  splitEvenly: splitPartsPot,
  evenSplit: openSplit,
  closeSplit,
  giveOut: giveOutShares,
}

/** Moves the focus to the next question, because the button that was pressed is mostly gone after an answer. */
async function focusNextQuestion(act: unknown): Promise<void> {
  await act
  refocus($('spiffBody').querySelector('.report select') ?? $('spiffDrop'))
}

/** What a row with a question is about: a payee of the commission report, or one of its lines. */
const looseAt = ({ loose }: DOMStringMap) => spiff.DMS_LOOSE[Number(loose ?? -1)]
const unplacedAt = ({ unplaced }: DOMStringMap) => spiff.DMS_UNPLACED[Number(unplaced ?? -1)]

/** Notes the answer that is chosen in a list. Only the button beside it acts, because arrow keys choose each option on the way to another. */
function onChoice({ target }: Event): void {
  const { dataset, value, checked, type } = target as HTMLInputElement
  const payee = looseAt(dataset)
  // The payee of the commission report, or its line, that the question is about.
  const asked = payee ?? unplacedAt(dataset)
  if (!asked) return
  if (payee && type === 'checkbox') payee.isOnce = !checked
  else {
    asked.choice = value
    ;(target as Element).closest('td')!.querySelector('button')!.disabled = !value
  }
  noteUnsaved()
}

function takeAnswer({ dataset }: HTMLElement): void {
  const [payee, line] = [looseAt(dataset), unplacedAt(dataset)]
  if (payee) void focusNextQuestion(assignLoose(payee))
  if (line) void focusNextQuestion(applyAnswer(line))
}

/** Takes over a typed amount: somebody's share of a payee's money, or what the commission report pays a person. */
function takeTyped({ target }: Event): void {
  const box = target as HTMLInputElement
  const { person, share, payPot } = box.dataset
  if (share) return typeShare(person!, share as PotName, dollarsIn(box))
  if (!payPot) return
  setReportPay(person!, payPot as PotName, dollarsIn(box))
  noteUnsaved()
  void redraw('totals')
}

export function wireReport(): void {
  acceptFiles($('spiffDrop'), boxOf('spiffFile'), ([file]) => takeReport(file!))
  whenRedrawn(['card'], drawReview)
  const card = $('cardSpiff')
  card.addEventListener('click', event => {
    const pressed = (event.target as Element).closest<HTMLElement>('[data-act]')
    const { act = '' } = pressed?.dataset ?? {}
    if (act === 'answer') takeAnswer(pressed!)
    if (actions[act]) void focusNextQuestion(actions[act]())
  })
  card.addEventListener('change', onChoice)
  $('spiffBody').addEventListener('input', takeTyped)
}
