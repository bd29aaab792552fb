// The linter's own rule, with the settings that `npm run check` uses.
import { spawnSync } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'

/** The lines of a page's file that the linter refuses. */
function refused(lines: string[]): string[] {
  const dir = mkdtempSync(join(tmpdir(), 'lint-'))
  try {
    for (const folder of ['public/visit', 'tests']) mkdirSync(join(dir, folder), { recursive: true })
    for (const file of ['.oxlintrc.json', 'tests/lint.js']) copyFileSync(file, join(dir, file))
    writeFileSync(join(dir, 'public/visit/page.ts'), lines.join('\n'))
    const oxlint = join(process.cwd(), 'node_modules/.bin/oxlint')
    const { stdout } = spawnSync(oxlint, ['--format=unix', 'public'], { cwd: dir, encoding: 'utf8' })
    return Array.from(stdout.matchAll(/page\.ts:(\d+):/g), ([, line]) => lines[Number(line) - 1]!)
  } finally {
    rmSync(dir, { recursive: true, force: true })
  }
}

test('a write of a page that says no reason is refused, and so is a reason without a write', () => {
  const reason = '// oxlint-disable-next-line fieldhand/one-way -- withdraws a request'
  const wrong = [
    `await table().update({ phone })`,
    `await table().update({ phone, updated_at })`,
    `await lines.update(typed).eq('id', id)`,
    `await table().upsert(row, { onConflict: 'account_id' })`,
    `await table().delete().eq('id', id)`,
    `${reason} and writes nothing`,
  ]
  const right = [
    `await table().update({ status: 'void', voided_at })`,
    `await table().upsert(rows, { onConflict: 'id', ignoreDuplicates: true })`,
    `await table().insert(row)`,
    `await rnOutbox.update(held)`,
    `names.delete(id)`,
    reason,
    `await table().delete().eq('id', 'request')`,
  ]
  expect(refused([...wrong, ...right])).toEqual(wrong)
})
