// The stores of a territory, and the record behind each.
import { startPage } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { budgetCard } from './budget/card.ts'
import { historyCard, wireHistory } from './history/card.ts'
import { setCards } from './record/cards.ts'
import { wireLeave } from './record/leave.ts'
import { wireSave } from './record/save.ts'
import { wireRemove } from './remove.ts'
import { settingsCard, wireSettings } from './settings/card.ts'
import { shelfCard, wireShelf } from './shelf/card.ts'
import { page } from './state.ts'

/** What an account's record consists of, in the order in which it is saved. */
setCards([settingsCard, shelfCard, historyCard, budgetCard])

startPage({ name: 'Accounts', page, open: comeIn })
for (const wire of [wireRemove, wireSettings, wireShelf, wireHistory, wireSave, wireLeave]) wire()
