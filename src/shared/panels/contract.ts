import { frenchSpaces } from '../texts/language.ts'

/** The refusal of a panel operation: a French message that the person reads unchanged. Other errors never reach them. */
export class PanelError extends Error {
  override readonly name = 'PanelError'

  constructor(message: string) {
    super(frenchSpaces(message))
  }
}

/** The largest file that the editor reads or compares. */
export const MAX_EDITOR_FILE = 8 * 1024 * 1024
