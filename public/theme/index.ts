export { $, draw, element, esc, html, type Markup } from './html.ts'
export { device, parsed, tab } from './storage.ts'
