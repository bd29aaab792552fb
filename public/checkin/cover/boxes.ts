// What is typed on the cover, beside the receipts. The boxes are filled again after every reading, and those with something typed keep it.
import type { Insert } from '../../data/index.ts'
import { fill, isUnsettled, numberIn, readForm, settle } from '../../page/index.ts'
import { page } from '../state.ts'
import { cashOf } from '../period/sums.ts'
import { sheetWasRead } from '../period/reading.ts'

export const EXP_IDS = ['f_exp_rings', 'f_exp_auto', 'f_exp_travel', 'f_exp_gas', 'f_exp_demo']
const figures = ['f_ending_mileage', ...EXP_IDS]
const boxes = [...figures, 'f_van', 'f_notes']

type Figures = Pick<Insert<'rn_week_checkins'>, 'ending_mileage' | 'exp_rings' | 'exp_auto' | 'exp_travel' | 'exp_gas' | 'exp_demo'>
const columnOf = (box: string) => box.slice(2) as keyof Figures

/** Dollars as somebody would type them. */
export const inBox = (amount: number | null | undefined): string =>
  (amount === null || amount === undefined ? '' : Number(amount).toFixed(2).replace(/\.00$/, ''))

/** The rep is owed what went out in cash. A sheet that is saved says itself what is claimed, also when that is nothing. */
function seed(): string {
  const { DATA, SHEET, UNREAD } = page
  const cash = DATA && !SHEET && sheetWasRead(UNREAD) && !UNREAD.includes('spiff') ? cashOf(DATA) : 0
  return cash ? cash.toFixed(2) : ''
}

export function fillBoxes(): void {
  const { SHEET, TSET } = page
  fill('cover', {
    ...Object.fromEntries(EXP_IDS.map(box => [box, inBox(SHEET?.[columnOf(box)])])),
    ...(!SHEET && { f_exp_rings: seed() }),
    f_ending_mileage: String(SHEET?.ending_mileage ?? ''), f_van: TSET.van_no ?? '', f_notes: SHEET?.notes ?? '',
  })
}

/** Another week comes in, and what is typed belongs to this one. */
export const forgetBoxes = (): void => settle('cover', readForm('cover', boxes))

export const boxesTyped = (): boolean => isUnsettled('cover', boxes)

export interface Typed {
  van_no: string | null
  /** Only what is not on file as it stands here: the rest is as another device may have left it. */
  sheet: Figures & { notes?: string | null }
  /** To be called when the sheet was written. What was typed since is not part of it. */
  settle: () => void
}

export function typedBoxes(): Typed {
  const values = readForm('cover', boxes)
  const stored = (column: keyof Figures) => (page.SHEET?.[column] === undefined || page.SHEET[column] === null ? null : Number(page.SHEET[column]))
  const sheet: Typed['sheet'] = {}
  for (const box of figures) {
    const figure = numberIn(values[box]!)
    if (figure !== stored(columnOf(box))) sheet[columnOf(box)] = figure
  }
  const notes = values.f_notes!.trim() || null
  if (notes !== (page.SHEET?.notes ?? null)) sheet.notes = notes
  return { van_no: values.f_van!.trim() || null, sheet, settle: () => settle('cover', values) }
}
