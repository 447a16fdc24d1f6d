/*
 * Connects two kinds of senders to the capture flow and the meetings. Pages of the site send
 * requests that pass their checks before `run` and get an answer, while the capture overlays send
 * one-way messages that `fromOverlay` filters by sender.
 */
import { readRecording } from '../../shared/capture/meeting.ts'
import { DESKTOP_IPC, SHELL } from '../../shared/channels.ts'
import { readMembers } from '../../shared/core/payload.ts'
import { readCaptureOptions } from '../../shared/site/desktop.ts'
import type { Application } from '../application.ts'
import type { Checks } from './checks.ts'
import { type Ipc, type Message, refused } from './ipc.ts'

/** Registers the site's requests for screenshots and the sound of meetings, and the messages of the capture pages. */
export function registerCaptureRoutes(ipc: Ipc, application: Application, checks: Checks): void {
  const { captureFlow, meetings, quickWindow, windows } = application

  ipc.handle(DESKTOP_IPC.capture, {
    page: 'any',
    read: readCaptureOptions,
    person: checks.mayCapture,
    run: async ({ mode, text }, { owner }) => {
      // Looked up before the wait, so that the focus returns to where the request came from,
      // whether the capture succeeds or throws.
      const isQuick = quickWindow.isQuickSite(owner)
      try {
        return (await captureFlow.run(mode, { allowText: text })) ?? null
      } finally {
        // The person was in the page that asked, so it gets the focus back.
        if (isQuick) quickWindow.show()
        else windows.windowOf(owner)?.showAndFocus()
      }
    },
  })
  ipc.handle(DESKTOP_IPC.meetingSystemAudio, {
    page: 'any',
    run: async (_, { owner }) => {
      await meetings.askForSound(owner)
      return { ok: true } as const
    },
  })
  ipc.handle(DESKTOP_IPC.meetingSetRecording, {
    page: 'any',
    read: (payload) => readRecording(payload),
    // The right to report a recording comes from `meetings`, not from a recent gesture.
    person: ({ owner }) => {
      if (!meetings.mayTell(owner)) throw refused()
    },
    run: (recording, { owner }) => meetings.setRecording(owner, recording),
  })

  // Despite its name, `isOverlay` gives a number: the index of the overlay, or a negative one for
  // other senders, whose messages are dropped silently. Index 0 is valid, so a test for truth
  // would lose the first overlay.
  const fromOverlay = (run: (overlay: number, payload: unknown) => void) => ({
    run: (_: undefined, { sender, payload }: Message) => {
      const overlay = captureFlow.isOverlay(sender)
      if (overlay >= 0) run(overlay, payload)
    },
  })
  ipc.onShell(
    SHELL.captureShown,
    fromOverlay((overlay) => captureFlow.shown(overlay)),
  )
  ipc.onShell(
    SHELL.captureMode,
    fromOverlay((overlay, payload) => captureFlow.setMode(overlay, readMembers(payload)?.mode)),
  )
  ipc.onShell(
    SHELL.captureDone,
    fromOverlay((overlay, payload) => captureFlow.pick(overlay, payload)),
  )
  ipc.onShell(
    SHELL.captureEditDone,
    fromOverlay((overlay, payload) => captureFlow.edited(overlay, payload)),
  )
}
