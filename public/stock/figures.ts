// How this page writes quantities.
export { exactly, tidy } from '../session/index.ts'
