import { test } from 'vitest'
import { testBackend } from '/work/main/tests/backend/kit.ts'
test('x', async () => {
  const b = await testBackend()
  try {
  await b.sql(`create table p(id int primary key, b text default 'x', j jsonb, a int[]); insert into p select g, repeat('a', 100000) from generate_series(1, 3) g;
    grant all on p to authenticated; create function rec(n int) returns int language plpgsql as 'begin if n = 0 then return 0; end if; return rec(n-1) + 1; end'`)
  const me = await b.login({})
  const ask = async (what: string, path: string, init: any = {}) => {
    const t = Date.now()
    const r = await fetch(b.url + '/rest/v1' + path, { ...init, headers: { apikey: b.keys.publishable, authorization: 'Bearer ' + me.token, ...init.headers } }).then(async r => [r.status, (await r.text()).slice(0, 200)]).catch(e => [0, String(e), String(e.cause)])
    console.log(what, r, Date.now() - t, 'ms')
  }
  const post = (body: any) => ({ method: 'POST', body })
  for (const n of [100, 1000, 3000, 8000, 16000]) {
    await ask('ilike' + n, '/p?limit=1&select=id&b=ilike.' + '*a'.repeat(n))
    await ask('alive', '/p?select=id&limit=1')
  }
  for (const n of [50, 200, 300, 400, 600]) {
    await ask('rec' + n, '/rpc/rec', post(`{"n":${n}}`))
    console.log(await b.sql(`select current_user, current_setting('role'), now() = statement_timestamp() as own`))
    await ask('alive', '/p?select=id&limit=1')
  }
  } finally { await b.stop() }
}, 60000)
