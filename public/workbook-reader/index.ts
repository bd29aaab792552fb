// The thread on which workbooks are read: hundreds of them would hold up every press on the page.
import { fileReader, type Asked, type ReadFile, type Told } from './file.ts'

let read: ReadFile

const tell = (told: Told) => postMessage(told)

addEventListener('message', ({ data }: MessageEvent<Asked>) => {
  if ('known' in data) read = fileReader(data.known)
  else void read(data.file, says => tell({ says })).then(reading => tell({ reading }))
})
