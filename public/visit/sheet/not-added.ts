// A rep may type a part below the sheet, and forget to press Add.
import { typedIn } from '../../page/index.ts'
import { page } from '../state.ts'

/** Names the part that is typed below the sheet and isn't on the call; blank if there is none. */
export function notAdded(): string {
  const part = !page.READONLY && typedIn('addPart')
  return part ? `${part} is typed on the sheet, but not added.` : ''
}
