// The Warehouse page: loads are pulled and verified, deliveries go out and are signed for.
import { startPage } from '../page/index.ts'
import { rnPaperStyle } from '../paper/index.ts'
import { comeIn } from './come-in.ts'
import { wireDrop } from './drop/wire.ts'
import { wireLoad } from './load/index.ts'
import { wireQueue } from './queue/draw.ts'
import { wireRound } from './round/draw.ts'
import { page } from './state.ts'
import { wireViews } from './views.ts'

for (const wire of [wireViews, wireQueue, wireLoad, wireRound, wireDrop]) wire()
rnPaperStyle()
startPage({ name: 'Warehouse', page, open: comeIn })
