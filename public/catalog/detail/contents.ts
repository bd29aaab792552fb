// What a kit is made of, as it stands on file.
import { client } from '../../page/index.ts'

export const readContents = async (id: string) =>
  client.from('rn_product_components').select('*').eq('parent_id', id).order('position')
