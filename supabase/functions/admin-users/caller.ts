// Who is asking, and how far they reach: asked of the database with their own session, so that its row rules answer.
import { createClient, isAuthRetryableFetchError, type SupabaseClient } from '@supabase/supabase-js'
import { publishableKey } from './keys.ts'
import { issuedBy, type Role } from './roles.ts'

export interface Login {
  id: string
  email: string
  role: string
  distributor_id: string
  territory_id: string | null
  dealer_id: string | null
  retired_at: string | null
}

export interface Caller {
  id: string
  /** Acts with the caller's own session. */
  client: SupabaseClient
  /** Null for a login that holds nothing: without a profile, without a distributor, or retired. */
  login: Login | null
  /** What it may issue, and manage in others. */
  roles: Role[]
  isAdmin: boolean
  managesUsers: boolean
  approvesLogins: boolean
}

export const loginColumns = 'id, email, role, distributor_id, territory_id, dealer_id, retired_at'

export const connect = (key: string, authorization?: string): SupabaseClient =>
  createClient(Deno.env.get('SUPABASE_URL')!, key, {
    auth: { persistSession: false, autoRefreshToken: false },
    ...(authorization ? { global: { headers: { Authorization: authorization } } } : {}),
  })

/** What a query answered. One that failed says nothing about what there is, so nothing is decided on it. */
export async function ask<T>(query: PromiseLike<{ data: T | null; error: { message: string } | null }>): Promise<T> {
  const { data, error } = await query
  if (error) throw new Error(error.message)
  return data as T
}

/** Null when the request carries no session that still stands. */
export async function callerOf(request: Request): Promise<Caller | null> {
  const authorization = request.headers.get('authorization')
  if (!authorization) return null
  const client = connect(publishableKey(), authorization)
  const {
    data: { user },
    error,
  } = await client.auth.getUser()
  if (isAuthRetryableFetchError(error)) throw error
  if (!user) return null
  const can = (cap: string) => ask<boolean>(client.rpc('rn_can', { cap }))
  const [profile, managesUsers, approvesLogins] = await Promise.all([
    ask<Login | null>(client.from('profiles').select(loginColumns).eq('id', user.id).maybeSingle()),
    can('manage_users'),
    can('approve_login_request'),
  ])
  const login = profile?.distributor_id && !profile.retired_at ? profile : null
  return {
    id: user.id,
    client,
    login,
    managesUsers,
    approvesLogins,
    roles: login ? issuedBy(login.role, managesUsers, approvesLogins) : [],
    isAdmin: ['admin', 'super_admin', 'distributor_admin'].includes(login?.role ?? ''),
  }
}

export const storeInReach = ({ client }: Caller, id: string) =>
  ask<{ territory_id: string | null } | null>(client.from('accounts').select('territory_id').eq('id', id).maybeSingle())

/** An admin role places people anywhere in the distributor, everybody else on the territories they hold. */
export async function holdsTerritory({ client, login, isAdmin }: Caller, id: string): Promise<boolean> {
  // Every login reads all territories of its distributor, and no others.
  if (!(await ask(client.from('territories').select('id').eq('id', id).maybeSingle()))) return false
  if (isAdmin || login?.territory_id === id) return true
  const [settings, spans] = await Promise.all([
    ask<{ timezone: string | null } | null>(client.from('rn_distributor_settings').select('timezone').maybeSingle()),
    ask<{ starts_on: string; ends_on: string | null }[]>(
      client
        .from('role_assignments')
        .select('starts_on, ends_on')
        .eq('person_id', login!.id)
        .eq('role', login!.role)
        .eq('scope_kind', 'territory')
        .eq('scope_id', id),
    ),
  ])
  const today = new Date().toLocaleDateString('en-CA', { timeZone: settings?.timezone ?? 'America/Denver' })
  return spans.some(({ starts_on, ends_on }) => starts_on <= today && (ends_on === null || ends_on >= today))
}
