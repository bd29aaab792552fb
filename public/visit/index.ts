// The Visits page: lists a territory's stores, and opens the sheet on which a rep counts a store's shelf and writes down its order.
import { startPage } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { wireDraft } from './draft.ts'
import { wireEvents } from './events.ts'
import { wireHeldDocs } from './held/screen.ts'
import { openHeldSign, wireHeldSign } from './held/sign.ts'
import { wireLost } from './lost.ts'
import { wireUpdate } from './mail/update.ts'
import { wireLoadMail } from './mail/warehouse.ts'
import { wirePaperNotes } from './paper/notes.ts'
import { wireRaise } from './raise/wire.ts'
import { wireLeave } from './save/leave.ts'
import { wireDates } from './sheet/dates.ts'
import { redrawPast } from './sheet/draw.ts'
import { wirePast } from './sheet/past.ts'
import { wireTyped } from './sheet/typed.ts'
import { page } from './state.ts'
import { wireArrived } from './summary/turn-down.ts'
import { wireSummary } from './summary/wire.ts'

for (const wire of [wireDraft, wireEvents, wireLost, wireLeave, wireDates, wireTyped, wireArrived]) wire()
for (const wire of [wirePaperNotes, wireSummary, wireRaise, wireHeldSign, wireUpdate, wireLoadMail]) wire()
wireHeldDocs(openHeldSign)
wirePast(redrawPast)
// On this page the paper's styles apply only inside `.rnPdf`, where held documents show.
window.RN_PAPER_SCOPED = true
startPage({ name: 'Visit', page, open: comeIn })
