// Reads workbooks on a thread of its own. On the page's thread, hundreds of them would hold up every press of a button.
import { fileReader, type FromReader, type ReadFile, type ToReader } from './file.ts'

let read: ReadFile

const post = (message: FromReader) => postMessage(message)

addEventListener('message', ({ data }: MessageEvent<ToReader>) => {
  if ('known' in data) read = fileReader(data.known)
  else void read(data.file, says => post({ says })).then(reading => post({ reading }))
})
