import { look } from './looks.ts'

look(2, 4)
