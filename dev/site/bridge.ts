import type { DesktopPatch, DesktopSettingsView } from '../../src/shared/desktopSettings.ts'
import type { TitleAction } from '../../src/shared/titleBar.ts'

/** What the site uses of the interface that Kivo Desktop gives to its pages. In a browser there is none. */
export interface KivoAI {
  appHydrated(): void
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
