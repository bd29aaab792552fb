// What stores bought and sold in three years, from all territories down to one product. People who work at a store see their own store's page here.
import { startPage } from '../page/index.ts'
import { wireCalls } from './charts/calls/card.ts'
import { wirePrices } from './charts/prices/strip.ts'
import { wireTips } from './charts/tip.ts'
import { comeIn } from './come-in.ts'
import { wireGroups } from './groups/builder.ts'
import { wireLiveNote } from './live-note.ts'
import { wireDrawing } from './rungs/draw.ts'
import { wireSteps } from './rungs/steps.ts'
import { page } from './state.ts'
import { wireStore } from './store/wire.ts'
import { wireView } from './view.ts'

for (const wire of [
  wirePrices,
  wireView,
  wireLiveNote,
  wireDrawing,
  wireSteps,
  wireGroups,
  wireStore,
  wireTips,
  wireCalls,
])
  wire()
startPage({ name: 'History', page, open: comeIn })
