// The Check-in page: a territory's week, as it is turned in to the office.
import { startPage } from '../page/index.ts'
import { wireNone } from './cards.ts'
import { comeIn } from './come-in.ts'
import { wireCover } from './cover/card.ts'
import { wireLoans } from './loans/card.ts'
import { wireLost } from './lost/card.ts'
import { wireOem } from './oem/card.ts'
import { wireOrgLoans } from './org/loans.ts'
import { wireOrgOem } from './org/oem.ts'
import { wireOrgSales } from './org/sales.ts'
import { wirePast } from './past.ts'
import { wirePrintMenu } from './print/menu.ts'
import { wireSales } from './sales/card.ts'
import { wireSave } from './save/index.ts'
import { page } from './state.ts'
import { wireWeek } from './week.ts'
import { wireWeeks } from './weeks/card.ts'

const headWires = [wireWeek, wirePast, wireNone, wirePrintMenu]
const sheetWires = [wireCover, wireSales, wireOem, wireWeeks, wireLoans, wireLost, wireSave]
const orgWires = [wireOrgSales, wireOrgOem, wireOrgLoans]

for (const wire of [...headWires, ...sheetWires, ...orgWires]) wire()
startPage({ name: 'Check-in', page, open: comeIn })
