// Going from one product to the next without losing what was typed.
import { rnConfirm, $ } from '../theme/index.ts'
import { detailDirty, drawDetail, drawKit } from './detail.ts'
import { keepSelInView, markSelected } from './list.ts'
import { after, edgesOf, oneColumn } from './rows.ts'
import { save, sayOfSave } from './save.ts'
import { client, page, wordsOf } from './state.ts'

/** Of two products picked in a row, the first one's contents may come last. */
let opened = 0

export async function selectProduct(id: string): Promise<void> {
  if (page.SEL?.id !== id) {
    await page.SAVING
    if (!await leaveDetail()) return
    page.SEL = page.PRODUCTS.find(product => product.id === id) ?? null
    page.FORM_OF = ''
    if (!page.WALKING) sayOfSave('')
    drawDetail()
    markSelected()
    keepSelInView()
  }
  // It stands below the whole list.
  if (oneColumn.matches && !page.WALKING) $('detail').scrollIntoView()
  if (page.FORM_OF === id && page.KIT !== null) return
  const turn = ++opened
  const { data, error } = await client.from('rn_product_components').select('*').eq('parent_id', id).order('position')
  if (turn !== opened) return
  drawKit(error ? null : data, error ? wordsOf(error) : '')
  page.FORM_OF = id
}

/** Asks before another product replaces unsaved work; false to stay. */
export async function leaveDetail(): Promise<boolean> {
  if (!page.SEL || !detailDirty()) return true
  if (!await rnConfirm(`${page.SEL.part_no} has unsaved changes.`, { ok: 'Save and carry on', cancel: 'Stay on this part' })) return false
  return await save() && !detailDirty()
}

/** Saves and opens the next product, the cursor in the same box: a column of figures is typed without the mouse. */
export async function saveAndNext(): Promise<void> {
  if (page.WALKING) return
  page.WALKING = true
  try {
    await saveAndNextOnce()
  } finally {
    page.WALKING = false
  }
}

async function saveAndNextOnce(): Promise<void> {
  if (!await save()) return
  const next = after(page.SEL?.id)
  if (next) await selectProduct(next.id)
  else sayOfSave('Saved — that was the last one in this list.', 'ok')
}

/** In one column the list's headings and the detail stop below the page's own head, where that stays. */
const measureHead = (header: HTMLElement) => {
  const stays = getComputedStyle(header).position === 'sticky'
  document.documentElement.style.setProperty('--head', `${stays ? header.offsetHeight : 0}px`)
}

export function wireDetail(): void {
  const header = document.querySelector('header')!
  new ResizeObserver(() => measureHead(header)).observe(header)
  $('save').addEventListener('click', () => void save())
  $('toList').addEventListener('click', () => scrollBy(0, (edgesOf(page.SEL?.id)?.top ?? 0) - innerHeight / 3))
  $('form').addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.isComposing || !page.CANEDIT || !(event.target instanceof HTMLInputElement)) return
    event.preventDefault()
    void saveAndNext()
  })
}
