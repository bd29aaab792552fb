// Starts a new load ticket. It begins empty, with the list of parts open, because the rep may want only a single part.
import { boxOf, tell } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { $, rnBarDone, rnLoading } from '../../theme/index.ts'
import { page } from '../state.ts'
import { asking } from '../views.ts'
import { readPool } from './picker/list.ts'
import { lookForEarlier } from './save.ts'
import { showLoad } from './show.ts'

export async function startLoad(): Promise<void> {
  if (!page.LOC) return
  // Tells later whether the rep still waits for the ticket, and has asked for no other view.
  const isWanted = asking()
  tell('loadMsg', '')
  for (const id of ['lq', 'lps', 'lpFind']) boxOf(id).value = ''
  $('lPicker').hidden = false
  // The ticket is shown once the list of parts above it is filled, so that nothing moves afterwards.
  rnLoading(true)
  // The message that an earlier ticket was saved after all; '' if there is none.
  let earlier = ''
  try {
    ;[earlier] = await Promise.all([lookForEarlier(), readPool()])
  } finally {
    rnLoading(false)
  }
  await rnBarDone()
  if (!isWanted()) return
  page.LROWS = []
  page.LOAD = {
    id: crypto.randomUUID(),
    isSaved: false,
    isFilled: false,
    mode: 'build',
    doc_date: rnToday(),
    pulled_at: null,
    noted: 0,
    linesShown: new Set(),
  }
  showLoad()
  tell('loadMsg', earlier, 'ok')
  $('lps').focus()
}
