// The thread on which workbooks are read: hundreds of them would hold up every press on the page.
import { fileReader, type FromReader, type ReadFile, type ToReader } from './file.ts'

let read: ReadFile

const post = (message: FromReader) => postMessage(message)

addEventListener('message', ({ data }: MessageEvent<ToReader>) => {
  if ('known' in data) read = fileReader(data.known)
  else void read(data.file, says => post({ says })).then(reading => post({ reading }))
})
