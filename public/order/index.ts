// The Stock order page: suggests what the distributor has to buy for the loads of all territories and for special orders, and places the order.
import { startPage } from '../page/index.ts'
import { $ } from '../theme/index.ts'
import { comeIn } from './come-in.ts'
import { wireCopy } from './copy.ts'
import { wireLeave } from './leave.ts'
import { wirePlace } from './place.ts'
import { page } from './state.ts'
import { wireSuggest } from './suggest.ts'
import { wireLines } from './typed.ts'

for (const wire of [wireLines, wireSuggest, wireCopy, wirePlace, wireLeave]) wire()
$('orderPrint').addEventListener('click', () => window.print())
startPage({ name: 'Stock order', page, open: comeIn })
