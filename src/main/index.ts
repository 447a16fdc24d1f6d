import { initLog } from './core/log.ts'

initLog('')
