// The keys that the service hands to a function: lists by name, which older projects lack; there each kind has a single one.

function keyOf(list: string, single: string): string {
  const named = JSON.parse(Deno.env.get(list) || '{}') as Record<string, string>
  return named.default ?? Object.values(named)[0] ?? Deno.env.get(single)!
}

export const publishableKey = () => keyOf('SUPABASE_PUBLISHABLE_KEYS', 'SUPABASE_ANON_KEY')
export const secretKey = () => keyOf('SUPABASE_SECRET_KEYS', 'SUPABASE_SERVICE_ROLE_KEY')
