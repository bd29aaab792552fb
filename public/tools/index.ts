// The page “Test data”: counts what trying the system out has left behind, and deletes it on request.
import { startPage } from '../page/index.ts'
import { wireCalls } from './calls.ts'
import { comeIn, wireScope } from './come-in.ts'
import { wireCounts } from './counts.ts'
import { page } from './state.ts'

for (const wire of [wireScope, wireCounts, wireCalls]) wire()
startPage({ name: 'Test data', page, open: comeIn })
