/*
 * Calls `startBridge` for the `main` surface as the script loads.
 */
import { startBridge } from './site/start.ts'

startBridge('main')
