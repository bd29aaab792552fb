import { look } from './looks.ts'

look(3, 4)
