import type { DesktopPatch, DesktopSettingsView } from '../../src/shared/core/desktopSettings.ts'
import type { TitleAction } from '../../src/shared/windows/titleBar.ts'

export interface Folder {
  folderId: string
  label: string
  missing?: true
}

type Listener<Args extends unknown[]> = (listener: (...args: Args) => void) => () => void

/** The agents of this computer, as far as the Code page uses them. */
export interface Agents {
  status(): Promise<{ installed: boolean; signedIn: boolean }>
  signIn(): Promise<{ signedIn: boolean }>
  pickFolder(): Promise<Folder | null>
  recentFolders(): Promise<Folder[]>
  forgetFolder(folderId: string): Promise<void>
  relocateFolder(folderId: string): Promise<Folder | null>
  copyFolderPath(folderId: string): Promise<void>
  onFoldersChanged: Listener<[]>
  start(folderId: string, options: { allowUntrusted: boolean }): Promise<{ connId: string; trusted?: false }>
  stop(connId: string): Promise<void>
  requestTrust(connId: string): Promise<{ trusted: boolean }>
  send(connId: string, message: object): void
  connectorRecorded(connId: string, requestId: string | number, ok: boolean): void
  onMessage: Listener<[connId: string, message: AgentMessage]>
  onApproval: Listener<[connId: string, event: { type: string; requestId: string | number }]>
  onTrust: Listener<[connId: string, news: { trusted: boolean }]>
  onExit: Listener<[connId: string, info: { reason: string; message?: string }]>
}

/** A message of the agent protocol. The site believes what the agent says: it only shows it. */
export interface AgentMessage {
  id?: string | number
  method?: string
  // biome-ignore lint/suspicious/noExplicitAny: each method has its own parameters and results.
  params?: any
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  result?: any
  error?: { message: string }
}

/** What the site uses of the interface that Kivo Desktop gives to its pages. In a browser there is none. */
export interface KivoAI {
  appHydrated(): void
  /** In main windows only. */
  code?: Agents
  desktop: {
    surface: 'main' | 'quick'
    quick: {
      continueInMain(path: string): Promise<void>
      takePending(): Promise<{ text?: string } | null>
    }
    settings: {
      get(): Promise<DesktopSettingsView>
      set(patch: DesktopPatch): Promise<DesktopSettingsView>
    }
    manageTrustedFolders(): Promise<void>
    /** In main windows only. */
    titleBar?: {
      set(declaration: object | null): void
      onAction(listener: (action: TitleAction) => void): () => void
    }
  }
}

export function desktopApp(): KivoAI | undefined {
  return (globalThis as { KivoAI?: KivoAI }).KivoAI
}
