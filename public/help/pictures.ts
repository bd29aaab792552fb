// A tap on a picture enlarges it, and the next tap closes it. Printing waits until all pictures are loaded.
import { $, draw, hideDialog, html, showDialog } from '../theme/index.ts'

/** Loads all pictures, then prints. On the screen a picture is loaded only when it comes near the view. */
async function printAll(): Promise<void> {
  const pictures = [...$('sections').querySelectorAll('img')]
  for (const picture of pictures) picture.loading = 'eager'
  await Promise.allSettled(pictures.map(picture => picture.decode()))
  print()
}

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
  $('print').addEventListener('click', () => void printAll())
}
