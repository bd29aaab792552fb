// A dialog that holds somebody's work, or a password that shows only once, is not left without a word.
import { $, rnConfirm } from '../../theme/index.ts'

type Box = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement
const boxesIn = (part: string) => [...$(part).querySelectorAll<Box>('input:not([type=search]), textarea, select')]

/** What stands in the boxes now is nobody's work: it was filled in, or has been written. Ticks are drawn as they are stored. */
export function markClean(part: string): void {
  for (const box of boxesIn(part)) {
    if (!(box instanceof HTMLSelectElement)) box.defaultValue = box.value
    else for (const option of box.options) option.defaultSelected = option.selected
  }
}

const isChanged = (box: Box) =>
  box instanceof HTMLSelectElement
    ? [...box.options].some(option => option.selected !== option.defaultSelected)
    : box.value !== box.defaultValue || (box instanceof HTMLInputElement && box.checked !== box.defaultChecked)

export const isTyped = (part: string): boolean => boxesIn(part).some(box => box.checkVisibility() && isChanged(box))

export const mayDiscard = async (part: string): Promise<boolean> =>
  !isTyped(part) || rnConfirm('Discard what you changed here?\n\nIt has not been saved.', { cancel: 'Keep editing' })

export const isNoted = (): Promise<boolean> =>
  rnConfirm('Have you noted the password?\n\nIt shows only here, and is gone once this closes.', {
    ok: 'Yes, close',
    cancel: 'Not yet',
    costs: true,
  })

/** Escape and Back press Cancel, too, but mean nothing by it. */
export const mayCancel = async ({ isTrusted }: Event, dialog: string): Promise<boolean> =>
  isTrusted || mayDiscard(dialog)
