import { rnCallLines, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'

/** Reads the lines that a call has saved. `visit`: the call's id. */
export const readLines = (visit: string) => rnFetchAll(() => rnCallLines(client, visit))
