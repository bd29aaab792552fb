// The Stock order page: suggests what the distributor has to buy for the loads of all territories and for special orders, and places the order.
import { startPage, wirePrint } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { wireCopy } from './copy.ts'
import { wireLeave } from './leave.ts'
import { wirePlace } from './place.ts'
import { page } from './state.ts'
import { wireSuggest } from './suggest.ts'
import { render } from './table.ts'
import { wireLines } from './typed.ts'

for (const wire of [wireLines, wireSuggest, wireCopy, wirePlace, wireLeave]) wire()
wirePrint('orderPrint', 'oq', render)
startPage({ name: 'Stock order', page, open: comeIn })
