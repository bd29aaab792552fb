// The list's rows, of which only those near the window are in the page.
import { longList } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import type { Product } from '../state.ts'

/** Where list and detail stand below each other, the page scrolls; else the list's own box. */
export const oneColumn = matchMedia('(max-width: 999px)')

export const { showRows, redraw, after, rowWith, edgesOf, wireRows } = longList<Product>('list', () =>
  oneColumn.matches ? document.scrollingElement! : $('listBox'),
)
