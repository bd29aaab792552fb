import { rnCallLines, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'

export const readLines = (visit: string) => rnFetchAll(() => rnCallLines(client, visit))
