// Has files read beside the page.
import type { FileReading, Known, ReadFile } from './file.ts'

export type Asked = { known: Known } | { file: File }
export type Told = { says: string } | { reading: FileReading }

/** One file after another. A file that breaks the thread is named, and the next one gets a new thread. */
export function readingThread(known: Known): { read: ReadFile; end: () => void } {
  let worker: Worker | null = null
  const start = () => {
    const thread = new Worker('workbook-reader.js', { type: 'module' })
    thread.postMessage({ known } satisfies Asked)
    return thread
  }
  const end = () => {
    worker?.terminate()
    worker = null
  }
  return {
    end,
    read: (file, say) =>
      new Promise(done => {
        const thread = (worker ??= start())
        thread.onmessage = ({ data }: MessageEvent<Told>) => ('says' in data ? say(data.says) : done(data.reading))
        thread.onerror = ({ message }) => {
          end()
          done({ cards: [], skip: `failed while reading — ${message || 'the page could not load its reader'}` })
        }
        thread.postMessage({ file } satisfies Asked)
      }),
  }
}
