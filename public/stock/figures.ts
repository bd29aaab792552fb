// How the Inventory page writes and rounds quantities.
export { tidy, toThousandth } from '../session/index.ts'
