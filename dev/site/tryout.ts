/*
 * Builds a page of buttons for trying browser functions by hand: both ways of sharing end in
 * `show`, which plays the stream in one video, and the downloads go through `save`.
 */
import { captureTrials } from './capture.ts'
import { button, h, type Site } from './elements.ts'

/**
 * The page for trying screen sharing, captures and downloads by hand. It is below `/code`, because the Code page's
 * exports work only there.
 */
export const TRYOUT_PATH = '/code/try'

function save(name: string, href: string): void {
  // The link is never put into the page, so its click doesn't reach the document's listener in
  // `site.ts`, which would treat the address as a page.
  h('a', { href, download: name }).click()
}

function saveText(name: string, text: string): void {
  const address = URL.createObjectURL(new Blob([text]))
  save(name, address)
  // The browser needs the address until the download has read it, so it is released only after a
  // minute.
  setTimeout(() => URL.revokeObjectURL(address), 60_000)
}

export function tryoutPage(site: Site): HTMLElement {
  const video = h('video', { autoplay: true, muted: true, hidden: true })
  const show = (stream: MediaStream) => {
    video.srcObject = stream
    video.hidden = false
    for (const track of stream.getTracks()) {
      track.addEventListener('ended', () => {
        video.hidden = true
      })
    }
  }
  const share = () => navigator.mediaDevices.getDisplayMedia({ video: true, audio: true }).then(show)
  // A form of constraints that the standard types don't know, hence the cast.
  const old = { video: { mandatory: { chromeMediaSource: 'desktop' } } } as unknown as MediaStreamConstraints
  return h(
    'main',
    { className: 'settings' },
    h('h1', {}, site.t('tryout')),
    ...captureTrials(site),
    h('p', { className: 'setting' }, button(site.t('shareScreen'), share)),
    h(
      'p',
      { className: 'setting' },
      button(site.t('shareOldWay'), () => navigator.mediaDevices.getUserMedia(old).then(show)),
    ),
    video,
    h(
      'p',
      { className: 'setting' },
      button(site.t('downloadFile'), async () => save('', '/api/file')),
    ),
    h(
      'p',
      { className: 'setting' },
      button(site.t('downloadProgram'), async () => saveText('setup.exe', 'MZ')),
    ),
    h(
      'p',
      { className: 'setting' },
      button(site.t('exportChat'), async () => saveText('Conversation.md', '# Conversation\n')),
    ),
  )
}
