// Reads what a request asks, from its address and headers, into one plain record. Whether the tables and columns in it exist is checked later.
import type { Call } from '../http.ts'
import { badRequest, refuse } from './refusal.ts'

/** A condition on a column. `not` turns it around. */
export interface Filter {
  column: string
  not: boolean
  operator: string
  /** A list for the operator `in`. */
  value: string | string[]
}
/** A filter, or a group of filters: `join` says whether all of them have to hold, or at least one. */
export type Condition = Filter | { not: boolean; join: string; of: Condition[] }

/** Which rows, in which order, and how many of them. */
export interface Range {
  /** The conditions that all have to hold for a row. */
  where: Condition[]
  /** `way`: "asc" or "desc", and maybe where blanks come, as in "desc nulls last". */
  order: { column: string; way: string }[]
  limit: number
  offset: number
}

/** What a request wants of a related table: some of its columns, or the number of its rows. */
export interface Embedded extends Range {
  relation: string
  /** If several foreign keys join the two tables: the name of the one that is meant, or its column. */
  hint: string | undefined
  /** Whether rows that have no related row are left out. */
  inner: boolean
  /** The wanted columns; only `count` if the rows are to be counted. */
  columns: string[]
}

/** All that a request asks for. */
export interface Ask extends Range {
  /** The columns that the answer brings; `*` stands for all. */
  columns: string[]
  /** The related tables of which something is wanted, too. */
  embedded: Embedded[]
  /** The columns that the rows of an insert bring, where the client names them. */
  sent: string[] | null
  /** If the client names them: the columns by which an upsert finds the row that is there already. */
  conflict: string[] | null
  /** What happens to an inserted row that is there already. */
  duplicates: 'refuse' | 'merge' | 'ignore'
  /** Whether a column takes its default in the rows that lack it. */
  defaults: boolean
  /** Whether the answer brings the rows that were written. */
  returnsRows: boolean
  /** Whether the client wants exactly one row, and an error if there are none or several. */
  isSingle: boolean
  /**
   * The parts of the address that the client has sent, such as `order`. A part that means nothing to this request is refused, not ignored
   * (`refuseOtherParts`).
   */
  parts: Set<string>
}

/** One answer holds no more rows than this. */
export const maxRows = 1000

/**
 * The most related tables that a request may ask for, and the most columns and filters in all. Pages need far fewer, and the database would plan a
 * request with more for seconds.
 */
const [mostRelations, mostParts] = [8, 300]

const defaultRange = (): Range => ({ where: [], order: [], limit: maxRows, offset: 0 })

export function readRequest({ query, headers }: Call): Ask {
  const ask: Ask = {
    columns: ['*'],
    embedded: [],
    ...defaultRange(),
    sent: null,
    conflict: null,
    duplicates: 'refuse',
    defaults: false,
    returnsRows: false,
    isSingle: false,
    parts: new Set(),
  }
  const parameters = new URLSearchParams(query)
  const select = parameters.get('select')
  if (select !== null) readColumns(select, ask)
  for (const [key, value] of parameters) readParameter(key, value, ask)
  for (const wish of headers['prefer']?.split(',') ?? []) readPreference(wish.trim(), ask)
  /** What is asked of the requested table, and of each related one. */
  const ranges = [ask, ...ask.embedded]
  /** How many columns, orders and filters the request has in all. */
  const partCount = ranges.reduce((sum, one) => sum + one.columns.length + one.order.length + filterCount(one.where), 0)
  if (ask.embedded.length > mostRelations || partCount > mostParts) badRequest('This asks for too much at once.')

  const accept = headers['accept'] ?? '*/*'
  ask.isSingle = accept === 'application/vnd.pgrst.object+json'
  /** Whether the client takes rows as JSON. */
  const rows = accept.split(',').some(kind => /^\s*(\*\/\*|application\/json)\s*(;|$)/.test(kind))
  if (!ask.isSingle && !rows) refuse(406, 'PGRST107', `There are no answers of the kind "${accept}".`)
  const schema = headers['content-profile'] ?? headers['accept-profile'] ?? 'public'
  if (schema !== 'public') refuse(406, 'PGRST106', `There is no schema "${schema}" here.`)
  return ask
}

/**
 * A database function that only reads can be called with its arguments in the address. Turns such a request into one that has the arguments in its
 * body. As on the hosted service, an argument whose value looks like a filter is taken for one.
 */
