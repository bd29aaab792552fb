// The page that imports a workbook of prices into the catalogue. It first shows what would change, and writes only at the press of a button.
import { startPage } from '../page/index.ts'
import { wireApply } from './apply/apply.ts'
import { wireChoices } from './choices.ts'
import { comeIn } from './come-in.ts'
import { wirePreview } from './preview/preview.ts'
import { wireTabs } from './preview/tabs.ts'
import { page } from './state.ts'

startPage({ name: 'Import', page, open: comeIn })
for (const wire of [wireChoices, wireTabs, wirePreview, wireApply]) wire()
