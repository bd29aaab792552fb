// Turns a request into one SQL statement, and what that answers into the reply. Postgres writes the JSON itself.
import { json, type Answer, type Call } from '../http.ts'
import type { Catalogue, Relation } from './catalogue.ts'
import { badRequest, manyRows, noRelation, notOne, refuse } from './refusal.ts'
import { readRequest, refuseOtherParts, withBody, type Ask } from './request.ts'
import type { Row } from './run.ts'
import { columnList, select, tableSql, type AddValue, type Source } from './select.ts'
import { callOf, insert, remove, update } from './write.ts'

/** A request as one SQL statement (`text`). `reply` makes the answer from the only row that the statement brings. */
interface Composed {
  text: string
  reply: (row: Row) => Answer
}

export function compose(catalogue: Catalogue, call: Call, addValue: AddValue): Composed {
  const path = readPath(call.path)
  if (path.startsWith('rpc/')) return callRoutine(catalogue, path.slice(4), call, addValue)
  const ask = readRequest(call)
  const body = call.body.toString()
  const relation = catalogue.relations.get(path) ?? noRelation(path)
  switch (call.method) {
    case 'GET':
      refuseOtherParts(ask, ...readingParts)
      return rowsAnswer(catalogue, relation, `${tableSql(path)} t`, ask, addValue)
    case 'HEAD':
      refuseOtherParts(ask, ...readingParts)
      return countAnswer(catalogue, relation, ask, addValue)
    case 'POST':
      refuseOtherParts(ask, 'select', 'columns', 'on_conflict', 'resolution', 'missing')
      return writeAnswer(relation, insert(relation, ask, body, addValue), ask, 201)
    case 'PATCH':
      refuseOtherParts(ask, 'select', 'filter')
      return writeAnswer(relation, update(relation, ask, body, addValue), ask, 200)
    case 'DELETE':
      refuseOtherParts(ask, 'select', 'filter')
      return writeAnswer(relation, remove(relation, ask, addValue), ask, 200)
    default:
      return notServed(call.method)
  }
}

const notServed = (method: string) => refuse(405, 'PGRST117', `${method} is not served here.`)

function readPath(path: string): string {
  try {
    return decodeURIComponent(path.slice(1))
  } catch {
    return badRequest("The address can't be read.")
  }
}

/** The rows as one JSON text. If the client asks for a single row, a second one makes the database fail, which takes back what was written. */
const asJson = (source: string, { isSingle }: Ask, moreColumns = '') =>
  `with r as (${source}) select ${
    isSingle
      ? `case when count(*) > 1 then ('${manyRows}' || count(*) || ' rows')::int::text else string_agg(to_json(r.*)::text, '') end`
      : `coalesce(json_agg(r.*), '[]')::text`
  }${moreColumns} from r`

/** An answer with this JSON text. If there is none, the client wants exactly one row, and none was found. */
const jsonAnswer = (status: number, text: string | null | undefined): Answer =>
  text
    ? { status, headers: { 'content-type': 'application/json; charset=utf-8' }, body: text }
    : json(406, notOne('0 rows'))

/** What the address of a request for rows may ask for (`Ask.parts`). */
const readingParts = ['select', 'embedded rows', 'filter', 'order', 'limit', 'offset', 'count']

/** Composes a request for rows. `from`: the SQL for what they are read from, a table or the call of a function. */
function rowsAnswer(catalogue: Catalogue, source: Source, from: string, ask: Ask, addValue: AddValue): Composed {
  const { page, count } = select(catalogue, source, from, ask, addValue)
  if (!ask.parts.has('count')) return { text: asJson(page, ask), reply: ([text]) => jsonAnswer(200, text) }
  return {
    text: asJson(page, ask, `, count(*)::text, (${count})::text`),
    reply: ([text, here, all]) => rangeAnswer(text, ask.offset, Number(here), Number(all)),
  }
}

/** The answer with some of the rows, and with the number of all in `content-range`. */
function rangeAnswer(text: string | null | undefined, offset: number, here: number, all: number): Answer {
  if (offset > all) return refuse(416, 'PGRST103', `Row ${offset} was asked for, and there are ${all}.`)
  const { status, headers, body } = jsonAnswer(here < all ? 206 : 200, text)
  const range = here ? `${offset}-${offset + here - 1}` : '*'
  return { status, headers: { ...headers, 'content-range': `${range}/${all}` }, body }
}

/** Composes a request that only counts the rows that match. */
function countAnswer(catalogue: Catalogue, relation: Relation, ask: Ask, addValue: AddValue): Composed {
  const { count } = select(catalogue, relation, `${tableSql(relation.name)} t`, ask, addValue)
  return { text: count, reply: ([all]) => ({ status: 200, headers: { 'content-range': `*/${all}` } }) }
}

/** Composes an insert, update or delete. `write`: its SQL. `status`: the HTTP status of the answer. */
function writeAnswer(relation: Relation, write: string, ask: Ask, status: number): Composed {
  if (ask.returnsRows)
    return {
      text: asJson(`${write} returning ${columnList(relation, ask.columns, 't')}`, ask),
      reply: ([text]) => jsonAnswer(status, text),
    }
  if (ask.isSingle) badRequest('One row is asked for, but no columns of it.')
  return { text: write, reply: () => ({ status: status === 200 ? 204 : status }) }
}

/** Composes a call of a database function. With GET, its arguments are in the address. */
function callRoutine(catalogue: Catalogue, name: string, sent: Call, addValue: AddValue): Composed {
  const { method } = sent
  if (method !== 'POST' && method !== 'GET') notServed(method)
  /** The request with the function's arguments in its body, wherever they were sent. */
  const withArguments = method === 'GET' ? withBody(sent) : sent
  const ask = readRequest(withArguments)
  /** What the function `answers`, whether it only `reads`, the SQL of its `call`, and the SQL that turns its arguments into columns (`from`). */
  const {
    routine: { answers, reads },
    from,
    call,
  } = callOf(catalogue, name, withArguments.body.toString(), addValue)
  if (method === 'GET' && !reads) refuse(405, '25006', `"${name}" may write, so it is called with POST.`)
  if (typeof answers !== 'string') {
    refuseOtherParts(ask, ...readingParts)
    return rowsAnswer(
      catalogue,
      { name, columns: new Set(answers) },
      `${from} cross join lateral ${call} t`,
      ask,
      addValue,
    )
  }
  refuseOtherParts(ask)
  if (answers === 'nothing') return { text: `select ${call} from ${from}`, reply: () => ({ status: 204 }) }
  return {
    text: `select coalesce(to_json(${call}), 'null')::text from ${from}`,
    reply: ([text]) => jsonAnswer(200, text),
  }
}
