// The files that make the application, as the build names them. What is not built yet is skipped when the copy is made.

const pages = [
  'app',
  'accounts',
  'calendar',
  'visit',
  'stock',
  'invoice',
  'catalog',
  'warehouse',
  'tools',
  'import',
  'order',
  'spiffs',
  'checkin',
  'print-pack',
  'dashboard',
  'history',
  'help',
  'tracker',
  'install',
  'writeback',
  'roster-import',
]

const helpPictures = [
  'da-home',
  'da-requests',
  'da-settings',
  'da-users',
  'org-checkin',
  'rep-account',
  'rep-calendar',
  'rep-checkin',
  'rep-count',
  'rep-dashboard',
  'rep-home',
  'rep-load',
  'rep-paper',
  'rep-summary',
  'store-report',
  'wh-delivery',
  'wh-queue',
]

const scripts = ['theme', 'data', 'session', 'page', 'paper', 'pwa', 'runsheet', 'workbook-reader', 'writeback-engine']

/** A tablet that was set up with signal and first opened without it still needs these. */
const libraries = ['supabase', 'xlsx', 'html2pdf']

const script = (name: string) => `${name}.js`

export const RN_SHELL = [
  './',
  ...pages.map(name => `${name}.html`),
  ...helpPictures.map(name => `help/${name}.jpg`),
  ...scripts.map(script),
  'manifest.webmanifest',
  'icon-192.png',
  'icon-512.png',
  'icon-180.png',
  ...libraries.map(script),
  'settings.js',
  'look.css',
  ...pages.map(script),
]
