// Warnings about a commission report, shown before its counts are put into the grid. The report can be used in spite of them.
import { money, norm, tidy, unreadWords } from '../../../session/index.ts'
import { counted } from '../../../theme/index.ts'
import type { Report, SoldLine, SubtotalCheck } from './read.ts'

const SECTION_NAMES: Record<string, string> = { ADV: 'Advisors', TEC: 'Technicians', PART: 'Parts' }
export const sectionName = (type: string): string => SECTION_NAMES[type] ?? type

/** Whether a seller has a name. Where the store's system knows none, it writes a placeholder in brackets. */
const isNamed = (who: string) => !!who && !/^\[.*\]$/.test(who)
/** The payee's name in the commission report, or the payee's number if there is none. */
export const payeeName = ({ who, code }: Pick<SoldLine, 'who' | 'code'>): string => (isNamed(who) ? who : code)

export const agreesWithSubtotal = ({ readSum, stated }: SubtotalCheck): boolean => stated === null || readSum === stated

/** Names the sections of a commission report whose lines don't add up to its own subtotal; blank if all do. */
function failedChecks(checks: Map<string, SubtotalCheck>, words: (check: SubtotalCheck) => string): string {
  const some = [...checks].filter(([, check]) => !agreesWithSubtotal(check))
  return some.map(([type, check]) => `${sectionName(type)}: ${words(check)}`).join('; ')
}

/** What somebody should know of a commission report. `account`: the name of the open account. */
export function warningsOf({ lines, services, money: paid, dealership, unread }: Report, account: string): string[] {
  const countWarning = failedChecks(
    services,
    ({ readSum, stated }) => `read ${tidy(readSum)} services, the file's own subtotal says ${tidy(stated)}`,
  )
  const moneyWarning = failedChecks(
    paid,
    ({ readSum, stated }) => `read ${money(readSum)}, the file says ${money(stated)}`,
  )
  // The usual sections that this report lacks.
  const missing = Object.keys(SECTION_NAMES).filter(type => !services.has(type))
  // The numbers of those sellers for whom the commission report has no name. The parts department needs none.
  const namelessCodes = new Set(
    lines.filter(({ type, who }) => type !== 'PART' && !isNamed(who)).map(({ code }) => code),
  )
  const reversalCount = lines.filter(({ qty }) => qty < 0).length
  const isOtherStore = !!dealership && !!account && norm(dealership) !== norm(account)
  return [
    unread.length && `${unreadWords(unread)} — their lines are left out. Type them into the grid yourself.`,
    countWarning && `CHECKSUM FAILED — ${countWarning}. Do not import this until it is understood.`,
    moneyWarning && `THE MONEY DOES NOT RECONCILE — ${moneyWarning}. Do not pay from this until it is understood.`,
    ...missing.map(type => `No ${type} rows in this file — that section is left exactly as it is, not cleared.`),
    namelessCodes.size &&
      `${counted(namelessCodes.size, 'payee')} ${namelessCodes.size === 1 ? 'has' : 'have'} a code but no name (${[...namelessCodes].join(', ')}) — they still earned, and need matching to a person.`,
    reversalCount && `${counted(reversalCount, 'line is', 'lines are')} negative — a reversal. Kept.`,
    isOtherStore &&
      `THIS REPORT IS FOR "${dealership}" — you are on "${account}". If that is not the same dealership, cancel: every payee will read as new and be created here.`,
  ].filter(warning => typeof warning === 'string' && !!warning) as string[]
}
