// A call's lines as they are on file.
import { rnCallLines, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'

export const readLines = (visit: string) => rnFetchAll(() => rnCallLines(client, visit))
