// The Help page: a guide for each role through its own screens, in the order in which the work comes.
import { startPage } from '../page/index.ts'
import { comeIn, wirePicker } from './come-in.ts'
import { wireTicks } from './draw.ts'
import { wirePictures } from './pictures.ts'
import { page } from './state.ts'

for (const wire of [wirePicker, wireTicks, wirePictures]) wire()
startPage({ name: 'Help & training', page, open: comeIn })
