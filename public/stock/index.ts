// The Inventory page: the stock of one van, with its counts, loads and transfers; or that of the warehouse.
import { startPage } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { wireAdd } from './count/add.ts'
import { wireLeave } from './count/leave.ts'
import { wirePost } from './count/post.ts'
import { wirePosting } from './count/posting.ts'
import { wireSheet } from './count/sheet.ts'
import { wireStart } from './count/start.ts'
import { showUnsavedCount } from './count/unsaved.ts'
import { wireLevels } from './hand/levels.ts'
import { wireHand } from './hand/list.ts'
import { wireLoad } from './load/index.ts'
import { showUnsavedLoad } from './load/unsaved.ts'
import { wireReceive } from './orders/receive.ts'
import { wireWaiting as wireOrders } from './orders/waiting.ts'
import { wireAsk } from './specials/ask.ts'
import { wireList } from './specials/list.ts'
import { page } from './state.ts'
import { wireOpen } from './transfer/open.ts'
import { wireSend } from './transfer/send.ts'
import { wireSign } from './transfer/sign.ts'
import { wireWaiting } from './transfer/waiting.ts'

for (const wire of [wireHand, wireLevels, wireLoad]) wire()
for (const wire of [wireSheet, wireAdd, wirePosting, wirePost, wireStart, wireLeave]) wire()
for (const wire of [wireSend, wireOpen, wireSign, wireWaiting]) wire()
for (const wire of [wireOrders, wireReceive, wireAsk, wireList]) wire()
startPage({ name: 'Inventory', page, open: me => comeIn(me).then(showUnsavedLoad).then(showUnsavedCount) })
