import { changes } from '../page/index.ts'

/**
 * `store`: it is known whose store the page shows, and its own reports can be read. `report`: choice or figures are others, and the report
 * is drawn anew. `drawn`: its cards stand on the page.
 */
export const { changed, whenChanged } = changes<'store' | 'report' | 'drawn'>()
