// The accounts page: the list of a territory's stores, and the record of each store.
import { startPage } from '../page/index.ts'
import { budgetCard } from './budget/card.ts'
import { wireBulkType } from './checks/bulk-type.ts'
import { wireDateChecks } from './checks/dates.ts'
import { comeIn } from './come-in.ts'
import { contactsCard } from './contacts/card.ts'
import { wireContacts } from './contacts/editor.ts'
import { wireLoginDialog } from './contacts/login-dialog.ts'
import { equipmentCard, wireEquipment } from './equipment/card.ts'
import { historyCard, wireHistory } from './history/card.ts'
import { spiffCard, wireSpiff } from './incentives/card.ts'
import { wireList } from './list/card.ts'
import { wireDone } from './list/done.ts'
import { wireOrphans } from './list/orphans.ts'
import { wireNew } from './new/card.ts'
import { peopleCard, wirePeople } from './people/card.ts'
import { setCards } from './record/cards.ts'
import { wireLeave } from './record/leave.ts'
import { wireOpen } from './record/open.ts'
import { wireRoa } from './record/roa.ts'
import { wireSave } from './record/save.ts'
import { wireRetire } from './retire/delete.ts'
import { runsheetCard } from './runsheet/card.ts'
import { wireRunsheet } from './runsheet/import.ts'
import { settingsCard, wireSettings } from './settings/card.ts'
import { shelfCard, wireShelf } from './shelf/card.ts'
import { page } from './state.ts'

/** What an account's record consists of, in the order in which it is saved. */
setCards([
  settingsCard,
  contactsCard,
  peopleCard,
  shelfCard,
  runsheetCard,
  spiffCard,
  equipmentCard,
  historyCard,
  budgetCard,
])

startPage({ name: 'Accounts', page, open: comeIn })
for (const wire of [wireDone, wireList, wireOrphans, wireBulkType, wireDateChecks, wireNew]) wire()
for (const wire of [wireSettings, wireContacts, wireLoginDialog, wirePeople, wireShelf]) wire()
for (const wire of [wireSpiff, wireEquipment, wireHistory]) wire()
for (const wire of [wireRunsheet, wireOpen, wireSave, wireRoa, wireRetire, wireLeave]) wire()
