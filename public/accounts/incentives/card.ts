// The Incentives card of a store's record: what the store pays its people. It has its own Save button, because saved counts are paid out.
import { tell } from '../../page/index.ts'
import type { RecordCard } from '../record/cards.ts'
import { isInternal, page, whenChanged } from '../state.ts'
import { wireColumns } from './columns/editor.ts'
import { discard } from './draft.ts'
import { setSections, wireDrawing } from './face.ts'
import { load, showAccount } from './load.ts'
import { reportSections, wireReport } from './report/card.ts'
import { saveCounts } from './save/save.ts'
import { wireSaving } from './save/week.ts'
import { heldCounts, redraw, rosterPeople, spiff } from './state.ts'
import { wireTyped } from './typed.ts'

export const spiffCard: RecordCard = {
  at: 'spiffBody',
  // Nobody is paid on the territory's own accounts, such as the one for write-offs.
  read: async account => isInternal(account.id) || load(account),
  seed: ({ id }) => showAccount(id),
}

export function wireSpiff(): void {
  page.SPIFF = {
    forAccount: () => spiff.FOR,
    isDirty: () => spiff.DIRTY,
    held: heldCounts,
    say: message => tell('spiffMsg', message, 'ok'),
    load,
    discard,
    save: saveCounts,
  }
  setSections(reportSections)
  wireDrawing()
  wireTyped()
  wireReport()
  wireColumns()
  wireSaving()
  whenChanged(['people'], () => {
    rosterPeople()
    return redraw('grids')
  })
  // Shows the card anew when the catalogue was read: columns are named after products, and hidden if the store no longer carries the product.
  whenChanged(['catalogue'], () => showAccount(spiff.FOR ?? ''))
}
