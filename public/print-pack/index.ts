// Prints a week's documents as one job. Opened by the check-in sheet, in a tab of its own.
import { client, readLetterhead, tell } from '../page/index.ts'
import { rnPaperStyle } from '../paper/index.ts'
import { rnProfile, rnSessionGuard } from '../session/index.ts'
import { $, counted, draw, html, rnLoading } from '../theme/index.ts'
import { sheetsOf, takePack } from './pack.ts'

/** Whether somebody was signed in when the page opened. */
let isSignedIn = false
/** The address that the check-in sheet has given to lead back to it. */
let returnTo: unknown

/** Matches the addresses of this application's own pages: the page leads to no other. */
const pageAddress = /^[a-z-]+\.html(\?[^#]*)?$/i

function goBack(): void {
  if (history.length > 1) return history.back()
  location.assign(
    typeof returnTo === 'string' && pageAddress.test(returnTo) && !returnTo.includes('//') ? returnTo : 'checkin.html',
  )
}

/** Says why there is nothing to print, and what to do (`next`). */
function sayWhyEmpty(why: string, next: string): void {
  draw($('what'), html`<span class="gold">${why}</span>`)
  tell('msg', next, 'busy')
}

async function open(): Promise<void> {
  const {
    data: { session },
  } = await client.auth.getSession()
  if (!session) return sayWhyEmpty('Not signed in.', 'Open this from the check-in sheet.')
  const { data: me } = await rnProfile(client, session)
  isSignedIn = true
  const pack = takePack()
  returnTo = pack.from
  if (!Array.isArray(pack.ids) || !pack.ids.length) {
    return sayWhyEmpty('Nothing to print.', 'On the check-in sheet press Print, then All invoices.')
  }
  $('what').textContent = pack.label ?? ''
  await showAndPrint(pack.ids, me?.distributor_id ?? '')
}

async function showAndPrint(ids: string[], distributor: string): Promise<void> {
  const { dist: letterhead, error } = await readLetterhead(distributor)
  const { sheets, voided } = await sheetsOf(ids, letterhead)
  draw($('stack'), html`${sheets}`)
  const missingCount = ids.length - sheets.length - voided.length
  if (missingCount || voided.length) {
    tell(
      'msg',
      html`<span class="gold">${voided.length > 0 && `Void by now, and NOT in this pack: ${voided.join(', ')}. `}${
        missingCount > 0 &&
        `${missingCount} of ${ids.length} could not be loaded and are NOT in this pack. Open them individually from the Invoices screen.`
      }</span>`,
    )
  } else if (error) {
    tell('msg', html`<span class="gold">The letterhead could not be read: ${error}</span>`)
  } else {
    tell('msg', `${counted(sheets.length, 'document')}, one per page.`, 'ok')
    // The printing begins without another press, because the button that led here said Print. It waits a moment: a sheet that is still being laid out
    // would be split over two pages.
    setTimeout(() => window.print(), 400)
  }
}

rnPaperStyle()
rnSessionGuard(client, () => isSignedIn)
$('back').addEventListener('click', goBack)
$('print').addEventListener('click', () => window.print())
rnLoading(true)
void open().finally(() => rnLoading(false))
