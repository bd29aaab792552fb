// Asks before somebody leaves a dialog with unsaved work, or with a password that is shown only once.
import { $, rnConfirm } from '../../theme/index.ts'

type Box = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement
const boxesIn = (areaId: string) => [...$(areaId).querySelectorAll<Box>('input:not([type=search]), textarea, select')]

/**
 * Takes what the boxes hold now as saved, so that only later changes count as unsaved work. That doesn't apply to ticks: they are always compared
 * with the ones that were drawn.
 */
export function markClean(areaId: string): void {
  for (const box of boxesIn(areaId)) {
    if (!(box instanceof HTMLSelectElement)) box.defaultValue = box.value
    else for (const option of box.options) option.defaultSelected = option.selected
  }
}

/** Whether another option is chosen than the one that was drawn: the marked one, or the first if none is marked. */
const isOtherChosen = ({ options, selectedIndex }: HTMLSelectElement) =>
  options.length > 0 &&
  selectedIndex !==
    Math.max(
      [...options].findLastIndex(one => one.defaultSelected),
      0,
    )

const isChanged = (box: Box) =>
  box instanceof HTMLSelectElement
    ? isOtherChosen(box)
    : box.value !== box.defaultValue || (box instanceof HTMLInputElement && box.checked !== box.defaultChecked)

export const hasUnsavedInput = (areaId: string): boolean =>
  boxesIn(areaId).some(box => box.checkVisibility() && isChanged(box))

export const askDiscard = (): Promise<boolean> =>
  rnConfirm('Discard what you changed here?\n\nIt has not been saved.', { cancel: 'Keep editing' })

/** Whether the dialog or panel `areaId` may close. If it has unsaved input, the person is asked. */
export const mayDiscard = (areaId: string): true | Promise<boolean> => !hasUnsavedInput(areaId) || askDiscard()

export const askPasswordNoted = (): Promise<boolean> =>
  rnConfirm('Have you noted the password?\n\nIt shows only here, and is gone once this closes.', {
    ok: 'Yes, close',
    cancel: 'Not yet',
    isCostly: true,
  })

/** Whether a new password may disappear from the screen. If one still shows, the person is asked whether they have noted it. */
export const mayHidePassword = (areaId: string): true | Promise<boolean> =>
  !$(areaId).querySelector('[data-copy]')?.checkVisibility() || askPasswordNoted()

/**
 * Whether Escape or Back may close the dialog `areaId`. Asks if a new password still shows, and if there is unsaved work: somebody who presses these
 * keys hasn't said that either may be lost.
 */
export function mayLeave(areaId: string): true | Promise<boolean> {
  const mayHide = mayHidePassword(areaId)
  return mayHide === true ? mayDiscard(areaId) : mayHide.then(yes => yes && mayDiscard(areaId))
}
