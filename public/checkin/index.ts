// A territory's week, as it is turned in to the office.
import { startPage } from '../page/index.ts'
import { wireNone } from './cards.ts'
import { comeIn } from './come-in.ts'
import { wirePast } from './past.ts'
import { page } from './state.ts'
import { wireWeek } from './week.ts'

for (const wire of [wireWeek, wirePast, wireNone]) wire()
startPage({ name: 'Check-in', page, open: comeIn })
