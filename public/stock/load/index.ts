// The load ticket: filled, saved for the warehouse, and received.
import { wirePrint } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { isReceiving } from './ticket.ts'
import { wireLeaving } from './leave.ts'
import { wirePadding } from './padding.ts'
import { wirePicker } from './picker/typed.ts'
import { pressReceive } from './receive.ts'
import { restockLoad } from './restock.ts'
import { saveLoad } from './save.ts'
import { startLoad } from './start.ts'
import { suggestLoad } from './suggest.ts'
import { renderLoad } from './table.ts'
import { wireLines } from './typed.ts'
import { wireWaiting } from './waiting.ts'

export function wireLoad(): void {
  for (const wire of [wireWaiting, wireLines, wirePicker, wireLeaving]) wire()
  wirePadding(() => {
    if (!isReceiving()) void suggestLoad()
  })
  $('loadBtn').addEventListener('click', () => void startLoad())
  $('loadSuggest').addEventListener('click', () => void suggestLoad())
  $('loadRestock').addEventListener('click', () => void restockLoad())
  $('loadSave').addEventListener('click', () => void saveLoad())
  $('loadReceive').addEventListener('click', () => void pressReceive())
  wirePrint('loadPrint', 'lq', renderLoad)
}
