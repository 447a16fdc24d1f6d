/*
 * Gathers the options that small windows have in common, so that their creators add only what
 * differs.
 */
import type { Application } from '../application.ts'
import { windowIconPath } from '../core/paths.ts'
import type { LocalWindowOptions } from '../windows/localWindow.ts'
import { paletteOf } from '../windows/windowColors.ts'

type Shared = 'lang' | 'shellSession' | 'devtools' | 'bridgeScript' | 'icon' | 'colors' | 'parent'

/** Returns the options that all small windows of the application share. */
export function localWindowBase({ context, windows }: Application): Pick<LocalWindowOptions, Shared> {
  const { devtools, lang, paths, settings, shellSession } = context
  return {
    lang,
    shellSession,
    devtools,
    bridgeScript: paths.shellBridgeScript,
    icon: windowIconPath(paths, process.platform),
    // Colors and parent are functions, so a window gets the palette and the current main window of
    // the moment it asks.
    colors: () => paletteOf(settings.get()),
    parent: () => windows.current()?.win,
  }
}
