/*
 * Gives the picker of a screen share its sources, its permission check and its window. The ids of
 * the application's own windows are passed along as a function, so the list is made when it is
 * asked for.
 */
import { BaseWindow, desktopCapturer } from 'electron'

import { t } from '../../shared/texts/messages.ts'
import { mayRecordScreen } from '../app/screenAccess.ts'
import type { Application } from '../application.ts'
import type { SharePickerDeps } from '../site/sharePicker.ts'
import { LocalWindow } from '../windows/localWindow.ts'
import { localWindowBase } from './localWindow.ts'

/** Returns the ids of the application's own windows among the sources of a screen share. */
export function ownMediaSourceIds(): string[] {
  return BaseWindow.getAllWindows().flatMap((window) => {
    try {
      return [window.getMediaSourceId()]
    } catch {
      // One window that can't give its id is left out, instead of making the whole list fail.
      return []
    }
  })
}

export function sharePickerDeps(application: Application): SharePickerDeps {
  const base = localWindowBase(application)
  const { colors, lang } = base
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
    // The fields written after the two spreads win over fields of the same name in the base or the
    // content.
    window: (content) =>
      new LocalWindow({
        ...base,
        ...content,
        page: 'share',
        title: t(lang, 'share.title'),
        size: { width: 760, height: 560, minWidth: 560, minHeight: 420 },
        modal: true,
      }),
  }
}
