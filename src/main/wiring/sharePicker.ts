import { BaseWindow, desktopCapturer } from 'electron'

import { t } from '../../shared/texts/messages.ts'
import { mayRecordScreen } from '../app/screenAccess.ts'
import type { Application } from '../application.ts'
import { windowIconPath } from '../core/paths.ts'
import type { SharePickerDeps } from '../site/sharePicker.ts'
import { LocalWindow } from '../windows/localWindow.ts'
import { paletteOf } from '../windows/windowColors.ts'

/** The names under which the lists of what can be shown have the application's own windows. */
export function ownMediaSourceIds(): string[] {
  return BaseWindow.getAllWindows().flatMap((window) => {
    try {
      return [window.getMediaSourceId()]
    } catch {
      return []
    }
  })
}

export function sharePickerDeps(application: Application): SharePickerDeps {
  const { lang, settings, paths, shellSession, devtools } = application.context
  const colors = () => paletteOf(settings.get())
  return {
    lang,
    platform: process.platform,
    colors,
    ownMediaSourceIds,
    getSources: () =>
      desktopCapturer.getSources({
        types: ['screen', 'window'],
        thumbnailSize: { width: 480, height: 300 },
        fetchWindowIcons: false,
      }),
    mayRecordScreen: (parent) => mayRecordScreen(application, parent),
    window: (content) =>
      new LocalWindow({
        ...content,
        lang,
        shellSession,
        devtools,
        bridgeScript: paths.shellBridgeScript,
        icon: windowIconPath(paths, process.platform),
        page: 'share',
        title: t(lang, 'share.title'),
        size: { width: 760, height: 560, minWidth: 560, minHeight: 420 },
        colors,
        modal: true,
      }),
  }
}
