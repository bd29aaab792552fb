// How this page writes quantities.
export { tidy, toThousandth } from '../session/index.ts'
