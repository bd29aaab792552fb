// The list's rows. Only those near the window are in the page.
import { longList } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import type { Product } from '../state.ts'

/** Whether the list and the form are one below the other. Then the page scrolls, and otherwise the list's own box. */
export const oneColumn = matchMedia('(max-width: 999px)')

export const { showRows, redraw, rowAfter, rowWith, edgesOf, wireRows } = longList<Product>('list', () =>
  oneColumn.matches ? document.scrollingElement! : $('listBox'),
)
