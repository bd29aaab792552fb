// The one way to make, re-password, re-address or delete a login. It holds the service's key and acts for nobody without a check.
import { corsHeaders } from '@supabase/supabase-js/cors'
import {
  ask,
  callerOf,
  connect,
  holdsTerritory,
  loginColumns,
  storeInReach,
  type Caller,
  type Login,
} from './caller.ts'
import { secretKey } from './keys.ts'
import { madePassword, readPassword } from './password.ts'
import type { Role } from './roles.ts'

const refusals = {
  bad_email: [400, 'A valid email is needed — it is the username.'],
  weak_password: [400, 'A password must be at least 6 characters.'],
  long_password: [400, 'That password is too long: 72 characters at most, and accented ones count twice.'],
  same_password: [400, 'That is already the password of this login. Choose another one.'],
  no_territory: [400, 'Pick a territory.'],
  reaches_further: [
    403,
    'This login would reach stores that yours does not. Somebody who works them all has to make it.',
  ],
  no_store: [400, 'Pick the store this login belongs to.'],
  approval_required: [403, "This account needs the distributor's approval for a login."],
  not_signed_in: [401, 'Your session has ended. Sign in again.'],
  role_not_allowed: [403, 'Your login may not issue this role.'],
  out_of_reach: [403, "Your login can't open that territory or store."],
  not_yours: [403, 'That login has been deleted, or yours may not manage it.'],
  own_login: [403, 'You cannot delete your own login.'],
  email_taken: [409, 'That email already has a login.'],
  bad_request: [400, 'The request was not understood.'],
  failed: [500, 'The login service did not answer. Nothing was changed.'],
} as const

type Refusal = keyof typeof refusals
type Body = Record<string, unknown>
/** What is answered, the code of the refusal, or the database's own sentence. */
type Outcome = Body | Refusal | { refused: string }

const service = connect(secretKey())
const { admin } = service.auth

/** Refusals of the auth service that say for certain that nothing was changed. */
const refused = new Map<string | undefined, Refusal>([
  ['email_exists', 'email_taken'],
  ['email_address_invalid', 'bad_email'],
  ['validation_failed', 'bad_email'],
  ['weak_password', 'weak_password'],
  ['same_password', 'same_password'],
  ['user_not_found', 'not_yours'],
])

/**
 * The roles that the caller may give to a login. If reps see every territory and a sales manager doesn't, he can't make reps: with their passwords, he
 * would see stores that he may not see.
 */
async function grantable({ client, login, roles }: Caller): Promise<Outcome> {
  if (login?.role !== 'sales_manager') return { roles }
  const seeing = await ask<{ role: string }[]>(
    client.from('rn_role_capabilities').select('role').eq('capability', 'see_all_territories'),
  )
  const sees = (name: string) => seeing.some(({ role }) => role === name)
  return { roles: roles.filter(({ role }) => role !== 'fieldhand' || sees('sales_manager') || !sees('fieldhand')) }
}

async function create(caller: Caller, body: Body): Promise<Outcome> {
  const role = caller.roles.find(({ role }) => role === body.role)
  if (!role) return 'role_not_allowed'
  const email = readEmail(body.email)
  if (!email) return 'bad_email'
  const read = readPassword(body.password)
  if (typeof read === 'string') return read
  const { password } = read
  const place = await placeOf(caller, role, body)
  if (typeof place === 'string') return place

  // With an id of our own the login can be taken back even when the answer that it was made is lost.
  const id = crypto.randomUUID()
  const { error } = await admin.createUser({ id, email, password, email_confirm: true })
  const refusal = refused.get(error?.code)
  if (refusal) return refusal
  const profile = {
    id,
    email,
    role: role.role,
    distributor_id: caller.login!.distributor_id,
    name: readText(body.name),
    emp_id: readText(body.emp_id),
    ...place,
  }
  const unmade = error ?? (await service.from('profiles').insert(profile)).error
  const reach = unmade ? null : await reaches(caller, id)
  const unhanded = reach?.data ? await handStores(caller, id, body) : null
  if (reach?.data && unhanded === null) return { userId: id, tempPassword: password }
  // It has never been anybody's: of a login that was its distributor's the name stays.
  await service.from('profiles').update({ distributor_id: null }).eq('id', id)
  await admin.deleteUser(id)
  if (unhanded !== null) return { refused: unhanded }
  const problem = unmade ?? reach?.error
  if (!problem) return 'reaches_further'
  throw new Error(`A login was not made: ${problem.message}`)
}

