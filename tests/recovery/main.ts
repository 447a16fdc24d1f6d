/** The application as it is, except that only the story lets time pass. */
import * as clock from '../clock.ts'

export const { pass } = clock

await import('../../src/main/index.ts')
