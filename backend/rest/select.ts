// From what a request asks to the SQL that reads it. Names come from the catalogue, values are parameters.
import type { Catalogue, Link } from './catalogue.ts'
import { badRequest, noColumn, refuse } from './refusal.ts'
import type { Ask, Condition, Embedded, Test } from './request.ts'

/** Whatever has columns: a relation, or the rows of a function. */
export interface Source {
  name: string
  columns: { has(name: string): boolean }
}

/** Takes a value into the statement and answers its place there. */
export type Put = (value: string) => string

export const quote = (name: string) => `"${name.replaceAll('"', '""')}"`
export const table = (name: string) => `public.${quote(name)}`

/** The column as SQL names it, if there is one. */
export const column = (source: Source, name: string) =>
  source.columns.has(name) ? quote(name) : noColumn(source.name, name)

/** Columns as a list, `*` for all of them. */
export const listed = (source: Source, columns: string[], alias: string) =>
  columns.map(name => `${alias}.${name === '*' ? name : column(source, name)}`).join(', ')

const operators = new Map([
  ['eq', '='],
  ['neq', '<>'],
  ['gt', '>'],
  ['gte', '>='],
  ['lt', '<'],
  ['lte', '<='],
  ['ilike', 'ilike'],
])

/** What `is` compares with stands in the statement itself. */
function state(name: string, value: string): string {
  if (['null', 'true', 'false', 'unknown'].includes(value)) return value
  return badRequest(`"is" compares "${name}" with null, true, false or unknown, not with "${value}".`)
}

function test(source: Source, alias: string, { column: name, not, operator, value }: Test, put: Put): string {
  const subject = `${alias}.${column(source, name)}`
  const sign = operators.get(operator)
  const list = (values: string[]) => `{${values.map(one => `"${one.replace(/["\\]/g, '\\$&')}"`).join()}}`
  const holds =
    typeof value !== 'string'
      ? `${subject} = any (${put(list(value))})`
      : operator === 'is'
        ? `${subject} is ${state(name, value)}`
        : sign
          ? `${subject} ${sign} ${put(sign === 'ilike' ? pattern(value) : value)}`
          : badRequest(`There is no filter "${operator}".`)
  return not ? `not (${holds})` : holds
}

/** The client may write `*` for `%`. Postgres matches each of them by recursion; the embedded one has little stack for it. */
function pattern(value: string): string {
  const parts = value.split(/[*%]/)
  return parts.length > 100 ? badRequest('A pattern holds at most 99 wildcards.') : parts.join('%')
}

export function where(source: Source, alias: string, conditions: Condition[], put: Put): string {
  const all = conditions.map(one =>
    'either' in one
      ? `(${one.either.map(each => test(source, alias, each, put)).join(' or ')})`
      : test(source, alias, one, put),
  )
  return all.join(' and ') || 'true'
}

/** Reads from `from`, whose rows go by the name `t`. */
export function select(
  known: Catalogue,
  source: Source,
  from: string,
  ask: Ask,
  put: Put,
): { page: string; count: string } {
  const columns = ask.columns.length ? [listed(source, ask.columns, 't')] : []
  const joins = ask.embedded.map((embedded, i) => {
    const { shown, join } = embed(known, source, embedded, `e${i}`, put)
    columns.push(`${shown} as ${quote(embedded.relation)}`)
    return join
  })
  const all = `from ${[from, ...joins].join(' ')} where ${where(source, 't', ask.where, put)}`
  const order = ask.order.map(({ column: name, way }) => `t.${column(source, name)} ${way}`).join(', ')
  return {
    page: `select ${columns.join(', ')} ${all}${order && ` order by ${order}`} limit ${ask.limit} offset ${ask.offset}`,
    count: `select count(*) ${all}`,
  }
}

/** A parent's columns as an object, or the number of a row's children as the client expects it: `[{"count": 3}]`. */
function embed(
  known: Catalogue,
  source: Source,
  { relation, inner, columns, where: conditions }: Embedded,
  alias: string,
  put: Put,
) {
  const link = linkBetween(known, source.name, relation)
  const other = known.relations.get(relation)!
  const children = link.from === relation
  if (children && (inner || columns.join() !== 'count'))
    badRequest(`"${source.name}" can bring the count of its "${relation}", nothing else.`)
  const [mine, theirs] = children ? [link.targets, link.columns] : [link.columns, link.targets]
  const joined = mine.map((name, i) => `o.${quote(theirs[i]!)} = t.${quote(name)}`).join(' and ')
  const from = `from ${table(relation)} o where ${joined} and ${where(other, 'o', conditions, put)}`
  if (children) return { shown: `(select json_build_array(json_build_object('count', count(*))) ${from})`, join: '' }
  return {
    shown: `to_json(${alias}.*)`,
    join: `${inner ? '' : 'left '}join lateral (select ${listed(other, columns, 'o')} ${from}) ${alias} on true`,
  }
}

function linkBetween({ links }: Catalogue, one: string, other: string): Link {
  const found = links.filter(({ from, to }) => (from === one && to === other) || (from === other && to === one))
  if (found.length > 1) refuse(400, 'PGRST201', `More than one foreign key joins "${one}" and "${other}".`)
  return found[0] ?? refuse(400, 'PGRST200', `No foreign key joins "${one}" and "${other}".`)
}
