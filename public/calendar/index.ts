// The Calendar page: which stores are called on which day, and the notices, notes and time off on those days.
import { startPage } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { wireDrag } from './drag/cards.ts'
import { wirePresses } from './drag/press.ts'
import { wireFrequency } from './frequency/dialog.ts'
import { wireHiding } from './frequency/hide.ts'
import { keepRoomForDays } from './grid/days.ts'
import { wireGrid } from './grid/grid.ts'
import { wirePool } from './grid/pool.ts'
import { wireMessage } from './message.ts'
import { wireNotes } from './notes/dialog.ts'
import { wireTimeOff } from './off/dialog.ts'
import { renderOrg } from './org/days.ts'
import { wireNotices } from './org/dialog.ts'
import { wireMoveCalls } from './shift/grab.ts'
import { page, whenChanged } from './state.ts'
import { wireControls } from './view/controls.ts'
import { wireSelection } from './view/select.ts'

const wires = [
  wireMessage,
  wireControls,
  keepRoomForDays,
  wireGrid,
  wirePool,
  wirePresses,
  wireDrag,
  wireFrequency,
  wireHiding,
  wireMoveCalls,
  wireSelection,
  wireNotes,
  wireTimeOff,
  wireNotices,
]
for (const wire of wires) wire()
whenChanged(['view'], renderOrg)
startPage({ name: 'Calendar', page, open: comeIn })
