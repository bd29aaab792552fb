import { prepare } from './kit.ts'

export default prepare
