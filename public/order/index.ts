// What the distributor buys: the loads of every territory for three weeks, and the special orders.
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
