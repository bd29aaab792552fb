// The boxes on the sheet's cover, except for the receipts. They are filled again after every reading, but typed values stay.
import { possibleValues, type Insert } from '../../data/index.ts'
import {
  changedNames,
  fill,
  filledWith,
  forgetTyped,
  noteSaved,
  noteUnanswered,
  readForm,
  typeAgain,
  unsavedBoxes,
  type UnsavedBox,
} from '../../page/index.ts'
import { numberIn } from '../../session/index.ts'
import { page } from '../state.ts'
import { sheetWasRead } from '../period/reading.ts'
import { ringsDue } from './carried.ts'

/** The ids of the boxes for expenses. */
export const EXP_IDS = ['f_exp_rings', 'f_exp_auto', 'f_exp_travel', 'f_exp_gas', 'f_exp_demo']
/** The ids of all boxes that hold a number. */
const figureBoxes = ['f_ending_mileage', ...EXP_IDS]
/** The ids of the boxes on the check-in sheet's cover, without those for receipts and payments. */
const boxNames = [...figureBoxes, 'f_van', 'f_notes']

/** The columns of `rn_week_checkins` that boxes on the sheet's cover fill with numbers. */
type Column = 'ending_mileage' | 'exp_rings' | 'exp_auto' | 'exp_travel' | 'exp_gas' | 'exp_demo'
/** The column that a box fills: its id without “f_”. */
const columnOf = (box: string) => box.slice(2) as Column

/** An amount as somebody would type it: 12, or 12.50 */
export const inBox = (amount: number | null | undefined): string =>
  amount === null || amount === undefined ? '' : Number(amount).toFixed(2).replace(/\.00$/, '')

/**
 * Whether the page fills the box "Rings" by itself, with the cash payouts that the rep claims back (`ringsDue`). It does so until an amount is saved
 * in the box, or the sheet is turned in.
 */
const isSeeded = (): boolean => !page.SHEET?.submitted_at && (page.SHEET?.exp_rings ?? null) === null

/** What the page fills into the box "Rings" by itself. */
function ringsSeed(): string {
  const { DATA, UNREAD } = page
  const cash = DATA && sheetWasRead(UNREAD) && !UNREAD.includes('spiff') ? ringsDue(DATA.spiff) : 0
  return cash ? cash.toFixed(2) : ''
}

/** Fills the boxes of the sheet's cover, and calls `whenFilled` after each. A box that is in use is filled once the person has left it. */
export function fillBoxes(whenFilled: () => void): void {
  const { SHEET, TSET } = page
  const values = {
    ...Object.fromEntries(EXP_IDS.map(box => [box, inBox(SHEET?.[columnOf(box)])])),
    ...(isSeeded() && { f_exp_rings: ringsSeed() }),
    f_ending_mileage: String(SHEET?.ending_mileage ?? ''),
    f_van: TSET.van_no ?? '',
    f_notes: SHEET?.notes ?? '',
  }
  fill('cover', values, whenFilled)
}

/** Notes that the van's number is saved, even if the rest of the sheet can't be. */
export const noteSavedVan = (van_no: string | null): void => noteSaved('cover', { f_van: van_no ?? '' })

/** Forgets what is typed in the boxes. Called before another week is shown. */
export const forgetBoxes = (): void => forgetTyped('cover', boxNames)

/** Whether a box holds something that is not saved. */
export const boxesTyped = (): boolean => changedNames('cover', boxNames).length > 0

/** What is typed in the boxes and not saved, to be put back by `typeBoxesAgain`. */
export const typedInBoxes = (): UnsavedBox[] => unsavedBoxes('cover', boxNames)

/** Puts back what was typed in the boxes. Answers the labels of boxes that are locked now. */
export const typeBoxesAgain = (typed: UnsavedBox[]): string[] => typeAgain('cover', typed)

/** The columns of the sheet that the boxes fill. */
type Written = Pick<Insert<'rn_week_checkins'>, Column | 'notes'>

/** What the boxes of the sheet's cover say when somebody presses Save. */
export interface TypedCover {
  van_no: string | null
  /** The van's number with which its box was filled. */
  knownVan: string | null
  /** Everything that the boxes say, for a week that nobody has saved yet. */
  all: Written
  /** Only what was typed, for a sheet that is on file already: another device may have changed the rest of it. */
  touched: Written
  /** What was on file when the boxes were filled. `exp_rings` is null as long as the page fills the box "Rings" by itself. */
  known: Written
  /** To be called when the sheet was saved. What was typed in the boxes during the save still counts as unsaved. */
  noteSaved: () => void
  /** To be called when the save got no answer. Nobody knows then what is on file, so the next save sends the changed boxes again. */
  noteUnanswered: () => void
}

export function typedBoxes(): TypedCover {
  const values = readForm('cover', boxNames)
  // The ids of the boxes that somebody has changed.
  const typed = changedNames('cover', boxNames)
  // The box "Rings" is saved only if somebody has typed in it. Emptied by hand, it is saved as 0, and claims nothing.
  const rings = typed.includes('f_exp_rings') && { exp_rings: numberIn(values.f_exp_rings!) ?? 0 }
  // The columns that the boxes `wanted` fill, with the values in these boxes. `from`: other texts, to be used instead of those in the boxes.
  const columnsOfBoxes = (wanted: string[], from = values): Written => ({
    ...Object.fromEntries(
      figureBoxes.filter(box => wanted.includes(box)).map(box => [columnOf(box), numberIn(from[box]!)]),
    ),
    ...(wanted.includes('f_notes') && { notes: from.f_notes!.trim() || null }),
  })
  // What the page has last filled into each box.
  const filled = Object.fromEntries(
    Object.entries(filledWith('cover', boxNames)).map(([box, value]) => [box, possibleValues(value)[0]]),
  ) as typeof values
  return {
    van_no: values.f_van!.trim() || null,
    knownVan: filled.f_van || null,
    all: { ...columnsOfBoxes(boxNames), exp_rings: null, ...rings },
    touched: { ...columnsOfBoxes(typed), ...rings },
    known: {
      ...columnsOfBoxes(boxNames, filled),
      ...(isSeeded() && { exp_rings: null }),
    },
    noteSaved: () => noteSaved('cover', values),
    noteUnanswered: () => noteUnanswered('cover', values),
  }
}
