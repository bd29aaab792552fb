import { look } from './looks.ts'

look(4, 4)
