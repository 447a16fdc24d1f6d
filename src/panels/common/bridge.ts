import type { KivoaiPanel } from '../../shared/panels/panelApi.ts'

const absent = () => Promise.reject(new Error('Pont absent.'))

/** The page's only connection to the application. Outside of a panel there is none, and every call fails. */
export const panelBridge: KivoaiPanel = (globalThis as { kivoaiPanel?: KivoaiPanel }).kivoaiPanel ?? {
  call: absent,
  act: absent,
  onEvent: () => () => {},
  ptyInput: () => {},
}
