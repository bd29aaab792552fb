// Changes what a token is worth at one account. A login that may not decide this asks the distributor, and the old value is paid until that is
// approved.
import { isLive, whyNot } from '../../../data/index.ts'
import { client, tell } from '../../../page/index.ts'
import { money, toCents } from '../../../session/index.ts'
import { html } from '../../../theme/index.ts'
import { page } from '../../state.ts'
import { headingOf } from '../headings.ts'
import { readRates, readTokenRequests } from '../load.ts'
import { spiff, type Column, type TokenAsk } from '../state.ts'
import { columnsTable, columnWith, replaceColumns } from './columns.ts'

/**
 * Reads again what tokens are worth at this account, and which changes were requested. What can't be read stays as it was. Returns whether all was
 * read.
 */
async function refreshTokens({ account_id, distributor_id }: Column): Promise<boolean> {
  const store = { id: account_id, distributor_id }
  const [ratesAnswer, columnsAnswer, requestsAnswer] = await Promise.all([
    readRates(store),
    columnsTable().select().eq('account_id', account_id).eq('kind', 'token'),
    readTokenRequests(store),
  ])
  if (spiff.FOR !== account_id) return false
  spiff.RATES = ratesAnswer.data ?? spiff.RATES
  if (requestsAnswer.data) spiff.TOKEN_REQ = new Map(requestsAnswer.data.map(ask => [ask.colour, ask]))
  await replaceColumns(columnsAnswer.data ?? [])
  return [ratesAnswer, columnsAnswer, requestsAnswer].every(isLive)
}

/** Ids of requests for other token values that got no answer, by what they ask for: sending one again makes no second one. */
const requestIds = new Map<string, string>()

/** The requests for other token values, which the distributor approves. */
const requestsTable = () => client.from('rn_token_changes')
const REQUEST_CHANGED = 'This ask was changed in the meantime. Look at it again.'

/** Requests another value for a token. Returns what to tell the person, or why it failed; null when there is nothing to change. */
async function requestValue(column: Column, value: number): Promise<{ said: string } | { why: string } | null> {
  const { colour, account_id, distributor_id } = column
  // The request for this token that waits for approval already, if there is one.
  const openRequest = spiff.TOKEN_REQ.get(colour!)
  const presentValue = toCents(Number(column.rate))
  const staysWords = `${headingOf(column) || colour} stays ${money(presentValue)}`
  if (value === (openRequest ? toCents(Number(openRequest.new_value)) : presentValue)) return null

  const isWithdrawn = value === presentValue
  const answer = await (openRequest ? changeRequest(openRequest, isWithdrawn ? null : value) : insertRequest())
  if (answer.error) return { why: whyNot('', answer.error.message) }
  if (!answer.data?.length) return { why: REQUEST_CHANGED }
  if (isWithdrawn) return { said: `Withdrew the ask — ${staysWords}.` }
  return {
    said: openRequest
      ? `Changed the ask to ${money(value)} — ${staysWords} until the distributor approves it.`
      : `Sent for approval — ${staysWords} until the distributor approves ${money(value)}.`,
  }

  async function insertRequest() {
    const key = [account_id, colour, value].join('|')
    const id = requestIds.get(key) ?? crypto.randomUUID()
    requestIds.set(key, id)
    const row = { id, distributor_id, account_id, colour: colour!, new_value: value, requested_by: page.ME!.id! }
    const sent = await requestsTable().insert(row).select('id')
    if (sent.status) requestIds.delete(key)
    // There is a request for this token already. If it has this id, an earlier press has saved it. If nothing has this id, a colleague has made it.
    return sent.error?.code === '23505' ? requestsTable().select('id').eq('id', id) : sent
  }
}

/** Changes a request for another token value, or withdraws it if `value` is null. A request that was changed or decided meanwhile stays. */
function changeRequest({ id, new_value }: TokenAsk, value: number | null) {
  // oxlint-disable-next-line fieldhand/one-way -- changes a request only while it is as the person has seen it
  const write = value === null ? requestsTable().delete() : requestsTable().update({ new_value: value })
  return write.eq('id', id).eq('status', 'requested').eq('new_value', new_value).select('id')
}

