// Reads files on a thread of their own, so that the page can still be used.
import type { FileReading, FromReader, Known, ReadFile, ToReader } from '../../workbook-reader/file.ts'

/** A file that takes so many milliseconds is given up: a damaged one could keep its reader busy forever. */
const maxReadTime = 120_000

/** Reads one file after another. A file that breaks the thread is skipped with the reason, and the next one gets a new thread. */
export function readingThread(known: Known): { read: ReadFile; end: () => void } {
  let worker: Worker | null = null
  const start = () => {
    const thread = new Worker(import.meta.resolve('./workbook-reader.js'), { type: 'module' })
    thread.postMessage({ known } satisfies ToReader)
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
        const resolveReading = (reading: FileReading) => {
          clearTimeout(limit)
          done(reading)
        }
        const giveUp = (why: string) => {
          end()
          resolveReading({ cards: [], skip: `failed while reading — ${why}` })
        }
        // The timer that gives the file up.
        const limit = setTimeout(() => giveUp('it took too long'), maxReadTime)
        thread.onmessage = ({ data }: MessageEvent<FromReader>) =>
          'says' in data ? say(data.says) : resolveReading(data.reading)
        thread.onerror = ({ message }) => giveUp(message || 'the page could not load its reader')
        thread.postMessage({ file } satisfies ToReader)
      }),
  }
}
