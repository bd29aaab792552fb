// Creates, changes and deletes logins through the login service, which is a function on the server.
import { client } from '../../page/index.ts'
import {
  callAdmin,
  isOtherPassword,
  rnRepsTerritory,
  type AdminAnswer,
  type AdminRequest,
} from '../../session/index.ts'
import type { Person } from '../state.ts'

/** Asks the login service to create, change or delete a login, for instance. */
export const askAdmin = (request: AdminRequest): Promise<AdminAnswer> => callAdmin(client, request)

/** Sets the typed password. If it is blank, the login service makes one. `overrode`: it has made one in place of the typed one. */
export async function doReset(userId: string, password: string): Promise<AdminAnswer & { overrode?: boolean }> {
  const answer = await askAdmin({ action: 'reset', userId, ...(password && { password }) })
  return answer.error ? answer : { ...answer, overrode: isOtherPassword(password, answer) }
}

/** What to see to when the login of somebody who may run a territory is deleted. It is a part of the question. */
export const beforeDeleting =
  'First have them send what waits on their devices. Afterwards, change the passwords that they know.'

/** Whether this person may run a territory, by their role. */
export const runsTerritories = ({ role }: Person): boolean => rnRepsTerritory(role)