/** Gives a new store login the further stores that it was asked for with. Answers why it can't have them, or null. */
async function handStores({ client }: Caller, p_person: string, body: Body): Promise<string | null> {
  const p_group = readId(body.group_id)
  if (!p_group) return null
  const { group_name: p_name, group_stores: p_stores } = body
  const { error } = await client.rpc('rn_group_hand', { p_person, p_group, p_name, p_stores })
  // Without an answer it may have them all the same.
  const isHanded =
    !error ||
    (!error.code && (await ask(service.from('role_assignments').select('id').eq('person_id', p_person))).length)
  return isHanded ? null : error.message
}

/**
 * Makes the login that a request asks for. It holds nothing until the database stamps the request, and with that gives it to its store: where
 * somebody else has decided meanwhile, it is taken back.
 */
async function approve(caller: Caller, { request: asked, seen }: Body): Promise<Outcome> {
  const requests = () => caller.client.from('rn_login_requests')
  const request = await ask<{ email: string; role: string; status: string } | null>(
    requests().select('email, role, status').eq('id', readId(asked)).maybeSingle(),
  )
  if (!request) return { refused: 'This request was withdrawn.' }
  if (request.status !== 'requested') return { refused: 'This request has already been decided.' }
  if (!caller.roles.some(({ role }) => role === request.role)) return 'role_not_allowed'
  const email = readEmail(request.email)
  if (!email) return 'bad_email'
  const id = crypto.randomUUID()
  const password = madePassword()
  const { error } = await admin.createUser({ id, email, password, email_confirm: true })
  const refusal = refused.get(error?.code)
  if (refusal) return refusal
  const stamp = { approved_at: new Date().toISOString(), updated_at: seen, login_user_id: id }
  const problem = error ?? (await requests().update(stamp).eq('id', readId(asked)).select('id').single()).error
  if (!problem || (await ask(service.from('profiles').select('id').eq('id', id).maybeSingle())))
    return { userId: id, tempPassword: password }
  await admin.deleteUser(id)
  if (error) throw error
  return { refused: problem.message }
}

async function reset(caller: Caller, body: Body): Promise<Outcome> {
  const login = await entrusted(caller, body.userId)
  if (!login) return 'not_yours'
  const read = readPassword(body.password)
  if (typeof read === 'string') return read
  const { password } = read
  const { error } = await admin.updateUserById(login.id, { password })
  if (error && !refused.has(error.code)) throw error
  return refused.get(error?.code) ?? { tempPassword: password }
}

async function readdress(caller: Caller, body: Body): Promise<Outcome> {
  const login = await entrusted(caller, body.userId)
  if (!login) return 'not_yours'
  const email = readEmail(body.email)
  if (!email) return 'bad_email'
  const { error } = await admin.updateUserById(login.id, { email, email_confirm: true })
  const refusal = refused.get(error?.code)
  if (refusal) return refusal
  const problem = error ?? (await service.from('profiles').update({ email }).eq('id', login.id)).error
  if (!problem) return { ok: true }
  await admin.updateUserById(login.id, { email: login.email, email_confirm: true })
  throw new Error(`An address was not changed: ${problem.message}`)
}

async function remove(caller: Caller, body: Body): Promise<Outcome> {
  const login = await managed(caller, body.userId)
  if (!login) return 'not_yours'
  if (login.id === caller.id) return 'own_login'
  // The profile goes with it.
  const { error } = await admin.deleteUser(login.id)
  if (error && !refused.has(error.code)) throw error
  return refused.get(error?.code) ?? { ok: true }
}

