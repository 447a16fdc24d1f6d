/** What a page wants to share. `source` is set only by the older API, with which the page chooses the source itself. */
export interface ShareWish {
  audio: boolean
  source?: string
}

export interface Shared {
  id: number
  label: string
  surface: 'monitor' | 'window' | 'browser'
}

export interface Sharing {
  /** Starts sharing. Resolves with undefined if the application refuses. */
  begin(wish: ShareWish): Promise<Shared | undefined>
  /** Resolves with the next picture, or with undefined when the source has closed. */
  next(id: number): Promise<Uint8Array<ArrayBuffer> | undefined>
  end(id: number): void
}

/**
 * Provides screen sharing, because headless Chromium has no screen. The page gets a video track of pictures that the
 * runtime takes. Runs in the page's own world before its first script. It runs as text, so it can use nothing from
 * outside.
 */
export function keepSharing(): (sharing: Sharing) => void {
  type Writer = WritableStreamDefaultWriter<VideoFrame>
  interface Generator extends MediaStreamTrack {
    writable: WritableStream<VideoFrame>
  }
  type Size = { width: number; height: number }
  type Old = { mandatory?: { chromeMediaSource?: string; chromeMediaSourceId?: string } }
  const { Blob, DOMException, MediaDevices, MediaStream, VideoFrame, createImageBitmap, performance } = globalThis
  const { MediaStreamTrackGenerator: Track } = globalThis as unknown as {
    MediaStreamTrackGenerator: new (options: { kind: 'video' }) => Generator
  }
  let sharing: Sharing | undefined

  async function play({ id }: Shared, writer: Writer, first: (size?: Size) => void): Promise<void> {
    // False when the page has stopped the track and all its copies. No more pictures are requested then.
    let open = true
    const close = () => {
      open = false
      sharing?.end(id)
      first()
    }
    writer.closed.then(close, close)
    while (open) {
      const bytes = await sharing?.next(id)
      if (!open) return
      if (!bytes) {
        await writer.close()
        return
      }
      const picture = await createImageBitmap(new Blob([bytes]))
      const { width, height } = picture
      const frame = new VideoFrame(picture, { timestamp: performance.now() * 1000 })
      picture.close()
      await writer.write(frame).catch(() => frame.close())
      first({ width, height })
    }
  }

  async function share(wish: ShareWish): Promise<MediaStream> {
    const shared = await sharing?.begin(wish)
    if (!shared) throw new DOMException('Permission denied', 'NotAllowedError')
    const track = new Track({ kind: 'video' })
    const size = await new Promise<Size | undefined>((first) => {
      play(shared, track.writable.getWriter(), first).catch(reportError)
    })
    const { getSettings } = track
    const { label, surface: displaySurface } = shared
    const more = { displaySurface, logicalSurface: true, cursor: 'never' }
    Object.defineProperties(track, {
      label: { value: label },
      getSettings: { value: () => ({ ...size, ...getSettings.call(track), ...more }) },
    })
    return new MediaStream([track])
  }

  if (MediaDevices) {
    const { getUserMedia } = MediaDevices.prototype
    MediaDevices.prototype.getDisplayMedia = async (options = {}) => {
      if (options.video === false) throw new TypeError('video must be requested')
      if (!navigator.userActivation.isActive) {
        throw new DOMException('getDisplayMedia() requires transient activation (user gesture).', 'InvalidStateError')
      }
      return share({ audio: Boolean(options.audio) })
    }
    MediaDevices.prototype.getUserMedia = async function (wanted) {
      const { chromeMediaSource, chromeMediaSourceId = 'screen:0:0' } = (wanted?.video as Old)?.mandatory ?? {}
      if (!chromeMediaSource) return getUserMedia.call(this, wanted)
      return share({ audio: Boolean(wanted?.audio), source: chromeMediaSourceId })
    }
    // The older functions of `navigator` take two callbacks instead of returning a promise.
    const value = (
      wanted: MediaStreamConstraints,
      take: (stream: MediaStream) => void,
      fail: (why: unknown) => void,
    ) => {
      navigator.mediaDevices.getUserMedia(wanted).then(take, fail)
    }
    for (const name of ['getUserMedia', 'webkitGetUserMedia']) {
      Object.defineProperty(Navigator.prototype, name, { value, configurable: true, enumerable: true, writable: true })
    }
  }

  return (given) => {
    sharing = given
  }
}
