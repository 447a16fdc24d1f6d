import { installPicker } from './picker/pickerPage.ts'

/** The script for previewed pages. The main process runs it there in an isolated world and calls `install`. */
export const install = installPicker
