import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openEngine, transaction } from '../../backend/engine.ts'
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

test('a process killed while it writes has lost nothing that it said was written', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'fieldhand-killed-'))
  const writer = `
    import { openEngine } from '${pathToFileURL(join(import.meta.dirname, '../../backend/engine.ts')).href}'
    const { pool } = await openEngine({ dataDir: '${dataDir}' })
    await pool.query('create table landed (n int)')
    for (let n = 1; ; n++) {
      await pool.query('insert into landed values ($1)', [n])
      console.log(n)
    }`
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', writer], { stdio: ['ignore', 'pipe', 'inherit'] })
  let said = 0
  for await (const line of createInterface(child.stdout)) {
    said = Number(line)
    if (said === 300) child.kill('SIGKILL')
  }
  expect(said).toBeGreaterThanOrEqual(300)
  const engine = await openEngine({ dataDir })
  const { rows: [found] } = await engine.pool.query('select count(*)::int as rows, max(n) as last from landed')
  await engine.close()
  rmSync(dataDir, { recursive: true })
  expect(found.last).toBeGreaterThanOrEqual(said)
  expect(found.rows).toBe(found.last)
})
