import type { KivoaiPanel } from '../../shared/panels/panelApi.ts'

const absent = () => Promise.reject(new Error('Pont absent.'))

/** The page's one way to the application. Opened anywhere else than in a panel, the page can only say so. */
export const panelBridge: KivoaiPanel = (globalThis as { kivoaiPanel?: KivoaiPanel }).kivoaiPanel ?? {
  call: absent,
  act: absent,
  onEvent: () => () => {},
  ptyInput: () => {},
}
