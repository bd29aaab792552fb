// The weeks of a territory: which stores are called on which day, and what else stands on those days.
import { startPage } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { wireGrid } from './grid/grid.ts'
import { wirePool } from './grid/pool.ts'
import { wireNotes } from './notes/dialog.ts'
import { wireTimeOff } from './off/dialog.ts'
import { renderOrg } from './org/days.ts'
import { wireNotices } from './org/dialog.ts'
import { page, whenChanged } from './state.ts'
import { wireControls } from './view/controls.ts'
import { wireSelection } from './view/select.ts'

for (const wire of [wireControls, wireGrid, wirePool, wireSelection, wireNotes, wireTimeOff, wireNotices]) wire()
whenChanged(['view'], renderOrg)
startPage({ name: 'Calendar', page, open: comeIn })
