import { changes } from '../page/index.ts'

/**
 * Events of this page. `store`: it is known which store the page shows, so the store's own reports can be read. `report`: the figures, or what is
 * chosen, have changed, so the report is redrawn. `drawn`: the report's cards are on the page.
 */
export const { changed, whenChanged } = changes<'store' | 'report' | 'drawn'>()
