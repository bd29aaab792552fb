// Reads the bank's workbook that the rep has chosen. It never leaves the device.
import { tell } from '../../page/index.ts'
import { openWorkbook, rnNotASheet, rowsOf, withCellTexts } from '../../session/index.ts'
import { $, html, type Markup } from '../../theme/index.ts'
import { build } from '../build.ts'
import { page } from '../state.ts'
import { tabOf, type Tab } from './tabs.ts'

/** Counts the files that were chosen: of two that are being read, only the later one counts. */
let lastRequest = 0

const lockedWords = (name: string): Markup => html`
  <p><b>${name} has a password to open it, and Fieldhand cannot open a locked file.</b> To bring it in:</p>
  <ol>
    <li>Open it in Excel and type the password.</li>
    <li>File › Info › Protect Workbook › <b>Encrypt with Password</b>, clear the box, and press OK.</li>
    <li>Save it as a copy, and load that copy here.</li>
  </ol>
  <p>The copy without a password still holds the bank's payout details, so delete it once it has been brought in, and do not email it. A sheet that is only protected from editing reads as it is.</p>`

/** Answers the workbook's tabs, or else the message that says why it can't be used. */
async function tabsOf(file: File): Promise<Tab[] | Markup | string> {
  try {
    const { SheetNames, Sheets } = await openWorkbook(file, withCellTexts)
    const tabs = SheetNames.map(name =>
      tabOf(
        name,
        rowsOf(Sheets[name]!, () => true),
      ),
    )
    if (tabs.some(({ kind }) => kind === 'payments')) return tabs
    return `No tab in this workbook has payments on it (a Name, a Date and an Amount column). Tabs: ${SheetNames.join(', ')}.`
  } catch (error) {
    const why = error instanceof Error ? error.message : String(error)
    return /password/i.test(why) ? lockedWords(file.name) : `That file could not be read as a spreadsheet: ${why}`
  }
}

/** Says why a file can't be used, and scrolls to the message: on a phone it is below the screen. */
function refuse(why: Markup | string): void {
  tell('message', why)
  $('message').scrollIntoView({ block: 'nearest' })
}

export async function readFile(file: File): Promise<void> {
  const requestNumber = ++lastRequest
  const whyNoSheet = rnNotASheet(file)
  if (whyNoSheet) return refuse(whyNoSheet)
  tell('message', `Reading ${file.name}…`, 'busy')
  const tabs = await tabsOf(file)
  if (requestNumber !== lastRequest) return
  if (!Array.isArray(tabs)) return refuse(tabs)
  page.BOOK = { file: file.name, tabs, payoutSide: null }
  tell('message', '')
  build()
  $('said').scrollIntoView({ block: 'nearest' })
}
