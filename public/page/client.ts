// The page's one client of the backend.
import { rnClient } from '../data/index.ts'

export const client = rnClient(window.RN_BACKEND.url, window.RN_BACKEND.key)
