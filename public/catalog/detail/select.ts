// Going from one product to the next without losing what was typed.
import { guardUnsavedWork } from '../../page/index.ts'
import { rnConfirm, $ } from '../../theme/index.ts'
import { edgesOf, oneColumn } from '../list/rows.ts'
import { changed, page } from '../state.ts'
import { openContents } from './contents.ts'
import { detailDirty } from './form.ts'
import { save, tellSave } from './save.ts'

/** Shows a product in the form. It first asks about unsaved work on the product that is there. */
export async function selectProduct(id: string): Promise<void> {
  if (page.SEL?.id !== id) {
    await page.SAVING
    if (!(await leaveDetail())) return
    page.SEL = page.PRODUCTS.find(product => product.id === id) ?? null
    page.FORM_OF = ''
    if (!page.WALKING) tellSave('')
    void changed('shown')
  }
  // On a narrow screen, the form is below the whole list, so the page scrolls to it.
  if (oneColumn.matches && !page.WALKING) $('detail').scrollIntoView()
  if (page.FORM_OF !== id || page.KIT === null) await openContents(id)
}

/** Asks before another product replaces unsaved work. Answers false if the form has to stay as it is. */
async function leaveDetail(): Promise<boolean> {
  if (!page.SEL || !detailDirty()) return true
  const answers = { ok: 'Save and carry on', cancel: 'Stay on this part' }
  return (await rnConfirm(`${page.SEL.part_no} has unsaved changes.`, answers)) && (await save()) && !detailDirty()
}

export function wireSelection(): void {
  $('save').addEventListener('click', () => void save())
  guardUnsavedWork({ isDirty: () => page.CANEDIT && detailDirty() })
  $('toList').addEventListener('click', () => scrollBy(0, (edgesOf(page.SEL?.id)?.top ?? 0) - innerHeight / 3))
}
