// Builds the application: each folder of `public/` with an `index.ts` becomes one script of that name, each library
// one file, each page is copied with its shared parts (`<!-- part: head -->`), whose `{{blanks}}` it may fill in. Names
// carry no hashes, so that the file worker can list them.
import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { defineConfig, type Plugin } from 'vite'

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
const looks = () => [
  ...readdirSync(join(pub, 'look'))
    .filter(name => name.endsWith('.css'))
    .sort()
    .map(name => join(pub, 'look', name)),
  ...scripts.map(name => join(pub, name, `${name}.css`)).filter(file => existsSync(file)),
]

const pages = (): Plugin => ({
  name: 'pages',
  writeBundle({ dir }) {
    for (const name of readdirSync(pub)) {
      if (isStatic(name)) cpSync(join(pub, name), join(dir!, name))
      if (name.endsWith('.html')) writeFileSync(join(dir!, name), markup(join(pub, name)))
    }
    for (const name of readdirSync(join(pub, 'help')))
      if (isStatic(name)) cpSync(join(pub, 'help', name), join(dir!, 'help', name))
    cpSync(pdfMaker, join(dir!, 'html2pdf.js'))
    cpSync(`${pdfMaker}.LICENSE.txt`, join(dir!, 'html2pdf.bundle.min.js.LICENSE.txt'))
    writeFileSync(
      join(dir!, 'look.css'),
      looks()
        .map(file => readFileSync(file, 'utf8'))
        .join('\n'),
    )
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
        entryFileNames: '[name].js',
        chunkFileNames: '[name].js',
        assetFileNames: '[name][extname]',
        codeSplitting: { groups: Object.entries(shared).map(([name, test]) => ({ name, test })) },
      },
    },
  },
})
