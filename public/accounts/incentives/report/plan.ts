// Finds out whom a commission report pays, and which of the account's people they are.
import { sum, toCents } from '../../../session/index.ts'
import { grouped } from '../../../theme/index.ts'
import type { Employee } from '../../state.ts'
import type { CountedGroup, Pot, ReportLine } from '../state.ts'
import type { ReportCatalogue } from './catalogue.ts'
import { payeeKey, type Report, type SoldLine } from './read.ts'
import { payeeName } from './warnings.ts'

/** Somebody whom a commission report pays. `code`: the payee's number in the store's own system. */
export interface ReportPayee extends Pot {
  name: string
  code: string
  lines: ReportLine[]
  /** The dollars that the payee has earned, as the commission report itself says; null if it doesn't. */
  stated: number | null
  /** Who the payee is among the account's people; null if nobody fits. */
  person: Employee | null
  /** Whether the person was found by a name or number that was remembered from an earlier commission report. */
  isRemembered: boolean
}

/** A section of a commission report, and the group of the store's people that it is about. */
export interface ReportSection {
  /** What the report calls the section: ADV or TEC. */
  type: string
  group: CountedGroup
  payees: ReportPayee[]
}

/** Whom a commission report pays, by its sections, and what it pays the parts department. */
export interface ReportPayees {
  sections: ReportSection[]
  /** The money of the parts department, which the report doesn't divide among its people. */
  parts: Pot
}

/** The sections of a commission report that name people, and the group of the store's people that each is about. */
const SECTION_GROUPS: [type: string, group: CountedGroup][] = [
  ['ADV', 'advisor'],
  ['TEC', 'technician'],
]

/** A line of the commission report, with the car maker that pays for it. */
const withBrand = ({ part_no, name, qty, rate, amount }: SoldLine, { brandOf }: ReportCatalogue): ReportLine => ({
  part_no,
  name,
  qty,
  rate,
  amount,
  brand: brandOf({ part_no, name }),
})

/** The lines' money: the ordinary spiff, what car makers pay, and the first of these makers. */
function moneyOf(lines: ReportLine[]): Pot {
  const total = (some: ReportLine[]) => toCents(sum(some.map(({ amount }) => amount)))
  return {
    spiff: total(lines.filter(({ brand }) => !brand)),
    oem: total(lines.filter(({ brand }) => brand)),
    brand: lines.find(({ brand }) => brand)?.brand ?? null,
  }
}

/** A name as names are compared: capitals make no difference. */
export const plainName = (name: string): string => name.trim().toLowerCase()

/**
 * Finds a payee among the account's people: by name, else by a remembered name or number. If two people fit, neither is taken, because one would get
 * the other's money.
 */
function findPerson(name: string, code: string, people: Employee[]): Pick<ReportPayee, 'person' | 'isRemembered'> {
  /** Whether an earlier commission report has called the person by this name or number. */
  const goesBy = (given: string) => (person: Employee) =>
    !!given && (person.dms_aliases ?? []).some(alias => plainName(alias) === plainName(given))
  // The ways to find the payee, in the order in which they are tried.
  const tries = [(person: Employee) => plainName(person.name) === plainName(name), goesBy(name), goesBy(code)]
  for (const [n, fits] of tries.entries()) {
    const [person, ...others] = people.filter(fits)
    if (person) return { person: others.length ? null : person, isRemembered: n > 0 && !others.length }
  }
  return { person: null, isRemembered: false }
}

/** Lists whom a commission report pays, and finds each payee among the account's `people`. */
export function payeesIn(
  report: Report,
  people: Record<CountedGroup, Employee[]>,
  catalogue: ReportCatalogue,
): ReportPayees {
  const linesByType = grouped(report.lines, ({ type }) => type)
  const sections = SECTION_GROUPS.flatMap(([type, group]): ReportSection[] => {
    const soldLines = linesByType.get(type)
    if (!soldLines) return []
    const payees = [...grouped(soldLines, payeeName)].map(([name, some]): ReportPayee => {
      const [{ code }] = some as [SoldLine]
      const lines = some.map(line => withBrand(line, catalogue))
      // Payees with different numbers may have the same name. Each number has a subtotal of its own.
      const stated = [...new Set(some.map(payeeKey))].map(key => report.payees.get(key))
      return {
        name,
        code,
        lines,
        ...moneyOf(lines),
        stated: stated.includes(undefined) ? null : toCents(sum(stated)),
        ...findPerson(name, code, people[group]),
      }
    })
    return [{ type, group, payees }]
  })
  return { sections, parts: moneyOf((linesByType.get('PART') ?? []).map(line => withBrand(line, catalogue))) }
}
