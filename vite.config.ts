// Builds the application: each folder of `public/` with an `index.ts` becomes one script of that name, each library
// one file, each page is copied with its shared parts (`<!-- part: head -->`), whose `{{blanks}}` it may fill in.
//
// Pages keep their addresses. All that they load stands in a folder named after what is in it, the version's mark, so
// that no page ever meets another version's script. `version.json` lists the files for the worker that keeps them.
import { createHash } from 'node:crypto'
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { brotliCompressSync, constants } from 'node:zlib'
import { Features, transform } from 'lightningcss'
import { defineConfig, type Plugin, type Rolldown } from 'vite'
import { fingerprintFile, sourcesFingerprint } from './backend/sources.ts'

const pub = join(import.meta.dirname, 'public')
const scripts = readdirSync(pub).filter(name => existsSync(join(pub, name, 'index.ts')))

/**
 * Libraries, by the name that each is served under. Its file also gets whatever the library imports. So none of our own code belongs here: the theme
 * would end up in the same file, and the first frame of each page would wait for all of that.
 */
const shared: Record<string, RegExp> = {
  supabase: /node_modules[\\/]@supabase[\\/]/,
  xlsx: /node_modules[\\/]@e965[\\/]xlsx[\\/]/,
}

/** Served as it comes: a script of its own can be asked for again after a load that failed. */
const pdfMaker = join(import.meta.dirname, 'node_modules/html2pdf.js/dist/html2pdf.bundle.min.js')

const isStatic = (name: string) => /\.(webmanifest|png|ico|jpg|svg)$/.test(name)

const markup = (file: string): string =>
  readFileSync(file, 'utf8').replace(
    /^([ \t]*)<!-- part: ([\w/-]+)((?:\s+\w+="[^"]*")*) -->$/gm,
    (_, indent: string, name: string, given: string) => {
      const words = new Map([...given.matchAll(/(\w+)="([^"]*)"/g)].map(([, blank, word]) => [blank, word]))
      return markup(join(pub, 'parts', `${name}.html`))
        .trimEnd()
        .replace(/\{\{(\w+)\}\}/g, (_, blank: string) => words.get(blank) ?? '')
        .replace(/^(?=.)/gm, indent)
    },
  )

/** The shared look, then what each page adds for itself: the style that bears its folder's name. */
const looks = () => [
  ...readdirSync(join(pub, 'look'))
    .filter(name => name.endsWith('.css'))
    .sort()
    .map(name => join(pub, 'look', name)),
  ...scripts.map(name => join(pub, name, `${name}.css`)).filter(file => existsSync(file)),
]

/** Where the files that pages load are put together, until their version has its mark. */
const made = 'files'

const hash = (content: string | Buffer) => createHash('sha256').update(content).digest('hex').slice(0, 12)

/** A page that names all the scripts it needs: one that only another script names is asked for when that has come. */
function pageOf(text: string, mark: string, bundle: Rolldown.OutputBundle): string {
  const needed = new Set<string>()
  const need = (file: string) => {
    const script = bundle[file]
    if (script?.type !== 'chunk' || needed.has(file)) return
    needed.add(file)
    script.imports.forEach(need)
  }
  const page = text.replace(/(["'](?:\.\/)?)([\w-]+\.(?:js|css))(?=["'])/g, (named, before: string, name: string) => {
    need(`${made}/${name}`)
    return name === 'settings.js' ? named : `${before}${mark}/${name}`
  })
  const links = [...needed].map(file => `  <link rel="modulepreload" href="${file.replace(made, mark)}">\n`).join('')
  // Its last line shows that a page is whole, and whose.
  return `${page.replace(/(?=^ *<script)/m, links)}<!-- ${mark} -->\n`
}

/** Beside each text lies a smaller one, which the server hands out in its place: browsers unpack it by themselves. */
function pack(file: string): void {
  if (!/\.(js|css|html|json|webmanifest)$/.test(file)) return
  const params = { [constants.BROTLI_PARAM_QUALITY]: 7 }
  writeFileSync(`${file}.br`, brotliCompressSync(readFileSync(file), { params }))
}

let from = ''

const pages = (): Plugin => ({
  name: 'pages',
  buildStart() {
    from = sourcesFingerprint()
  },
  writeBundle({ dir }, bundle) {
    const out = (...names: string[]) => join(dir!, ...names)
    cpSync(pdfMaker, out(made, 'html2pdf.js'))
    cpSync(`${pdfMaker}.LICENSE.txt`, out(made, 'html2pdf.bundle.min.js.LICENSE.txt'))
    // On an iPad rules that are nested inside others don't reach the printer.
    const look = Buffer.concat(looks().map(file => readFileSync(file)))
    writeFileSync(
      out(made, 'look.css'),
      transform({ filename: 'look.css', code: look, include: Features.Nesting, minify: true }).code,
    )
    for (const name of readdirSync(join(pub, 'help')))
      if (isStatic(name)) cpSync(join(pub, 'help', name), out(made, 'help', name))

    const loaded = readdirSync(out(made), { recursive: true, encoding: 'utf8' })
      .filter(name => /\.(js|css|jpg)$/.test(name))
      .sort()
      .map(name => [name, hash(readFileSync(out(made, name)))] as const)
    const opened = readdirSync(pub)
      .filter(name => isStatic(name) || name.endsWith('.html'))
      .map((name): [string, string | Buffer] => {
        const file = join(pub, name)
        return [name, isStatic(name) ? readFileSync(file) : markup(file)]
      })
    const mark = hash(JSON.stringify([loaded, opened.map(([name, content]) => [name, hash(content)])]))

    // Somebody else may be building just now.
    rmSync(out(mark), { recursive: true, force: true })
    renameSync(out(made), out(mark))
    const files = Object.fromEntries(loaded.map(([name, content]) => [`${mark}/${name}`, content]))
    for (const [name, given] of opened) {
      const content = typeof given === 'string' ? pageOf(given, mark, bundle) : given
      writeFileSync(out(name), content)
      // Only a server knows what is missing. A page that names the same files as before is the same page, whatever version they are of.
      if (name !== '404.html') files[name] = hash(typeof content === 'string' ? content.replaceAll(mark, '') : content)
    }
    for (const name of Object.keys(files)) pack(out(name))
    writeFileSync(out('version.json'), JSON.stringify({ mark, files }))
    pack(out('version.json'))
    writeFileSync(out(fingerprintFile), from)
  },
})

export default defineConfig({
  root: import.meta.dirname,
  publicDir: false,
  logLevel: 'warn',
  plugins: [pages()],
  build: {
    outDir: 'dist',
    sourcemap: true,
    target: 'es2022',
    modulePreload: false,
    rolldownOptions: {
      checks: { pluginTimings: false },
      input: Object.fromEntries(scripts.map(name => [name, join(pub, name, 'index.ts')])),
      preserveEntrySignatures: 'allow-extension',
      output: {
        entryFileNames: ({ name }) => (name === 'sw' ? 'sw.js' : `${made}/[name].js`),
        chunkFileNames: `${made}/[name].js`,
        // Else one new export gives others new names, and every script that imports them changes, too.
        minifyInternalExports: false,
        codeSplitting: { groups: Object.entries(shared).map(([name, test]) => ({ name, test })) },
      },
    },
  },
})
