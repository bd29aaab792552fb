// Copies the stock order to the clipboard, for a spreadsheet or an e-mail to the supplier. Lines that the search box hides are copied, too.
import { tell } from '../page/index.ts'
import { toClipboard } from '../session/index.ts'
import { $, counted } from '../theme/index.ts'
import { ordered, orderRows } from './lines.ts'
import { linesToBuy, orderText } from './place.ts'
import { page } from './state.ts'
import { whyUnread } from './typed.ts'

/** Copies all lines that order something. */
async function copy(): Promise<void> {
  const unread = whyUnread()
  if (unread) return tell('orderMsg', unread)
  const lines = page.LINES.filter(line => ordered(line) > 0)
  const text = orderText(linesToBuy())
  try {
    const way = await toClipboard(Promise.resolve(orderRows(lines)))
    // Pasted as plain text, a part number such as 0120 would lose its zero, and another part would be ordered.
    const warning = way === 'plain' && lines.length ? ' as plain text — format Part as text before pasting' : ''
    page.COPIED = text
    // Until the order is placed, colleagues don't know of it, and its special orders are suggested again.
    const next = lines.length && text !== page.PLACED ? ' Once you have sent it, place it here, too.' : ''
    tell('orderMsg', `Copied ${counted(lines.length, 'line')}${warning}.${next}`, 'ok')
  } catch (error) {
    tell('orderMsg', `Could not copy: ${(error as Error).message}`)
  }
}

export const wireCopy = (): void => $('orderCopy').addEventListener('click', () => void copy())
