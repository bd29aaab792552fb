// What a van holds, counted, loaded and handed on; or the warehouse behind all vans.
import { startPage } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { wireLevels } from './hand/levels.ts'
import { wireHand } from './hand/list.ts'
import { wireLoad } from './load/index.ts'
import { page } from './state.ts'

for (const wire of [wireHand, wireLevels, wireLoad]) wire()
startPage({ name: 'Inventory', page, open: comeIn })
