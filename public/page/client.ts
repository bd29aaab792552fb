// The page's one client.
import { rnClient } from '../data/index.ts'

export const client = rnClient(window.RN_BACKEND.url, window.RN_BACKEND.key)
