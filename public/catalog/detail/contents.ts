// Reads the parts that the selected product's kit is made of.
import { client, newest } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { page, type Component } from '../state.ts'
import { detailDirty, drawKit } from './form.ts'

const readKit = async (id: string) =>
  client.from('rn_product_components').select('*').eq('parent_id', id).order('position')

/** Reads a product's kit contents and shows them in the form, which can be saved from then on. */
export const openContents = newest(readKit, ({ data, error }, id) => {
  drawKit(data, error?.message)
  page.FORM_OF = id
  return !error
})

/** A kit's contents as one text, to compare them. */
const asText = (kit: Component[]) =>
  kit.map(({ id, component_part_no, qty }) => `${id} ${component_part_no} ${qty}`).join()

/** After a save, shows what colleagues have changed in the kit, unless somebody is changing the form again. */
export async function showColleaguesKit(id: string): Promise<void> {
  const { data } = await readKit(id)
  if (!data || page.FORM_OF !== id || page.SAVING || detailDirty() || $('kit').contains(document.activeElement)) return
  page.SEL!.is_kit = data.length > 0
  if (asText(data) !== asText(page.KIT!.toSorted((a, b) => a.position - b.position))) drawKit(data)
}
