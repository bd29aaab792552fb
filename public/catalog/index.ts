// The catalogue: everybody reads it, admins edit it.
import { startPage } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { wireForm } from './detail/form.ts'
import { wireSelection } from './detail/select.ts'
import { wireWalk } from './detail/walk.ts'
import { wireExport } from './export/export.ts'
import { wireList } from './list/list.ts'
import { wireDialogs } from './new/dialogs.ts'
import { wireNewList } from './new/list.ts'
import { wireNewProduct } from './new/product.ts'
import { page } from './state.ts'

startPage({ name: 'Catalog', page, open: comeIn })
for (const wire of [wireForm, wireList, wireSelection, wireWalk, wireDialogs, wireNewList, wireNewProduct, wireExport])
  wire()
