import { afterAll, beforeAll, expect, test } from 'vitest'
import { transaction } from '../../backend/engine.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => { backend = await testBackend() })
afterAll(() => backend?.stop())

test('a failing transaction leaves nothing behind and the next one runs', async () => {
  await backend.sql('create table tried (n integer check (n > 0))')
  await expect(transaction(backend.pool, async client => {
    await client.query('insert into tried values (1)')
    await client.query('insert into tried values (-1)')
  })).rejects.toThrow('tried_n_check')
  await transaction(backend.pool, client => client.query('insert into tried values (2)'))
  expect(await backend.sql('select n from tried')).toEqual([{ n: 2 }])
})

test('an address that is too long is refused in words that a page may read', async () => {
  const answer = await fetch(`${backend.url}/rest/v1/territories?id=in.(${'x'.repeat(70_000)})`)
  expect([answer.status, answer.headers.get('access-control-allow-origin'), (await answer.json()).message]).toEqual([431, '*', 'The address of this request is too long.'])
})