export function withBody(call: Call): Call {
  /** The arguments of the database function that is called, and what else the address asks for. */
  const [argumentParams, rest] = [new URLSearchParams(), new URLSearchParams()]
  const isQueryPart = (key: string, value: string) =>
    ['select', 'order', 'limit', 'offset', 'or'].includes(key) ||
    /^(not\.)?(eq|neq|gte?|lte?|in|is|i?like|cs|ov)\./.test(value)
  for (const [key, value] of new URLSearchParams(call.query))
    (isQueryPart(key, value) ? rest : argumentParams).append(key, value)
  return { ...call, query: rest.toString(), body: Buffer.from(JSON.stringify(Object.fromEntries(argumentParams))) }
}

/** Refuses a request whose address asks for anything that isn't in `parts`, such as an order. */
export function refuseOtherParts(ask: Ask, ...parts: string[]): void {
  for (const part of ask.parts) if (!parts.includes(part)) badRequest(`"${part}" means nothing to this request.`)
}

/** Reads one part of the address, such as `order=name.desc`, and notes it in `ask`. */
function readParameter(key: string, value: string, ask: Ask): void {
  /** Whether the address may have this part only once. All other parts are filters. */
  const isSingleUse = ['select', 'order', 'limit', 'offset', 'columns', 'on_conflict'].includes(key)
  if (isSingleUse && ask.parts.has(key)) badRequest(`"${key}" is given twice.`)
  ask.parts.add(isSingleUse ? key : 'filter')
  switch (key) {
    case 'select':
      break
    case 'columns':
      ask.sent = namesIn(value)
      break
    case 'on_conflict':
      ask.conflict = namesIn(value)
      break
    default: {
      const [, relation, name] = /^(?:([^.]*)\.)?(.*)$/s.exec(key)!
      const range = relation === undefined ? ask : ask.embedded.find(one => one.relation === relation)
      if (!range) return badRequest(`"${key}" filters a relation that the columns do not bring.`)
      readRange(name!, value, range)
    }
  }
}

/** Reads a part of the address that says which rows are wanted, of the requested table or of a related one. */
function readRange(name: string, value: string, range: Range): void {
  switch (name) {
    case 'order':
      range.order = value.split(',').map(readOrder)
      break
    case 'limit':
      range.limit = Math.min(wholeNumber(name, value), maxRows)
      break
    case 'offset':
      range.offset = wholeNumber(name, value)
      break
    case 'or':
      range.where.push({ not: false, join: 'or', of: readGroup(value) })
      break
    default:
      range.where.push(readFilter(name, value))
  }
}

/** Reads one wish of the header `Prefer`, and notes it in `ask`. */
function readPreference(preference: string, ask: Ask): void {
  const [part] = preference.split('=') as [string]
  switch (preference) {
    case 'return=minimal':
      return
    case 'return=representation':
      ask.returnsRows = true
      return
    case 'resolution=merge-duplicates':
      ask.duplicates = 'merge'
      break
    case 'resolution=ignore-duplicates':
      ask.duplicates = 'ignore'
      break
    case 'missing=default':
      ask.defaults = true
      break
    case 'count=exact':
      break
    default:
      return refuse(400, 'PGRST122', `The preference "${preference}" is not known.`)
  }
  ask.parts.add(part)
}

const filterCount = (all: Condition[]): number =>
  all.reduce((sum, one) => sum + ('of' in one ? filterCount(one.of) : 1), 0)

const wholeNumber = (key: string, value: string) =>
  /^\d{1,15}$/.test(value) ? Number(value) : badRequest(`"${key}" takes a whole number, not "${value}".`)

/** The names in a list such as `id,"order"`, without their quotes. */
const namesIn = (list: string) => list.split(',').map(name => name.replace(/^"(.*)"$/s, '$1'))

