// An area that takes files: let go over it, or chosen after a press.

export function takesFiles(area: HTMLElement, picker: HTMLInputElement, take: (files: File[]) => unknown): void {
  const handOver = (files: FileList | null | undefined) => {
    if (files?.length) take([...files])
  }
  const isOver = (event: Event) => area.contains(event.target as Node)
  area.addEventListener('click', () => {
    // The same file may be chosen again.
    picker.value = ''
    picker.click()
  })
  picker.addEventListener('change', () => handOver(picker.files))
  // A file that misses the area would open in place of the page.
  for (const type of ['dragover', 'drop'] as const) document.addEventListener(type, event => event.preventDefault())
  document.addEventListener('dragover', event => area.classList.toggle('over', isOver(event)))
  document.addEventListener('drop', event => {
    area.classList.remove('over')
    if (isOver(event) && !area.matches(':disabled')) handOver(event.dataTransfer?.files)
  })
}
