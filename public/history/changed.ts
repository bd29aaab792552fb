import { changes } from '../page/index.ts'

/**
 * `store`: the page knows which store it shows, and that store's own reports can be read. `report`: the choice or the figures have changed, and the
 * report is redrawn. `drawn`: its cards are on the page.
 */
export const { changed, whenChanged } = changes<'store' | 'report' | 'drawn'>()
