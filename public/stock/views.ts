// What is on board, or one of the three sheets, of which one shows.
export type View = 'hand' | 'count' | 'xfer' | 'load'

export const isShowing = (view: View): boolean => !!document.querySelector(`#v-${view}.on`)

/** What a view has to put away before another one shows. */
const leaving = new Map<View, () => void>()
export const whenLeaving = (view: View, act: () => void): void => void leaving.set(view, act)

let wishes = 0

/** What somebody asks for last is shown, and nothing once they have gone elsewhere. */
export function asking(): () => boolean {
  const mine = ++wishes
  const from = document.querySelector('.view.on')
  return () => mine === wishes && !!from?.matches('.on')
}

export function show(view: View): void {
  for (const [one, act] of leaving) if (one !== view && isShowing(one)) act()
  for (const one of document.querySelectorAll('.view')) one.classList.toggle('on', one.id === `v-${view}`)
  scrollTo(0, 0)
}
