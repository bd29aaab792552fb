// The Invoices page: lists a territory's documents, and shows one of them to be signed, submitted, mailed or voided.
import { startPage } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { wireBar } from './doc/bar.ts'
import { wireDelete } from './doc/delete.ts'
import { wireHead } from './doc/head.ts'
import { wireOpen } from './doc/open.ts'
import { wirePo } from './doc/po.ts'
import { wireStrip } from './doc/strip.ts'
import { wireVoid } from './doc/void.ts'
import { wireList } from './list/draw.ts'
import { wireCopy } from './mail/copy.ts'
import { wireWarehouse } from './mail/warehouse.ts'
import { wireUnsaved } from './sign/unsaved.ts'
import { wireSign } from './sign/window.ts'
import { page } from './state.ts'
import { wireSubmit } from './submit/after.ts'
import { wireSerials } from './submit/serials.ts'

// `wirePo` comes before `wireOpen`: after Back, a purchase order number is saved before its document closes.
for (const wire of [wireList, wirePo, wireOpen, wireHead, wireBar, wireStrip, wireDelete, wireVoid]) wire()
// `wireUnsaved` comes before `wireSerials`: over a signature that comes back, the dialog for serial numbers doesn't open by itself.
for (const wire of [wireUnsaved, wireSerials, wireSign, wireSubmit, wireWarehouse, wireCopy]) wire()
startPage({ name: 'Invoices', page, open: comeIn })
