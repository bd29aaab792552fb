// Makes the SQL that reads what a request asks for. Names are taken from the list of tables and columns (`Catalogue`), and values are parameters.
import type { Catalogue, Link } from './catalogue.ts'
import { badRequest, noColumn, refuse } from './refusal.ts'
import { maxRows, type Ask, type Condition, type Embedded, type Filter, type Range } from './request.ts'

/** What rows are read from: a table, a view, or a function that answers rows. */
export interface Source {
  name: string
  columns: { has(name: string): boolean }
}

/** Adds a value to the statement's parameters, and answers what stands for it in the SQL, such as `$1`. */
export type AddValue = (value: string) => string

/** A name in quotes, as SQL takes it. */
export const quote = (name: string) => `"${name.replaceAll('"', '""')}"`
export const tableSql = (name: string) => `public.${quote(name)}`

/** The column's name as SQL writes it. If there is no such column, the request is refused. */
export const columnSql = (source: Source, name: string) =>
  source.columns.has(name) ? quote(name) : noColumn(source.name, name)

/** Columns as a list, `*` for all of them. */
export const columnList = (source: Source, columns: string[], alias: string) =>
  columns.map(name => `${alias}.${name === '*' ? name : columnSql(source, name)}`).join(', ')

/** The client's operators, and what SQL writes for them. */
const operators = new Map([
  ['eq', '='],
  ['neq', '<>'],
  ['gt', '>'],
  ['gte', '>='],
  ['lt', '<'],
  ['lte', '<='],
  ['like', 'like'],
  ['ilike', 'ilike'],
  ['cs', '@>'],
  ['ov', '&&'],
])

/** The word that `is` compares with. It becomes part of the statement itself, so only these four are taken. */
function wordAfterIs(name: string, value: string): string {
  if (['null', 'true', 'false', 'unknown'].includes(value)) return value
  return badRequest(`"is" compares "${name}" with null, true, false or unknown, not with "${value}".`)
}

/** The SQL of one filter. `alias`: the name that the source has in the statement. */
function filterSql(
  source: Source,
  alias: string,
  { column: name, not, operator, value }: Filter,
  addValue: AddValue,
): string {
  const subject = `${alias}.${columnSql(source, name)}`
  /** What SQL writes for the operator; undefined for `is` and `in`, and for unknown ones. */
  const sign = operators.get(operator)
  /** An array as Postgres reads it. */
  const list = (values: string[]) => `{${values.map(one => `"${one.replace(/["\\]/g, '\\$&')}"`).join()}}`
  const conditionSql =
    typeof value !== 'string'
      ? `${subject} = any (${addValue(list(value))})`
      : operator === 'is'
        ? `${subject} is ${wordAfterIs(name, value)}`
        : sign
          ? `${subject} ${sign} ${addValue(sign.endsWith('like') ? likePattern(value) : value)}`
          : badRequest(`There is no filter "${operator}".`)
  return not ? `not (${conditionSql})` : conditionSql
}

/**
 * Reads a pattern, in which the client may write `*` for `%`. Many wildcards are refused: Postgres matches each of them by recursion, and the
 * embedded one has little stack for it.
 */
function likePattern(value: string): string {
  const parts = value.split(/[*%]/)
  return parts.length > 100 ? badRequest('A pattern holds at most 99 wildcards.') : parts.join('%')
}

/** The SQL of several conditions. `alias`: the name that the source has in the statement. */
export function whereSql(
  source: Source,
  alias: string,
  conditions: Condition[],
  addValue: AddValue,
  join = 'and',
): string {
  const all = conditions.map(one =>
    'of' in one
      ? `${one.not ? 'not ' : ''}(${whereSql(source, alias, one.of, addValue, one.join)})`
      : filterSql(source, alias, one, addValue),
  )
  return all.join(` ${join} `) || 'true'
}

function orderAndLimit(source: Source, alias: string, { order, limit, offset }: Range): string {
  const by = order.map(({ column: name, way }) => `${alias}.${columnSql(source, name)} ${way}`).join(', ')
  return `${by && ` order by ${by}`} limit ${limit} offset ${offset}`
}

