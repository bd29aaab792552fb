// The page "Excel cards": writes a territory's calls into the workbooks in which its stores were kept before.
import { startPage } from '../page/index.ts'
import { comeIn, wireChoices } from './come-in.ts'
import { wireFolder } from './folder.ts'
import { wireDownloads } from './report.ts'
import { page } from './state.ts'

startPage({ name: 'Excel cards', page, open: comeIn })
for (const wire of [wireChoices, wireFolder, wireDownloads]) wire()
