// The Sales Tracker: what a territory has sold over some weeks, and how it stands against its quotas.
import { startPage } from '../page/index.ts'
import { wireMore } from './cards/more.ts'
import { wireRep } from './cards/rep.ts'
import { wireSales } from './cards/sales.ts'
import { wireSold } from './cards/sold.ts'
import { wireTiles } from './cards/tiles.ts'
import { wireTurnedIn } from './cards/turned-in.ts'
import { comeIn } from './come-in.ts'
import { wireQuotas } from './quotas/card.ts'
import { page } from './state.ts'

for (const wire of [wireQuotas, wireTiles, wireRep, wireSales, wireTurnedIn, wireSold, wireMore]) wire()
startPage({ name: 'Sales Tracker', page, open: comeIn })
