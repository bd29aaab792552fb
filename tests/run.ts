// `npm test`: types, lint and every test, the backend's on both engines. The last line counts.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startPostgres } from './postgres.ts'

const root = join(import.meta.dirname, '..')
const out = mkdtempSync(join(tmpdir(), 'fieldhand-tests-'))
const count = { passed: 0, failed: 0 }

const run = (program: string, args: string[], env: NodeJS.ProcessEnv = {}) =>
  spawnSync(join(root, 'node_modules/.bin', program), args, { cwd: root, stdio: 'inherit', env: { ...process.env, ...env } }).status === 0

function check(what: string, program: string, args: string[]): void {
  const good = run(program, args)
  console.log(`${good ? '✓' : '✗'} ${what}`)
  count[good ? 'passed' : 'failed'] += 1
}

function tests(what: string, projects: string[], env: NodeJS.ProcessEnv = {}): void {
  console.log(`\n${what}`)
  const report = join(out, `${projects.join('-')}-${Object.keys(env).length}.json`)
  const good = run('vitest', ['run', ...projects.flatMap(name => ['--project', name]), '--reporter', 'default', '--reporter', 'json', '--outputFile.json', report], env)
  try {
    const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, 'utf8')) as { numPassedTests: number, numFailedTests: number }
    count.passed += numPassedTests
    // A file that breaks before its first test fails the run without failing a test.
    count.failed += good ? numFailedTests : Math.max(1, numFailedTests)
  } catch {
    count.failed += 1
  }
}

check('types', 'tsc', ['--noEmit'])
check('lint', 'oxlint', ['--type-aware', '--deny-warnings'])
check('the client’s types are those of the migrations', 'tsx', ['backend/types.ts', '--check'])
tests('Rules, backend and pages on the embedded engine', ['rules', 'backend', 'pages'], { DATABASE_URL: '' })

const given = process.env.DATABASE_URL
const postgres = given ? { url: given, stop: () => {} } : await startPostgres()
if (postgres) {
  tests('The backend on a Postgres server', ['backend'], { DATABASE_URL: postgres.url })
  postgres.stop()
} else {
  console.log('\nThere is no Postgres server here and none could be installed, so the backend was tested on the embedded engine only.')
  if (process.env.CI) count.failed += 1
}

rmSync(out, { recursive: true, force: true })
console.log(`\n${count.passed} passed, ${count.failed} failed`)
process.exitCode = count.failed ? 1 : 0