/** Reads the list of wanted columns, such as `id,name,runs!inner(week_ending),lines(count),people!made_by(name)`. */
function readColumns(list: string, ask: Ask): void {
  /** One wanted column, or a related table with its columns in brackets. */
  const item = /([^,()!]+)(?:(?:!(?!inner[!(])([^,()!]+))?(!inner)?\(([^()]+)\))?(?:,(?!$)|$)/y
  ask.columns = []
  do {
    const [, name, hint, inner, inside] = item.exec(list) ?? badRequest(`The columns "${list}" can't be read.`)
    if (inside === undefined) ask.columns.push(...namesIn(name!))
    else if (ask.embedded.some(({ relation }) => relation === name)) badRequest(`"${name}" is brought twice.`)
    else
      ask.embedded.push({
        relation: name!,
        hint,
        inner: inner !== undefined,
        columns: namesIn(inside),
        ...defaultRange(),
      })
  } while (item.lastIndex < list.length)
  if (ask.embedded.length) ask.parts.add('embedded rows')
}

/** Reads one column of the wanted order, such as `name.desc.nullslast`. */
function readOrder(text: string): Ask['order'][number] {
  const [, column, way = 'asc', nulls] =
    /^([^.]+)(?:\.(asc|desc))?(?:\.nulls(first|last))?$/.exec(text) ?? badRequest(`The order "${text}" can't be read.`)
  return { column: column!, way: nulls ? `${way} nulls ${nulls}` : way }
}

/** Reads a filter for a column, such as `not.ilike.*oil*`. */
function readFilter(column: string, text: string): Filter {
  const [, not, operator, value] =
    /^(not\.)?([a-z]+)\.(.*)$/s.exec(text) ?? badRequest(`The filter "${column}=${text}" can't be read.`)
  const test = { column, not: not !== undefined, operator: operator! }
  if (operator !== 'in') return { ...test, value: value! }
  const { values, end } = readList(column, value!)
  if (end < value!.length) badRequest(`The list for "${column}" goes on after its end.`)
  return { ...test, value: values }
}

const unescaped = (quoted: string) => quoted.replace(/\\(.)/gs, '$1')

/**
 * Reads a list such as `(1,"a, b",c)` as the hosted service does: blanks before the first value are skipped, and all others are part of a value.
 * Quotes count only around a whole value. A single empty value is an empty list. `end`: where the text goes on after the list.
 */
function readList(column: string, text: string, from = 0): { values: string[]; end: number } {
  /** One value of the list, and the sign after it. */
  const item = /(?:"((?:[^"\\]|\\.)*)"(?=[,)])|([^,)]*))([,)])/sy
  const values: string[] = []
  const opening = /\([ \t]*/y
  opening.lastIndex = from
  item.lastIndex = opening.test(text) ? opening.lastIndex : text.length
  for (let end = ','; end === ',';) {
    const [, quoted, bare, next] = item.exec(text) ?? badRequest(`"in" takes a list in brackets for "${column}".`)
    values.push(quoted === undefined ? bare! : unescaped(quoted))
    end = next!
  }
  return { values: values.join() ? values : [], end: item.lastIndex }
}

/** How deep groups may lie within each other: the database reads them by recursion. */
const maxDepth = 50

/** Reads a group of filters, such as `(status.eq.open, id.not.in.(1,2),and(packed.is.null,weight.gt.5))`. Blanks before a filter are skipped. */
function readGroup(text: string): Condition[] {
  /** How far the text has been read. */
  let at = 0
  /** Reads what is next in the text, if `sign` matches it; null if not. */
  function match(sign: RegExp): RegExpExecArray | null {
    sign.lastIndex = at
    const found = sign.exec(text)
    if (found) at = sign.lastIndex
    return found
  }
  const unreadable = () => badRequest(`The filters "${text}" can't be read.`)

  function nextGroup(depth: number): Condition[] {
    if (depth > maxDepth) badRequest('The filters are nested too deeply.')
    if (!match(/\([ \t]*/y)) unreadable()
    const all: Condition[] = []
    do all.push(nextCondition(depth))
    while (match(/,[ \t]*/y))
    if (!match(/\)/y)) unreadable()
    return all
  }

  function nextCondition(depth: number): Condition {
    /** The word that begins a group within this one; null if a filter comes next. */
    const joined = match(/(not\.)?(and|or)(?=\()/y)
    if (joined) return { not: joined[1] !== undefined, join: joined[2]!, of: nextGroup(depth + 1) }
    const [, column, not, operator] = match(/([^.,()]+)\.(not\.)?([a-z]+)\./y) ?? unreadable()
    const test = { column: column!, not: not !== undefined, operator: operator! }
    if (operator === 'in') {
      const { values, end } = readList(column!, text, at)
      at = end
      return { ...test, value: values }
    }
    const [, quoted, bare] = match(/(?:"((?:[^"\\]|\\.)*)"(?=[,)])|(\{[^{}]*\}(?=[,)])|[^,)]*))/sy)!
    return { ...test, value: quoted === undefined ? bare! : unescaped(quoted) }
  }

  const all = nextGroup(0)
  return at < text.length ? unreadable() : all
}
