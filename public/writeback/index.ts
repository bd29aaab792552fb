// Puts the calls of a territory onto the workbooks that its stores were kept in before.
import { startPage } from '../page/index.ts'
import { comeIn, wireChoices } from './come-in.ts'
import { wireFolder } from './folder.ts'
import { wireDownloads } from './report.ts'
import { page } from './state.ts'

startPage({ name: 'Excel cards', page, open: comeIn })
for (const wire of [wireChoices, wireFolder, wireDownloads]) wire()
