// Shared dialogs draw paper only on pages that have loaded this script.
interface Window {
  rnPaperHtml?: typeof import('./index.ts').rnPaperHtml
  rnPaperStyle?: typeof import('./index.ts').rnPaperStyle
}
