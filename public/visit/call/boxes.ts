// The boxes around the count sheet, in which the rep types about the call as a whole.
import { typedFields, type CallHead, type TypedField } from '../../data/index.ts'
import { boxOf } from '../../page/index.ts'

const textIn = (text: string) => text.trim() || null

/** The boxes by the fields that they hold: the id of each, and how its text is read. Blank is null. */
const boxes: { [Name in TypedField]: { id: string; read: (text: string) => CallHead[Name] | null } } = {
  visit_date: { id: 'visitDate', read: textIn },
  week_ending: { id: 'weekEnding', read: textIn },
  notes: { id: 'visitNotes', read: textIn },
}

/** What is in each box, letter by letter. */
export const boxTexts = (): string[] => typedFields.map(field => boxOf(boxes[field].id).value)

/** What the rep has typed about the call, as it is saved. */
export const typedAbout = (): Pick<CallHead, TypedField> =>
  Object.fromEntries(typedFields.map(field => [field, boxes[field].read(boxOf(boxes[field].id).value)])) as Pick<
    CallHead,
    TypedField
  >

/** Fills the boxes with what was saved of the call. `isLocked`: the call is finished, and can only be read. */
export function fillBoxes(call: Pick<CallHead, TypedField> | null, isLocked: boolean): void {
  for (const field of typedFields) {
    const box = boxOf(boxes[field].id)
    box.value = String(call?.[field] ?? '')
    box.disabled = isLocked
  }
}
