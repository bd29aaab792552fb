// The weeks of a territory: which stores are called on which day, and what else stands on those days.
import { startPage } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { wireGrid } from './grid/grid.ts'
import { wirePool } from './grid/pool.ts'
import { page } from './state.ts'
import { wireControls } from './view/controls.ts'

for (const wire of [wireControls, wireGrid, wirePool]) wire()
startPage({ name: 'Calendar', page, open: comeIn })
