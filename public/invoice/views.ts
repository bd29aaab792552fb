// The list or one document, of which one shows.
export function show(view: 'list' | 'doc'): void {
  for (const one of document.querySelectorAll('.view')) one.classList.toggle('on', one.id === `v-${view}`)
  scrollTo(0, 0)
}
