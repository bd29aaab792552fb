// A button in every password box that shows what was typed.

export function rnEyes(root: ParentNode = document): void {
  for (const box of root.querySelectorAll<HTMLInputElement>('input[type=password]:not([data-eyed])')) {
    box.dataset.eyed = '1'
    const frame = document.createElement('span')
    frame.className = 'eyed'
    box.replaceWith(frame)
    const eye = document.createElement('button')
    eye.type = 'button'
    const name = (hidden: boolean) => {
      eye.title = hidden ? 'Show the password' : 'Hide the password'
      eye.setAttribute('aria-label', eye.title)
      eye.classList.toggle('open', !hidden)
    }
    name(true)
    eye.addEventListener('click', () => {
      const hidden = box.type !== 'password'
      box.type = hidden ? 'password' : 'text'
      name(hidden)
      box.focus()
    })
    frame.append(box, eye)
  }
}
