// Drafts: what was typed and never saved stays on the device, which offers it again when the store is opened.
import {
  isLine,
  isTyped,
  settle,
  type Boxes,
  type Device,
  type Draft,
  type Play,
  type Store,
  type Tab,
} from './play.ts'

/** The device has no draft of a store any more (`gone`), or the play can't know whether it has (`either`). */
export function forgetDraft(play: Play, { drafts }: Device, store: Store, fate: 'gone' | 'either', why: string): void {
  for (const text of drafts.get(store.id)?.typed.values() ?? []) if (isTyped(play, text)) settle(play, text, fate, why)
  drafts.delete(store.id)
}

export function forgetEverywhere(play: Play, store: Store, why: string): void {
  for (const device of play.devices) forgetDraft(play, device, store, 'either', why)
}

/** Another draft takes the place of the one that the device has of a store. Only boxes that were emptied there may still come back. */
export function replaceDraft(play: Play, device: Device, store: Store): void {
  const draft = device.drafts.get(store.id)
  const emptied = new Map([...(draft?.typed ?? [])].filter(([, text]) => !text))
  forgetDraft(play, device, store, 'either', 'another draft took its place')
  if (emptied.size) device.drafts.set(store.id, { visit: draft!.visit, typed: emptied, isSure: false })
}

/** The tab shows its call no more. What was typed there and not saved is a draft now. */
export function leave(play: Play, tab: Tab): void {
  const { sheet, device } = tab
  tab.sheet = null
  if (!sheet) return
  const { store, typed, marks, outdated, isMerged } = sheet
  for (const box of outdated)
    if (isTyped(play, typed.get(box))) settle(play, typed.get(box)!, 'either', 'another sheet has saved that box since')
  for (const part of marks.keys()) play.shelves.set(`${store.id} ${part}`, 'either')
  if (!typed.size) return
  replaceDraft(play, device, store)
  device.drafts.set(store.id, {
    visit: isMerged ? null : sheet.visit,
    typed: new Map([...(device.drafts.get(store.id)?.typed ?? []), ...typed]),
    // The play doesn't check that notes alone are offered again.
    isSure: !sheet.sharesDraft && !isMerged && [...typed.keys()].some(isLine),
  })
}

/**
 * A draft also brings back that a box was emptied. No text tells of that, so each empty box counts that was emptied in one of these drafts or sheets.
 */
export function addEmptied(typed: Boxes, shown: Record<string, string>, from: (Pick<Draft, 'typed'> | undefined)[]) {
  for (const one of from)
    for (const [box, text] of one?.typed ?? []) if (!text && !shown[box] && !typed.has(box)) typed.set(box, '')
}
