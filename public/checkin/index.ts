// A territory's week, as it is turned in to the office.
import { startPage } from '../page/index.ts'
import { wireNone } from './cards.ts'
import { comeIn } from './come-in.ts'
import { wireCover } from './cover/card.ts'
import { wirePast } from './past.ts'
import { wirePrint } from './print/menu.ts'
import { wireSave } from './save/index.ts'
import { page } from './state.ts'
import { wireWeek } from './week.ts'

for (const wire of [wireWeek, wirePast, wireNone, wireCover, wirePrint, wireSave]) wire()
startPage({ name: 'Check-in', page, open: comeIn })
