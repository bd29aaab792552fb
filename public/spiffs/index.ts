// The Incentives page: what stores paid their people in a week, the list of it for the bank, and the form that claims back cash.
import { startPage } from '../page/index.ts'
import { wireAccounts } from './accounts/card.ts'
import { wireBank } from './bank/card.ts'
import { wireCopies } from './bank/copy.ts'
import { comeIn } from './come-in.ts'
import { wireMove } from './move/card.ts'
import { wireOrg } from './org/card.ts'
import { wireNewPeople } from './people/card.ts'
import { wireRings } from './rings/card.ts'
import { page } from './state.ts'
import { wireWeek } from './week.ts'

for (const wire of [wireWeek, wireBank, wireOrg, wireAccounts, wireMove, wireNewPeople, wireRings, wireCopies]) wire()
startPage({ name: 'Incentives', page, open: comeIn })
