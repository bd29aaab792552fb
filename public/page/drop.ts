// An area that takes files: dropped onto it, or chosen after a click.

/** Hidden files and lock files, which programs leave among people's own. */
const isHiddenFile = ({ name }: { name: string }) => /^(\.|~\$)/.test(name)

/** The files and folders in a dropped folder. */
const entriesIn = (folder: FileSystemDirectoryEntry): Promise<FileSystemEntry[]> => {
  const reader = folder.createReader()
  // The browser lists a folder in batches; an empty batch is the end.
  const rest = async (): Promise<FileSystemEntry[]> => {
    const some = await new Promise<FileSystemEntry[]>((done, failed) => reader.readEntries(done, failed))
    return some.length ? [...some, ...(await rest())] : []
  }
  return rest()
}

const foldersByFile = new WeakMap<File, string[]>()

/** The names of the folders that a file was dropped in, the innermost first. */
export const foldersOf = (file: File): string[] => foldersByFile.get(file) ?? []

/** The files of a dropped file or folder. `parents`: the folders around it, the innermost first. */
async function filesIn(entry: FileSystemEntry, parents: string[] = []): Promise<File[]> {
  if (entry.isFile) {
    const file = await new Promise<File>((done, failed) => (entry as FileSystemFileEntry).file(done, failed))
    foldersByFile.set(file, parents)
    return [file]
  }
  const entries = (await entriesIn(entry as FileSystemDirectoryEntry)).filter(one => !isHiddenFile(one))
  entries.sort((a, b) => a.name.localeCompare(b.name, undefined, { numeric: true }))
  return (await Promise.all(entries.map(one => filesIn(one, [entry.name, ...parents])))).flat()
}

/** The files that were dropped, with those in dropped folders. */
async function droppedFiles({ items, files }: DataTransfer): Promise<File[]> {
  // The browser tells the entries only during the event, so they are read before anything is waited for.
  const entries = [...items].flatMap(item => item.webkitGetAsEntry() ?? [])
  if (!entries.some(({ isDirectory }) => isDirectory)) return [...files]
  return (await Promise.all(entries.map(entry => filesIn(entry)))).flat()
}

/** Hands files over to `take` when they are dropped on `area`, or chosen after a click on it. `picker`: the file box that the click opens. */
export function acceptFiles(area: HTMLElement, picker: HTMLInputElement, take: (files: File[]) => unknown): void {
  const handOver = (files: File[]) => {
    if (files.length) take(files)
  }
  const isOver = (event: Event) => area.contains(event.target as Node)
  area.addEventListener('click', () => {
    // Emptied, because the browser reports no change when the same file is chosen again.
    picker.value = ''
    picker.click()
  })
  picker.addEventListener('change', () => handOver([...(picker.files ?? [])]))
  // Without this, a file that is dropped beside the area would open in place of the page.
  for (const type of ['dragover', 'drop'] as const) document.addEventListener(type, event => event.preventDefault())
  document.addEventListener('dragover', event => area.classList.toggle('over', isOver(event)))
  document.addEventListener('drop', event => {
    area.classList.remove('over')
    if (isOver(event) && !area.matches(':disabled') && event.dataTransfer)
      void droppedFiles(event.dataTransfer).then(handOver)
  })
}
