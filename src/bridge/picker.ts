import { installPicker } from './picker/pickerPage.ts'

/** For previewed pages: the main process runs this script in a world of its own there, and calls what it exports. */
export const install = installPicker