/** The value that was requested for a token, else the one in force. */
export const requestedOrPresentValue = ({ colour, rate }: Column): number =>
  toCents(Number(spiff.TOKEN_REQ.get(colour!)?.new_value ?? rate))

function changedMeanwhileWords({ colour, rate }: Column): string {
  const open = spiff.TOKEN_REQ.get(colour!)
  const asked = open ? `, and ${money(open.new_value)} is asked for` : ''
  return `This has changed since you opened it: ${money(rate)} is in force now${asked}. Press Done again to put yours in its place.`
}

/**
 * Sets what a token of one color is worth, for a login that needs no approval. `said`: the message to show. `why`: why that failed; blank if somebody
 * else has changed the value in the meantime. Null if there was nothing to change.
 */
async function setTokenValue(column: Column, value: number): Promise<{ said: string } | { why: string } | null> {
  const { colour, account_id, rate } = column
  const requestedValue = spiff.TOKEN_REQ.get(colour!)?.new_value
  if (requestedValue === undefined && value === toCents(Number(rate))) return null
  // `data`: what has become of the value, in a word such as `approved`.
  const { data, error } = await client.rpc('rn_token_set', {
    p_account: account_id,
    p_colour: colour!,
    p_value: value,
    p_seen: [rate, requestedValue ?? null] as number[],
  })
  if (error) return { why: whyNot('', error.message) }
  if (data === 'changed') return { why: '' }
  const is = `${headingOf(column) || colour} is ${money(value)} at this account now`
  if (data === 'approved') return { said: `Approved — ${is}.` }
  return {
    said: data === 'followed' ? `${is} — the distributor's own value, so the account follows it again.` : `${is}.`,
  }
}

/** Tokens whose value is uncertain because a save got no answer: every value that was seen or typed here, by the column's id. */
const uncertainValues = new Map<string, number[]>()
const UNREAD_WORDS =
  'This may have changed in the meantime, and could not be read. Press Done again when you are back in signal.'

/** Saves or requests what was typed. Returns why that failed, or null. `valueWhenOpened`: what the box held when the form was opened. */
export async function saveToken(column: Column, typed: number | null, valueWhenOpened: number): Promise<string | null> {
  if (typed === null || typed < 0) return 'Type what one token is worth, in dollars.'
  const { id } = column
  const value = toCents(typed)
  // The values that were seen or typed before, if an earlier save of this token got no answer.
  const uncertain = uncertainValues.get(id)
  // The box still holds what the form was opened with, and somebody else has changed the value since. Their value stays.
  if (!uncertain && value === valueWhenOpened && valueWhenOpened !== requestedOrPresentValue(column)) return null
  if (uncertain && !(await refreshTokens(column))) return UNREAD_WORDS
  const columnNow = columnWith(id) ?? column
  // The value in force, and the requested one. Without a request they are the same.
  const valuesNow = [toCents(Number(columnNow.rate)), requestedOrPresentValue(columnNow)]
  if (uncertain && !valuesNow.every(one => [...uncertain, value].includes(one))) {
    uncertainValues.delete(id)
    return changedMeanwhileWords(columnNow)
  }
  uncertainValues.set(id, [...(uncertain ?? []), ...valuesNow, value])
  const outcome = await (page.TOKEN_HOLD ? requestValue : setTokenValue)(columnNow, value)
  if (!outcome || 'said' in outcome) uncertainValues.delete(id)
  if (!outcome) return null
  if ('why' in outcome) {
    if (outcome.why && outcome.why !== REQUEST_CHANGED) return outcome.why
    if (!(await refreshTokens(column))) return UNREAD_WORDS
    uncertainValues.delete(id)
    return outcome.why || changedMeanwhileWords(columnWith(id) ?? column)
  }
  await refreshTokens(column)
  if (spiff.FOR === column.account_id)
    tell('spiffMsg', page.TOKEN_HOLD ? html`<span class="gold">${outcome.said}</span>` : outcome.said, 'ok')
  return null
}
