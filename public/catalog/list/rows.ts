// The list's rows. Only those in sight, and some above and below them, are elements of the page.
import { longList } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import type { Product } from '../state.ts'

/** Whether the list and the form are one below the other. Then the page scrolls, and otherwise the list's own box. */
export const oneColumn = matchMedia('(max-width: 999px)')

/**
 * `showRows` fills the list, and `redraw` draws one row again. `rowAfter` answers the next product, `rowWith` the element that shows a product, and
 * `edgesOf` where its row begins and ends in the window. `wireRows` draws rows as the list is scrolled.
 */
export const { showRows, redraw, rowAfter, rowWith, edgesOf, wireRows } = longList<Product>('list', () =>
  oneColumn.matches ? document.scrollingElement! : $('listBox'),
)
