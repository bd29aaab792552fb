// Builds the application: each folder of `public/` with an `index.ts` becomes one script of that name, each library
// one file, each page is copied with its shared parts (`<!-- part: head -->`), whose `{{blanks}}` it may fill in.
//
// Pages keep their addresses. All that they load stands in a folder named after what is in it, the version's mark, so
// that no page ever meets another version's script. `version.json` lists the files for the worker that keeps them.
import { createHash } from 'node:crypto'
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { brotliCompressSync, constants } from 'node:zlib'
import { defineConfig, type Plugin, type Rolldown } from 'vite'

const pub = join(import.meta.dirname, 'public')
const scripts = readdirSync(pub).filter(name => existsSync(join(pub, name, 'index.ts')))

/** What several scripts share, by the name that it is served under. */
const shared: Record<string, RegExp> = {
  supabase: /node_modules[\\/]@supabase[\\/]/,
  xlsx: /node_modules[\\/]@e965[\\/]xlsx[\\/]/,
  runsheet: /accounts[\\/]runsheet[\\/]read[\\/]/,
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
const styles = () => [
  ...readdirSync(join(pub, 'look'))
    .filter(name => name.endsWith('.css'))
    .sort()
    .map(name => join(pub, 'look', name)),
  ...scripts.map(name => join(pub, name, `${name}.css`)).filter(file => existsSync(file)),
]

/** Where a version is put together, until its mark is known. */
const made = 'files'

const hash = (content: string | Buffer) => createHash('sha256').update(content).digest('hex').slice(0, 12)

/** A page that names all of its version's files that it needs: one that only its scripts name would be a wait more. */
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

const pages = (): Plugin => ({
  name: 'pages',
  writeBundle({ dir }, bundle) {
    const out = (...names: string[]) => join(dir!, ...names)
    cpSync(pdfMaker, out(made, 'html2pdf.js'))
    cpSync(`${pdfMaker}.LICENSE.txt`, out(made, 'html2pdf.bundle.min.js.LICENSE.txt'))
    const looks = styles().map(file => readFileSync(file, 'utf8'))
    writeFileSync(out(made, 'look.css'), looks.join('\n'))
    for (const name of readdirSync(join(pub, 'help')))
      if (isStatic(name)) cpSync(join(pub, 'help', name), out(made, 'help', name))

    const texts = readdirSync(pub).flatMap(name =>
      name.endsWith('.html') ? [[name, markup(join(pub, name))] as const] : [],
    )
    const marked = readdirSync(out(made), { recursive: true, encoding: 'utf8' })
      .filter(name => /\.(js|css|jpg)$/.test(name))
      .sort()
      .map(name => [name, hash(readFileSync(out(made, name)))] as const)
    const mark = hash(JSON.stringify([texts, marked]))
    renameSync(out(made), out(mark))

    const files = Object.fromEntries(marked.map(([name, content]) => [`${mark}/${name}`, content]))
    const add = (name: string, content: string | Buffer) => {
      writeFileSync(out(name), content)
      files[name] = hash(content)
    }
    for (const name of readdirSync(pub)) if (isStatic(name)) add(name, readFileSync(join(pub, name)))
    for (const [name, text] of texts) add(name, pageOf(text, mark, bundle))
    // Only a server knows what is missing.
    delete files['404.html']
    writeFileSync(out('version.json'), JSON.stringify({ mark, files }))
    for (const name of ['version.json', ...Object.keys(files)]) if (!/\.(png|jpg|ico)$/.test(name)) compress(out(name))
  },
})

/** The server hands this out in place of the file: a browser unpacks it by itself. */
const compress = (file: string) =>
  writeFileSync(
    `${file}.br`,
    brotliCompressSync(readFileSync(file), { params: { [constants.BROTLI_PARAM_QUALITY]: 7 } }),
  )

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
