/*
 * Builds the controls with which a person tries screen captures and meeting recordings of the
 * desktop application. A capture button awaits its result and puts it in one shared area, in place
 * of the one before. The meeting buttons call the application directly and show nothing here.
 */
import type { CaptureMode } from '../../src/shared/site/desktop.ts'
import type { CaptureAttachment } from '../../src/shared/site/kivoAI.ts'
import { desktopApp } from './bridge.ts'
import { button, h, type Site } from './elements.ts'

/** Buttons for trying captures of the screen and recordings of meetings by hand. */

function shown(taken: CaptureAttachment): HTMLElement[] {
  if (taken.type === 'text/plain') return [h('h2', {}, taken.name), h('pre', {}, taken.text)]
  const picture = h('img', {
    src: `data:${taken.type};base64,${taken.dataBase64}`,
    alt: taken.name,
    className: 'taken',
  })
  return [picture, h('p', { className: 'hint' }, `${taken.name} · ${taken.width} × ${taken.height}`)]
}

/**
 * In a browser there is no desktop interface, so the list is empty and the page shows no controls.
 */
export function captureTrials(site: Site): HTMLElement[] {
  const desktop = desktopApp()?.desktop
  if (!desktop) return []
  const result = h('div', {})
  const capture = (mode: CaptureMode) =>
    button(site.t(`capture.${mode}`), async () => {
      const taken = await desktop.capture({ mode, text: true })
      // Without a result, the area is emptied, so an old picture can't pass for the new capture.
      result.replaceChildren(...(taken ? shown(taken) : []))
    })
  // Both functions are called without their object, so they can't depend on `this`. `systemAudio`
  // may be absent, and its button is then left out.
  const { setRecording, systemAudio } = desktop.meeting
  // The sound comes only together with a picture, so the page shares itself.
  const hear = async () => {
    // Must finish before the page asks for the stream.
    await systemAudio?.()
    const stream = await navigator.mediaDevices.getDisplayMedia({ video: true, audio: true })
    // The trial ends as soon as the stream has opened. Stopping every track ends the sharing,
    // which would otherwise go on.
    for (const track of stream.getTracks()) track.stop()
  }
  return [
    h('p', { className: 'setting' }, capture('region'), capture('window'), capture('screen')),
    result,
    h(
      'p',
      { className: 'setting' },
      button(site.t('meeting.begin'), () => setRecording(true)),
      button(site.t('meeting.end'), () => setRecording(false)),
      ...(systemAudio ? [button(site.t('meeting.sound'), hear)] : []),
    ),
  ]
}
