/*
 * Runs the site bridge for the quick window, with its Escape handling.
 */
import { startBridge } from './site/start.ts'

startBridge('quick')