/**
 * Makes the SQL that reads the wanted rows (`page`), and the SQL that counts all rows that match (`count`). `from`: what they are read from, under
 * the name `t`.
 */
export function select(
  catalogue: Catalogue,
  source: Source,
  from: string,
  ask: Ask,
  addValue: AddValue,
): { page: string; count: string } {
  const columns = ask.columns.length ? [columnList(source, ask.columns, 't')] : []
  const joins = ask.embedded.map((embedded, i) => {
    const { shown, join } = embed(catalogue, source, embedded, `e${i}`, addValue)
    columns.push(`${shown} as ${quote(embedded.relation)}`)
    return join
  })
  /** The part that both statements have in common. */
  const all = `from ${[from, ...joins].join(' ')} where ${whereSql(source, 't', ask.where, addValue)}`
  return {
    page: `select ${columns.join(', ')} ${all}${orderAndLimit(source, 't', ask)}`,
    count: `select count(*) ${all}`,
  }
}

/**
 * Makes the SQL that brings rows of a related table along. If each row has one of them, it comes as an object; if it may have several, they come as a
 * list, or only their number as the client expects it: `[{"count": 3}]`.
 */
function embed(catalogue: Catalogue, source: Source, embedded: Embedded, alias: string, addValue: AddValue) {
  /** `inner`: rows without a related one are left out. */
  const { relation, inner, columns, where: conditions, order, limit, offset } = embedded
  const link = linkBetween(catalogue, source.name, embedded)
  /** The related table. */
  const other = catalogue.relations.get(relation)!
  /** Whether a row may have several related ones. */
  const bringsMany = link.from === relation
  const isCount = bringsMany && columns.join() === 'count'
  /** Whether the related rows are wanted in a certain order, or only a certain number of them. */
  const isLimited = order.length > 0 || limit < maxRows || offset > 0
  if (isCount ? inner || isLimited : !bringsMany && isLimited)
    badRequest(`"${source.name}" can bring no part of its "${relation}" in this way.`)
  /** The columns that join the two tables: those of `source`, and those of the related table. */
  const [ownColumns, otherColumns] = bringsMany ? [link.targets, link.columns] : [link.columns, link.targets]
  /** The condition that tells which rows of the two tables belong together. */
  const joined = ownColumns.map((name, i) => `o.${quote(otherColumns[i]!)} = t.${quote(name)}`).join(' and ')
  const from = `from ${tableSql(relation)} o where ${joined} and ${whereSql(other, 'o', conditions, addValue)}`
  if (isCount) return { shown: `(select json_build_array(json_build_object('count', count(*))) ${from})`, join: '' }
  const rows = `select ${columnList(other, columns, 'o')} ${from}`
  const lateral = (what: string) => `${inner ? '' : 'left '}join lateral (${what}) ${alias} on true`
  if (!bringsMany) return { shown: `to_json(${alias}.*)`, join: lateral(rows) }
  const list = `select coalesce(json_agg(c.*), '[]') as list from (${rows}${orderAndLimit(other, 'o', embedded)}) c`
  return { shown: `${alias}.list`, join: lateral(inner ? `${list} having count(*) > 0` : list) }
}

/** The foreign key that joins two tables. If there is none, or if the request leaves open which of several is meant, it is refused. */
function linkBetween({ links }: Catalogue, one: string, { relation: other, hint }: Embedded): Link {
  const found = links.filter(
    ({ from, to, name, columns }) =>
      ((from === one && to === other) || (from === other && to === one)) &&
      (hint === undefined || name === hint || columns.join() === hint),
  )
  if (found.length > 1)
    refuse(
      400,
      'PGRST201',
      `More than one foreign key joins "${one}" and "${other}": name one, as in "${other}!key(…)".`,
    )
  const named = hint === undefined ? '' : ` "${hint}"`
  return found[0] ?? refuse(400, 'PGRST200', `No foreign key${named} joins "${one}" and "${other}".`)
}
