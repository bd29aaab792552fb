// Finds out whom a commission report pays, and which of the account's people they are.
import { sum, toCents } from '../../../session/index.ts'
import { grouped } from '../../../theme/index.ts'
import type { Employee } from '../../state.ts'
import type { Counted, Pot, ReportLine } from '../state.ts'
import type { Catalogue } from './catalogue.ts'
import { payeeKey, type Report, type Sold } from './read.ts'
import { payeeOf } from './warnings.ts'

export interface Payee extends Pot {
  name: string
  code: string
  lines: ReportLine[]
  /** What the payee has earned, as the report itself says. */
  stated: number | null
  person: Employee | null
  /** Whether the person was found by a name or number that was remembered from an earlier report. */
  isRemembered: boolean
}

export interface Section {
  type: string
  group: Counted
  payees: Payee[]
}

export interface Plan {
  sections: Section[]
  parts: Pot
}

const groups: [type: string, group: Counted][] = [
  ['ADV', 'advisor'],
  ['TEC', 'technician'],
]

const lineOf = ({ part_no, name, qty, rate, amount }: Sold, { brandOf }: Catalogue): ReportLine => ({
  part_no,
  name,
  qty,
  rate,
  amount,
  brand: brandOf({ part_no, name }),
})

/** The lines' money: the ordinary spiff, what car makers pay, and the first of these makers. */
function potOf(lines: ReportLine[]): Pot {
  const total = (some: ReportLine[]) => toCents(sum(some.map(({ amount }) => amount)))
  return {
    spiff: total(lines.filter(({ brand }) => !brand)),
    oem: total(lines.filter(({ brand }) => brand)),
    brand: lines.find(({ brand }) => brand)?.brand ?? null,
  }
}

export const plainName = (name: string): string => name.trim().toLowerCase()

/**
 * Finds a payee among the account's people: by name, else by a remembered name or number. If two people fit, neither is taken, because one would get
 * the other's money.
 */
function match(name: string, code: string, people: Employee[]): Pick<Payee, 'person' | 'isRemembered'> {
  const goesBy = (given: string) => (person: Employee) =>
    !!given && (person.dms_aliases ?? []).some(alias => plainName(alias) === plainName(given))
  const tries = [(person: Employee) => plainName(person.name) === plainName(name), goesBy(name), goesBy(code)]
  for (const [n, fits] of tries.entries()) {
    const [person, ...others] = people.filter(fits)
    if (person) return { person: others.length ? null : person, isRemembered: n > 0 && !others.length }
  }
  return { person: null, isRemembered: false }
}

export function planOf(report: Report, people: Record<Counted, Employee[]>, catalogue: Catalogue): Plan {
  const soldBy = grouped(report.lines, ({ type }) => type)
  const sections = groups.flatMap(([type, group]): Section[] => {
    const sold = soldBy.get(type)
    if (!sold) return []
    const payees = [...grouped(sold, payeeOf)].map(([name, some]): Payee => {
      const [{ code }] = some as [Sold]
      const lines = some.map(line => lineOf(line, catalogue))
      const stated = [...new Set(some.map(payeeKey))].map(key => report.payees.get(key))
      return {
        name,
        code,
        lines,
        ...potOf(lines),
        stated: stated.includes(undefined) ? null : toCents(sum(stated)),
        ...match(name, code, people[group]),
      }
    })
    return [{ type, group, payees }]
  })
  return { sections, parts: potOf((soldBy.get('PART') ?? []).map(line => lineOf(line, catalogue))) }
}
