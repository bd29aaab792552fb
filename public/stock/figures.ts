// How this page writes quantities.
export { exactly, tenth, tidy } from '../session/index.ts'