const actions = new Map<unknown, (caller: Caller, body: Body) => Outcome | Promise<Outcome>>([
  ['grantable', grantable],
  ['create', create],
  ['approve', approve],
  ['reset', reset],
  ['email', readdress],
  ['delete', remove],
])

/** Where a new login belongs, when the caller may put one there. */
async function placeOf(
  caller: Caller,
  { scope_kind }: Role,
  body: Body,
): Promise<Pick<Login, 'territory_id' | 'dealer_id'> | Refusal> {
  if (scope_kind === 'distributor') return { territory_id: null, dealer_id: null }
  if (scope_kind === 'territory') {
    const territory_id = readId(body.territory_id)
    if (!territory_id) return 'no_territory'
    return (await holdsTerritory(caller, territory_id)) ? { territory_id, dealer_id: null } : 'out_of_reach'
  }
  const dealer_id = readId(body.dealer_id)
  if (!dealer_id) return 'no_store'
  const store = await storeInReach(caller, dealer_id)
  if (!store) return 'out_of_reach'
  // The distributor decides about a store's first login; its rep adds further ones alone.
  if (!caller.isAdmin && !caller.approvesLogins) {
    const others = await ask<unknown[]>(service.from('profiles').select('id').eq('dealer_id', dealer_id).limit(1))
    if (!others.length) return 'approval_required'
  }
  return { territory_id: store.territory_id, dealer_id }
}

/** The login with this id when the caller may manage it: itself always, others by the roles it issues and by its reach. */
async function managed(caller: Caller, userId: unknown): Promise<Login | null> {
  const id = readId(userId)
  const login =
    id && (await ask<Login | null>(service.from('profiles').select(loginColumns).eq('id', id).maybeSingle()))
  if (!login) return null
  if (login.id === caller.id) return login
  const role = caller.roles.find(({ role }) => role === login.role)
  if (!role || login.distributor_id !== caller.login?.distributor_id) return null
  // Who manages the whole distributor also manages those whose territory or store is gone.
  if (role.scope_kind === 'distributor' || (caller.isAdmin && caller.managesUsers)) return login
  const reached =
    role.scope_kind === 'territory'
      ? login.territory_id && (await holdsTerritory(caller, login.territory_id))
      : login.dealer_id && (await storeInReach(caller, login.dealer_id))
  return reached ? login : null
}

/** The same for what would let the caller sign in as that login: it reaches no store that the caller doesn't. */
async function entrusted(caller: Caller, userId: unknown): Promise<Login | null> {
  const login = await managed(caller, userId)
  if (!login || login.id === caller.id) return login
  return (await ask<boolean>(reaches(caller, login.id))) ? login : null
}

const reaches = ({ client }: Caller, p_id: string) => client.rpc('rn_reaches_login', { p_id })

const readText = (value: unknown) => (typeof value === 'string' && value.trim()) || null
const readId = (value: unknown) =>
  typeof value === 'string' && /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(value) ? value.toLowerCase() : null

function readEmail(value: unknown): string | null {
  const email = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return email.length <= 254 && /^[^\s@]+@[^\s@]+$/.test(email) ? email : null
}

async function answer(request: Request): Promise<Outcome> {
  const caller = await callerOf(request)
  if (!caller) return 'not_signed_in'
  const body = (await request.json().catch(() => null)) as Body | null
  const act = actions.get(body?.action)
  return body && act ? act(caller, body) : 'bad_request'
}

Deno.serve(async request => {
  if (request.method === 'OPTIONS') return new Response(null, { status: 204, headers: corsHeaders })
  const outcome = await answer(request).catch((error: unknown): Refusal => {
    console.error('admin-users', error)
    return 'failed'
  })
  const refuse = (status: number, error: unknown, code: string) =>
    Response.json({ error, code }, { status, headers: corsHeaders })
  if (typeof outcome === 'string') return refuse(refusals[outcome][0], refusals[outcome][1], outcome)
  return 'refused' in outcome
    ? refuse(409, outcome.refused, 'refused')
    : Response.json(outcome, { headers: corsHeaders })
})
