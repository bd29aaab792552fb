// Makes the SQL for inserts, upserts, updates, deletes and function calls. Postgres gets rows and arguments as the JSON text that the client has
// sent.
import type { Catalogue, Relation, Routine } from './catalogue.ts'
import { badBody, refuse } from './refusal.ts'
import type { Ask } from './request.ts'
import { columnSql, quote, tableSql, whereSql, type AddValue } from './select.ts'

/** Whether a value of the body is an object, which stands for a row. */
const isRow = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function parse(body: string): unknown {
  let value: unknown
  try {
    value = JSON.parse(body)
  } catch {
    return badBody('The body is not JSON.')
  }
  // Postgres reads nested values by recursion; the embedded one has little stack for it.
  return isDeeper(value, 100) ? badBody('The body is nested too deeply.') : value
}

const isDeeper = (value: unknown, levels: number): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some(one => isDeeper(one, levels - 1)))

export function insert(relation: Relation, ask: Ask, body: string, addValue: AddValue): string {
  const sent = parse(body)
  const rows = Array.isArray(sent) ? (sent as unknown[]) : [sent]
  if (!rows.every(isRow)) return badBody('The body is not a row or a list of rows.')
  /** The columns that are written. */
  const names = ask.sent ?? [...new Set(rows.flatMap(Object.keys))]
  if (!names.length && rows.length) badBody('A row needs at least one column.')
  const columns = (names.length ? names : [...relation.columns.keys()].slice(0, 1)).map(name =>
    columnSql(relation, name),
  )
  const into = tableSql(relation.name)

  /** For each column that some of the rows lack: its name and its default, as SQL. */
  const defaults = names.flatMap(name => {
    const value = ask.defaults && relation.columns.get(name)
    return value && rows.some(row => !Object.hasOwn(row, name)) ? [`${addValue(name)}::text, ${value}`] : []
  })
  /** What the new rows are read from, as SQL. */
  const source = defaults.length
    ? `jsonb_array_elements(${addValue(body)}) e cross join lateral jsonb_populate_record(null::${into}, jsonb_build_object(${defaults.join(', ')}) || e)`
    : `json_populate_record${Array.isArray(sent) ? 'set' : ''}(null::${into}, ${addValue(body)})`
  return (
    `insert into ${into} as t (${columns.join(', ')}) select ${columns.map(name => `n.${name}`).join(', ')} from ${source} n` +
    onConflict(relation, ask, columns)
  )
}

/** The part of an insert that says what happens to rows that are there already. */
function onConflict(relation: Relation, { duplicates, conflict }: Ask, columns: string[]): string {
  if (duplicates === 'refuse') return ''
  const target = (conflict ?? relation.key).map(name => columnSql(relation, name)).join(', ')
  if (!target) refuse(400, '42P10', `"${relation.name}" has no primary key: name the columns that tell a duplicate.`)
  const effect =
    duplicates === 'ignore' ? 'nothing' : `update set ${columns.map(name => `${name} = excluded.${name}`).join(', ')}`
  return ` on conflict (${target}) do ${effect}`
}

export function update(relation: Relation, ask: Ask, body: string, addValue: AddValue): string {
  const row = parse(body)
  if (!isRow(row) || !Object.keys(row).length) return badBody('The body is not a row with columns to change.')
  const name = tableSql(relation.name)
  const changes = Object.keys(row)
    .map(one => `${columnSql(relation, one)} = n.${quote(one)}`)
    .join(', ')
  return `update ${name} t set ${changes} from json_populate_record(null::${name}, ${addValue(body)}) n where ${requiredWhere(relation, ask, addValue)}`
}

export const remove = (relation: Relation, ask: Ask, addValue: AddValue) =>
  `delete from ${tableSql(relation.name)} t where ${requiredWhere(relation, ask, addValue)}`

/** The conditions of an update or a delete. Without any, it would change the whole table, so it is refused. */
const requiredWhere = (relation: Relation, { where: conditions }: Ask, addValue: AddValue) =>
  conditions.length
    ? whereSql(relation, 't', conditions, addValue)
    : refuse(400, '21000', 'An update or a delete needs a filter.')

/**
 * Finds the function of this name that takes the arguments in `body`. `from` turns the arguments into columns, and `call` is the SQL that calls the
 * function with them.
 */
export function callOf(
  { routines }: Catalogue,
  name: string,
  body: string,
  addValue: AddValue,
): { routine: Routine; from: string; call: string } {
  const sent = body ? parse(body) : {}
  if (!isRow(sent)) return badBody('Arguments are sent by name, in one object.')
  const argumentNames = Object.keys(sent)
  const fitting = (routines.get(name) ?? []).filter(
    ({ takes }) =>
      argumentNames.every(one => takes.some(argument => argument.name === one)) &&
      takes.every(argument => !argument.needed || argumentNames.includes(argument.name)),
  )
  /** The function that was asked for, in words for an error. */
  const asked = `"${name}" that takes ${argumentNames.length ? argumentNames.map(one => `"${one}"`).join(', ') : 'nothing'}`
  if (fitting.length > 1) refuse(400, 'PGRST203', `There is more than one function ${asked}.`)
  const routine = fitting[0] ?? refuse(404, 'PGRST202', `There is no function ${asked}.`)
  const types = argumentNames.map(one => `${quote(one)} ${routine.takes.find(argument => argument.name === one)!.type}`)
  return {
    routine,
    from: argumentNames.length ? `json_to_record(${addValue(body)}) a (${types.join(', ')})` : '(select) a',
    call: `${tableSql(name)}(${argumentNames.map(one => `${quote(one)} => a.${quote(one)}`).join(', ')})`,
  }
}
