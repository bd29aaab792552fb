// A territory's documents: listed, shown, signed, submitted, and taken back.
import { startPage } from '../page/index.ts'
import { comeIn } from './come-in.ts'
import { page } from './state.ts'

startPage({ name: 'Invoices', page, open: comeIn })
