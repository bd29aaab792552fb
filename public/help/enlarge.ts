// A tap shows a picture as large as the window lets it, the next one anywhere puts it away.
import { $, draw, hideDialog, html, showDialog } from '../theme/index.ts'

export function wirePictures(): void {
  const layer = $<HTMLDialogElement>('enlarged')
  const close = () => void hideDialog(layer)
  $('sections').addEventListener('click', ({ target }) => {
    const picture = (target as Element).closest<HTMLElement>('[data-enlarge]')
    if (!picture) return
    draw(
      layer.firstElementChild!,
      html`<img src="${picture.dataset.enlarge}" alt="${picture.querySelector('img')!.alt}">`,
    )
    showDialog(layer, { leave: close })
    layer.scrollTop = 0
  })
  layer.addEventListener('click', close)
}
