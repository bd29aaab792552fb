// Reads files on a thread of their own, so that the page can still be used.
import type { Asked, FileReading, Known, ReadFile, Told } from '../../workbook-reader/file.ts'

/** A file that takes so many milliseconds is given up: a damaged one could keep its reader busy forever. */
const patience = 120_000

/** Reads one file after another. A file that breaks the thread is skipped with the reason, and the next one gets a new thread. */
export function readingThread(known: Known): { read: ReadFile; end: () => void } {
  let worker: Worker | null = null
  const start = () => {
    const thread = new Worker(import.meta.resolve('./workbook-reader.js'), { type: 'module' })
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
        const give = (reading: FileReading) => {
          clearTimeout(limit)
          done(reading)
        }
        const giveUp = (why: string) => {
          end()
          give({ cards: [], skip: `failed while reading — ${why}` })
        }
        const limit = setTimeout(() => giveUp('it took too long'), patience)
        thread.onmessage = ({ data }: MessageEvent<Told>) => ('says' in data ? say(data.says) : give(data.reading))
        thread.onerror = ({ message }) => giveUp(message || 'the page could not load its reader')
        thread.postMessage({ file } satisfies Asked)
      }),
  }
}
