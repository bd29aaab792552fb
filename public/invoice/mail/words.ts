// What both e-mails say in the same words.
import { rnKindLabel } from '../../session/index.ts'
import { page, type Doc } from '../state.ts'

export const storeOf = ({ id, ship_to_name, bill_to_name }: Doc): string =>
  ship_to_name || bill_to_name || page.ROWS.find(row => row.id === id)?.account_name || 'the account'

/** Invoice VOD-000001 */
export const titleOf = ({ kind, document_no }: Doc): string => [rnKindLabel(kind), document_no].filter(Boolean).join(' ')

/** Never two blank lines in a row. */
export const message = (...lines: string[]): string => lines.filter((line, i) => line || lines[i - 1] !== '').join('\n')

export const thanks = (): string[] => ['Thanks,', page.ME?.name ?? '']
