// `npm test`: types, lint and every test, the backend's on both engines. The last line says how many passed and failed.
import '../backend/node.ts'
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { findChromium, readyChromium } from './pages/browser.ts'
import { readyWebKit } from './pages/webkit.ts'
import { readyPostgres, startPostgres } from './postgres.ts'

const root = join(import.meta.dirname, '..')
const run = (program: string, args: string[], env: NodeJS.ProcessEnv = {}) =>
  spawnSync(join(root, 'node_modules/.bin', program), args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ...env },
  }).status === 0

// `npm test visit-list` runs the tests of that name, after a change to one thing.
const names = process.argv.slice(2)
if (names.length) process.exit(run('vitest', ['run', ...names], { DATABASE_URL: '' }) ? 0 : 1)

const out = mkdtempSync(join(tmpdir(), 'fieldhand-tests-'))
const count = { passed: 0, failed: 0 }

function check(what: string, program: string, args: string[]): void {
  const good = run(program, args)
  console.log(`${good ? '✓' : '✗'} ${what}`)
  count[good ? 'passed' : 'failed'] += 1
  if (!good) broken.push(what)
}

interface Report {
  numPassedTests: number
  numFailedTests: number
  testResults: {
    name: string
    status: string
    startTime: number
    endTime: number
    assertionResults: { status: string; fullName: string }[]
  }[]
}

interface Outcome {
  good: boolean
  passed: number
  failed: number
  /** The files in which something failed. */
  files: { path: string; passed: number; broken: string[] }[]
}

/** The tests of a file that failed. Where it broke before its first one, that is all of them. */
function brokenIn(path: string, tests: Report['testResults'][number]['assertionResults']): string[] {
  const names = tests.filter(test => test.status === 'failed').map(test => test.fullName)
  return (names.length ? names : ['all of it']).map(name => `${path}: ${name}`)
}

/** Runs these files, or every one when none is named. */
function vitest(projects: string[], env: NodeJS.ProcessEnv, files: string[], ...flags: string[]): Outcome {
  const report = join(out, 'report.json')
  rmSync(report, { force: true })
  const good = run(
    'vitest',
    [
      'run',
      ...files,
      ...projects.flatMap(name => ['--project', name]),
      '--reporter',
      'default',
      '--reporter',
      'json',
      '--outputFile.json',
      report,
      ...flags,
    ],
    env,
  )
  if (!existsSync(report)) return { good: false, passed: 0, failed: 1, files: [] }
  const { numPassedTests: passed, numFailedTests, testResults } = JSON.parse(readFileSync(report, 'utf8')) as Report
  const slowest = testResults
    .map(file => ({ path: relative(root, file.name), seconds: Math.round((file.endTime - file.startTime) / 1000) }))
    .sort((a, b) => b.seconds - a.seconds)
    .slice(0, 8)
  console.log(`Longest: ${slowest.map(file => `${file.path} ${file.seconds} s`).join(', ')}`)
  return {
    good,
    passed,
    // A file that breaks before its first test fails the run without failing a test.
    failed: good ? numFailedTests : Math.max(1, numFailedTests),
    files: testResults
      .filter(file => file.status === 'failed')
      .map(({ name, assertionResults }) => ({
        path: relative(root, name),
        passed: assertionResults.filter(test => test.status === 'passed').length,
        broken: brokenIn(relative(root, name), assertionResults),
      })),
  }
}

/** Tests that failed among the others and passed by themselves. */
const shaky: string[] = []
/** Tests that failed by themselves, too. */
const broken: string[] = []

/** On a busy machine a test may run out of time, so files that fail go again by themselves, twice at most. What is broken fails each time. */
function tests(what: string, projects: string[], env: NodeJS.ProcessEnv = {}): void {
  console.log(`\n${what}`)
  let outcome = vitest(projects, env, [])
  let kept = 0
  const failed = new Set<string>()
  for (let again = 0; again < 2 && !outcome.good; again++) {
    const { files, passed } = outcome
    console.log(`\nOnce more, one at a time: ${files.map(file => file.path).join(', ') || 'everything'}`)
    if (files.length) kept += passed - files.reduce((sum, file) => sum + file.passed, 0)
    for (const test of files.flatMap(file => file.broken)) failed.add(test)
    outcome = vitest(
      projects,
      env,
      files.map(file => file.path),
      '--no-file-parallelism',
    )
  }
  const stillBroken = outcome.files.flatMap(file => file.broken)
  if (!outcome.good) broken.push(...(stillBroken.length ? stillBroken : [what]))
  shaky.push(...[...failed].filter(test => !stillBroken.includes(test)))
  count.passed += kept + outcome.passed
  count.failed += outcome.failed
}

readyChromium()
try {
  findChromium()
} catch (error) {
  // Without a browser, each page test would fail with this message, a quarter of an hour from now.
  console.error((error as Error).message)
  process.exit(1)
}
readyPostgres()
const hasWebKit = readyWebKit()
check('format', 'oxfmt', ['--check'])
check('types', 'tsc', ['--noEmit'])
check('lint', 'oxlint', ['--type-aware', '--deny-warnings'])
check('the client’s types and the written schema are those of the migrations', 'tsx', ['backend/types.ts', '--check'])
tests('Rules, backend and pages on the embedded engine', ['rules', 'backend', 'pages'], { DATABASE_URL: '' })

const given = process.env.DATABASE_URL
const postgres = given ? { url: given, stop: () => {} } : await startPostgres()
if (postgres) {
  tests('The backend on a Postgres server', ['backend'], { DATABASE_URL: postgres.url })
  postgres.stop()
} else {
  console.log(
    '\nThere is no Postgres server here and none could be installed, so the backend was tested on the embedded engine only.',
  )
  if (process.env.CI) count.failed += 1
}
if (!hasWebKit) {
  console.log('\nThere is no WebKit here and none could be installed, so the pages were tested in Chromium only.')
  if (process.env.CI) count.failed += 1
}

rmSync(out, { recursive: true, force: true })
if (shaky.length) console.log(`\nShaky: these failed first and passed by themselves. Mend them.\n${shaky.join('\n')}`)
// The failed tests are listed again at the end, for those who see only the last lines.
if (broken.length) console.log(`\nFailed:\n${broken.join('\n')}`)
console.log(`\n${count.passed} passed, ${count.failed} failed`)
process.exitCode = count.failed ? 1 : 0
