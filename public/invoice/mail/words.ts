// Words that the e-mail to the store and the one to the warehouse have in common.
import { ownName } from '../../session/index.ts'
import { page, type Doc } from '../state.ts'

/** The name of the document's store. */
export const storeOf = ({ id, ship_to_name, bill_to_name }: Doc): string =>
  ship_to_name || bill_to_name || page.ROWS.find(row => row.id === id)?.account_name || 'the account'

/** The last lines of a mail. */
export const thanks = (): string[] => ['Thanks,', ownName(page.ME!)]
