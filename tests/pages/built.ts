// The application as it was built. Its scripts and styles are in a folder that is named after the version.
import { cpSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

export const dist = join(import.meta.dirname, '../../dist')

export const version = (dir = dist) =>
  JSON.parse(readFileSync(join(dir, 'version.json'), 'utf8')) as { mark: string; files: Record<string, string> }

/** Replaces the names of scripts and styles in markup or code, such as `'./theme.js'`, by their addresses in the build. */
export function built(text: string, dir = dist): string {
  const { mark, files } = version(dir)
  return text.replace(/(["'])\.?\/?([\w-]+\.\w+)\1/g, (named, quote: string, name: string) =>
    files[`${mark}/${name}`] ? `${quote}/${mark}/${name}${quote}` : named,
  )
}

/** Makes a later version, in a folder of its own. Its scripts have changed and its pages name the new ones; styles and pictures are the same. */
export function laterVersion(nth = 1): string {
  const dir = mkdtempSync(join(tmpdir(), 'fieldhand-version-'))
  process.on('exit', () => rmSync(dir, { recursive: true }))
  const { mark, files } = version()
  const later = mark.slice(nth) + mark.slice(0, nth)
  cpSync(dist, dir, { recursive: true, filter: name => !/\.(map|br)$/.test(name) })
  renameSync(join(dir, mark), join(dir, later))
  const changed = Object.entries(files).map(([name, content]) => {
    const address = name.replace(mark, later)
    if (!/\.(js|html)$/.test(name)) return [address, content]
    const text = readFileSync(join(dir, address), 'utf8')
    const isPage = name.endsWith('.html')
    writeFileSync(join(dir, address), isPage ? text.replaceAll(mark, later) : `${text}\n//`)
    return [address, isPage ? content : `${content}-${nth}`]
  })
  writeFileSync(join(dir, 'version.json'), JSON.stringify({ mark: later, files: Object.fromEntries(changed) }))
  return dir
}
