import { look } from './looks.ts'

look(1, 4)
