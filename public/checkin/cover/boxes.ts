// What is typed on the cover, beside the receipts. The boxes are filled again after every reading, and those with something typed keep it.
import { possible, type Insert } from '../../data/index.ts'
import { doubt, fill, filledWith, forget, numberIn, readForm, settle, unsettled } from '../../page/index.ts'
import { page } from '../state.ts'
import { sheetWasRead } from '../period/reading.ts'
import { ringsDue } from './carried.ts'

export const EXP_IDS = ['f_exp_rings', 'f_exp_auto', 'f_exp_travel', 'f_exp_gas', 'f_exp_demo']
const figures = ['f_ending_mileage', ...EXP_IDS]
const boxes = [...figures, 'f_van', 'f_notes']

type Column = 'ending_mileage' | 'exp_rings' | 'exp_auto' | 'exp_travel' | 'exp_gas' | 'exp_demo'
const columnOf = (box: string) => box.slice(2) as Column

/** Dollars as somebody would type them. */
export const inBox = (amount: number | null | undefined): string =>
  amount === null || amount === undefined ? '' : Number(amount).toFixed(2).replace(/\.00$/, '')

/** Until somebody types Rings they follow what went out in cash: the rep is owed that. */
const isSeeded = (): boolean => !page.SHEET?.submitted_at && (page.SHEET?.exp_rings ?? null) === null

function seed(): string {
  const { DATA, UNREAD } = page
  const cash = DATA && sheetWasRead(UNREAD) && !UNREAD.includes('spiff') ? ringsDue(DATA.spiff) : 0
  return cash ? cash.toFixed(2) : ''
}

/** `whenFilled`: also for a box that somebody has to leave first. */
export function fillBoxes(whenFilled: () => void): void {
  const { SHEET, TSET } = page
  const values = {
    ...Object.fromEntries(EXP_IDS.map(box => [box, inBox(SHEET?.[columnOf(box)])])),
    ...(isSeeded() && { f_exp_rings: seed() }),
    f_ending_mileage: String(SHEET?.ending_mileage ?? ''),
    f_van: TSET.van_no ?? '',
    f_notes: SHEET?.notes ?? '',
  }
  fill('cover', values, whenFilled)
}

/** Another week comes in, and what is typed belongs to this one. */
export const forgetBoxes = (): void => forget('cover', boxes)

export const boxesTyped = (): boolean => unsettled('cover', boxes).length > 0

type Written = Pick<Insert<'rn_week_checkins'>, Column | 'notes'>

export interface Typed {
  van_no: string | null
  /** Everything that the boxes say, for a week that nobody has saved yet. */
  all: Written
  /** What was typed. The rest of a saved sheet stays as another device may have left it. */
  touched: Written
  /** What stood there as the person saw it. */
  known: Written
  /** To be called when the sheet was written. What was typed since is not part of it. */
  settle: () => void
  /** To be called where no answer came. What is on file of it is not known then, and whatever these boxes say next is written. */
  doubt: () => void
}

export function typedBoxes(): Typed {
  const values = readForm('cover', boxes)
  const typed = unsettled('cover', boxes)
  // Rings that nobody typed are on no file. Emptied by hand, they claim nothing.
  const rings = typed.includes('f_exp_rings') && { exp_rings: numberIn(values.f_exp_rings!) ?? 0 }
  const some = (wanted: string[], from = values): Written => ({
    ...Object.fromEntries(
      figures.filter(box => wanted.includes(box)).map(box => [columnOf(box), numberIn(from[box]!)]),
    ),
    ...(wanted.includes('f_notes') && { notes: from.f_notes!.trim() || null }),
  })
  const filled = Object.entries(filledWith('cover', boxes)).map(([box, value]) => [box, possible(value)[0]])
  return {
    van_no: values.f_van!.trim() || null,
    all: { ...some(boxes), exp_rings: null, ...rings },
    touched: { ...some(typed), ...rings },
    known: { ...some(boxes, Object.fromEntries(filled) as typeof values), ...(isSeeded() && { exp_rings: null }) },
    settle: () => settle('cover', values),
    doubt: () => doubt('cover', values),
  }
}
