import { randomBytes } from 'node:crypto'
import { sameRect } from '../../shared/panels/arming.ts'
import { overlapping } from '../../shared/panels/bounds.ts'
import type { PickResult } from '../../shared/previews/pick.ts'
import {
  capturable,
  consoleText,
  DEVICE_SIZES,
  fileAddress,
  loopbackOrigin,
  MAX_CONSOLE_EVENTS,
  PREVIEW_ID,
  type PreviewEvent,
  type PreviewTarget,
  placePreview,
  previewNavigation,
  readBounds,
  readDevice,
  readPreviewTarget,
  relativePreviewPath,
  shownUrl,
} from '../../shared/previews/preview.ts'
import type { Rect } from '../../shared/site/desktop.ts'
import type { PictureFile } from '../../shared/site/kivoAI.ts'
import type { Gestures } from '../core/gestures.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { resolveFile, serve } from './files.ts'
import { previewFolderKey } from './folderMap.ts'
import { ElementPicker, type Guard, type PickerDeps, pictureFile } from './picker.ts'
import { type Preview, PreviewError, type PreviewWindow } from './preview.ts'
import { previewFailure } from './previewFailure.ts'
import { blockedDownloadNotice, originToConfirm } from './previewGuard.ts'
import type { PageListeners } from './previewPage.ts'
import { startRelay } from './relay.ts'
import { type ScreenedRequest, Screening, type ScreeningDeps } from './screening.ts'

/** The rules for the session that all previews share. */
export interface SessionRules {
  /** The local port of the relay through which all connections go. */
  readonly relayPort: number
  refuses(request: ScreenedRequest): Promise<boolean>
  serve(request: Request): Promise<Response>
  grants(permission: string, address: string): boolean
  /** Called when a page tried to download a file. Previews may never do that. */
  onDownload(page: number | undefined): void
}

export interface PreviewManagerDeps
  extends Pick<ScreeningDeps, 'lang' | 'resolve' | 'resolveProxy' | 'localAddresses' | 'askPort'>,
    Pick<PickerDeps, 'elementName' | 'hearKeys' | 'focusSite'> {
  /** The name pattern for pictures of a preview, with `{date}`. */
  readonly captureName: string
  /** Returns the script of the element picker that runs in the page. */
  pickerScript(): string
  /** Creates the session that all previews share. Called once, before the first preview. */
  openSession(rules: SessionRules): Promise<void>
  windowOf(owner: number): PreviewWindow | undefined
  /** Returns the folder of a running agent of that page. */
  connFolder(owner: number, connId: string): string | null | undefined
  folderPath(folderId: string): string | null | undefined
  send(owner: number, payload: { previewId: string; event: PreviewEvent }): void
  openExternal(address: string): void
  openPath(file: string): void
  /** Whether the preview's page may open something at this moment. */
  allowOpen(page: number): boolean
  /** `take` returns true once for each purpose after the person clicked in the Code page. */
  readonly gestures: Pick<Gestures, 'take'>
  /** Asks the person whether previews of the folder may show that server. */
  askOrigin(question: { owner: number; folder: string; origin: string }): Promise<boolean>
  coveringRects(win: object): readonly Rect[]
}

/** A validated request to open a preview. */
interface Wish {
  readonly connId: string
  readonly target: PreviewTarget
  readonly wanted: Rect
  readonly folder: string
  readonly window: PreviewWindow
}

const MAX_PREVIEWS = 4
const STILL_MS = 700

const MAX_TITLE = 300
const MAX_DETAIL = 300
const MAX_DESCRIPTION = 200

const BAD_ADDRESS = 'Adresse refusée : seuls localhost, 127.0.0.1, [::1] et les fichiers du dossier sont permis.'
const NO_GESTURE = 'Ouvrez cette adresse dans l’aperçu d’un clic.'
const COVERED =
  'Un autre aperçu ou un panneau de l’outil de code recouvre l’aperçu : montrez-le en entier pour le capturer.'
const MOVING = 'L’aperçu vient d’apparaître ou de bouger : recommencez dans un instant.'

/** The permissions that Chromium requests before a page without a local address may connect to this computer. */
const LOCAL_PERMISSIONS: ReadonlySet<string> = new Set(['local-network-access', 'local-network', 'loopback-network'])

/** The previews: native views above the Code page, each with a local server or a file of an agent's folder. */
export class PreviewManager {
  readonly #deps: PreviewManagerDeps
  readonly #previews = new Map<string, Preview>()
  readonly #screening: Screening
  readonly #picker: ElementPicker
  #session: Promise<void> | undefined

  constructor(deps: PreviewManagerDeps) {
    this.#deps = deps
    this.#screening = new Screening({
      ...deps,
      previewWith: (page) => this.#previewWith(page),
      isSeen: (preview) => this.#isSeen(preview),
      tell: (preview, event) => this.#tell(preview, event),
      reload: (preview) => this.#reload(preview),
    })
    this.#picker = new ElementPicker({
      ...deps,
      script: deps.pickerScript,
      guard: (preview) => this.#guard(preview),
      takeGesture: (owner) => deps.gestures.take(owner, 'pick'),
    })
  }

  // Requests from the Code page

  async show(owner: number, payload: Readonly<Record<string, unknown>>): Promise<{ previewId: string }> {
    const { target, folder } = this.#readShow(owner, payload)
    await this.#openOrigin(owner, folder, target)
    await this.#openSession()
    // Validated again, because the state may have changed while the person was answering.
    return { previewId: this.#open(owner, this.#readShow(owner, payload)).id }
  }

  #readShow(owner: number, payload: Readonly<Record<string, unknown>>): Wish {
    const connId = typeof payload.connId === 'string' ? payload.connId : ''
    const target = readPreviewTarget(payload.target)
    const wanted = readBounds(payload.bounds)
    if (!target) throw new PreviewError('refused', BAD_ADDRESS)
    if (!wanted) throw new PreviewError('invalid', 'Zone invalide.')
    const folder = this.#deps.connFolder(owner, connId)
    if (!folder) throw new PreviewError('no_connection', 'Aucune session de Code de cette page ne correspond.')
    const window = this.#deps.windowOf(owner)
    if (!window) throw new PreviewError('refused', 'L’aperçu n’existe que dans une fenêtre de l’appli.')
    if (this.#of(owner).length >= MAX_PREVIEWS) {
      throw new PreviewError('refused', 'Trop d’aperçus ouverts : fermez-en un.')
    }
    this.#checkFolder(folder, target)
    return { connId, target, wanted, folder, window }
  }

  #checkFolder(folder: string, target: PreviewTarget): void {
    if (target.kind === 'url') return
    const path = this.#deps.folderPath(target.folderId)
    if (path && previewFolderKey(path) === previewFolderKey(folder)) return
    throw new PreviewError('refused', 'Seuls les fichiers du dossier de cette session peuvent être affichés.')
  }

  /** Asks the person before previews of the folder show a server for the first time. The request needs a click. */
  async #openOrigin(owner: number, folder: string, target: PreviewTarget): Promise<void> {
    const origin = originToConfirm(target, this.#screening.opened(folder))
    if (!origin) return
    if (!this.#deps.gestures.take(owner, 'preview')) throw new PreviewError('gesture_required', NO_GESTURE)
    const accepted = await this.#deps.askOrigin({ owner, folder, origin })
    if (!accepted) throw new PreviewError('refused', 'Adresse non ouverte dans l’aperçu.')
    this.#screening.open(folder, origin)
  }

  /** Creates the shared session and its relay at the first preview. */
  #openSession(): Promise<void> {
    this.#session ??= startRelay((host, port) => this.#screening.reach(host, port)).then((relayPort) =>
      this.#deps.openSession({
        relayPort,
        refuses: (request) => this.#screening.refuses(request),
        serve: (request) => serve(request, (id) => this.#previews.get(id)?.folder),
        grants: (permission, address) => this.#grants(permission, address),
        onDownload: (page) => this.#tellDownload(page),
      }),
    )
    this.#session.catch(() => {
      this.#session = undefined
    })
    return this.#session
  }

  /** Grants only access to local servers. The screening decides which ones a page may reach. */
  #grants(permission: string, address: string): boolean {
    const isShown = () => [...this.#previews.keys()].some((id) => previewNavigation(address, id) === 'allow')
    return LOCAL_PERMISSIONS.has(permission) && isShown()
  }

  /** Reports a blocked download in the console. Otherwise the link would seem broken, because it works in a browser. */
  #tellDownload(page: number | undefined): void {
    const preview = this.#previewWith(page)
    if (!preview || preview.consoleCount >= MAX_CONSOLE_EVENTS) return
    preview.consoleCount += 1
    this.#tell(preview, { type: 'console', level: 'warning', message: blockedDownloadNotice(this.#deps.lang) })
  }

  #open(owner: number, { connId, target, wanted, folder, window }: Wish): Preview {
    const id = `v_${randomBytes(12).toString('hex')}`
    const page = window.createPage(this.#listeners(id))
    const preview: Preview = {
      id,
      owner,
      connId,
      folder,
      window,
      page,
      wanted,
      unlisten: window.onLayout(() => this.#place(preview)),
      device: 'desktop',
      placed: undefined,
      movedAt: steadyNow(),
      failed: false,
      consoleCount: 0,
      refused: new Set(),
      pick: undefined,
    }
    this.#previews.set(id, preview)
    this.#place(preview)
    page.load(addressOf(id, target)).catch(() => {})
    log.info('aperçu ouvert', target.kind)
    return preview
  }

  setBounds(owner: number, previewId: unknown, bounds: unknown): void {
    const preview = this.#get(owner, previewId)
    const wanted = readBounds(bounds)
    if (!wanted) throw new PreviewError('invalid', 'Zone invalide.')
    preview.wanted = wanted
    this.#place(preview)
  }

  /** Resolves when the load has ended, even if it failed. */
  async navigate(owner: number, previewId: unknown, raw: unknown): Promise<void> {
    const { folder } = this.#get(owner, previewId)
    const target = readPreviewTarget(raw)
    if (!target) throw new PreviewError('refused', BAD_ADDRESS)
    this.#checkFolder(folder, target)
    await this.#openOrigin(owner, folder, target)
    const preview = this.#get(owner, previewId)
    preview.movedAt = steadyNow()
    await preview.page.load(addressOf(preview.id, target)).catch(() => {})
  }

  reload(owner: number, previewId: unknown): void {
    this.#reload(this.#get(owner, previewId))
  }

  #reload(preview: Preview): void {
    preview.movedAt = steadyNow()
    preview.page.reload()
  }

  back(owner: number, previewId: unknown): void {
    const preview = this.#get(owner, previewId)
    if (!preview.page.canGoBack()) return
    preview.movedAt = steadyNow()
    preview.page.goBack()
  }

  setDevice(owner: number, previewId: unknown, raw: unknown): void {
    const preview = this.#get(owner, previewId)
    const device = readDevice(raw)
    if (!device) throw new PreviewError('invalid', 'Taille d’écran inconnue.')
    preview.device = device
    this.#showDevice(preview)
    this.#place(preview)
  }

  #showDevice({ device, page }: Preview): void {
    page.setScreen(device === 'desktop' ? undefined : DEVICE_SIZES[device])
  }

  async capture(owner: number, previewId: unknown): Promise<PictureFile | null> {
    const preview = this.#get(owner, previewId)
    const verdict = this.#guard(preview)
    if (verdict !== 'ok') throw new PreviewError('refused', verdict === 'covered' ? COVERED : MOVING)
    if (!this.#deps.gestures.take(owner, 'preview')) {
      throw new PreviewError('gesture_required', 'Joignez la capture de l’aperçu d’un clic.')
    }
    const { bounds } = preview.page
    if (!bounds || !capturable(true, bounds)) {
      throw new PreviewError('refused', 'L’aperçu est caché ou trop petit : montrez-le pour le capturer.')
    }
    return pictureFile(await preview.page.capture(), this.#deps.captureName)
  }

  async openExternal(owner: number, previewId: unknown): Promise<void> {
    const { failed, folder, id, page } = this.#get(owner, previewId)
    const { address } = page
    if (failed || previewNavigation(address, id) !== 'allow') return
    if (loopbackOrigin(address)) {
      this.#deps.openExternal(address)
      return
    }
    const rel = relativePreviewPath(URL.parse(address)?.pathname.replace(/^\/+/, ''))
    const file = rel === undefined ? undefined : await resolveFile(folder, rel)
    if (file) this.#deps.openPath(file)
  }

  hide(owner: number, previewId: unknown): void {
    this.#close(this.#get(owner, previewId))
  }

  async pickElement(owner: number, previewId: unknown): Promise<PickResult | null> {
    return this.#picker.start(this.#get(owner, previewId))
  }

  cancelPickElement(owner: number, previewId: unknown): void {
    this.#picker.end(this.#get(owner, previewId))
  }

  // Requests from the application

  /** Returns the ids of the pages in the Code page's previews. */
  contentsIdsOf(owner: number): number[] {
    return this.#of(owner).map(({ page }) => page.id)
  }

  /** Makes the previews of a window ignore clicks for a moment, because something that covered them has changed. */
  rearmHost(win: object): void {
    for (const preview of this.#in(win)) preview.movedAt = steadyNow()
  }

  closeConn(connId: string): void {
    for (const preview of [...this.#previews.values()]) if (preview.connId === connId) this.#close(preview)
  }

  closeOwner(owner: number): void {
    for (const preview of this.#of(owner)) this.#close(preview)
  }

  // Internals

  #get(owner: number, previewId: unknown): Preview {
    const preview = typeof previewId === 'string' && PREVIEW_ID.test(previewId) && this.#previews.get(previewId)
    if (!preview || preview.owner !== owner) throw new PreviewError('unknown', 'Aperçu inconnu.')
    return preview
  }

  #previewWith(page: number | undefined): Preview | undefined {
    return [...this.#previews.values()].find((preview) => preview.page.id === page)
  }

  #of(owner: number): Preview[] {
    return [...this.#previews.values()].filter((preview) => preview.owner === owner)
  }

  #in(win: object): Preview[] {
    return [...this.#previews.values()].filter(({ window }) => window.win === win)
  }

  #tell({ id, owner }: Preview, event: PreviewEvent): void {
    this.#deps.send(owner, { previewId: id, event })
  }

  #place(preview: Preview): void {
    const { device, page, placed, wanted, window } = preview
    if (window.closed || page.gone) return
    const place = placePreview(wanted, window.siteArea(), window.zoomFactor(), device)
    // The new place may cover or uncover other previews of the window.
    if (!placed || !sameRect(placed, place)) this.rearmHost(window.win)
    preview.placed = place
    page.place(place)
    if (!page.bounds || !capturable(true, page.bounds)) this.#picker.end(preview)
  }

  #guard({ movedAt, page, window }: Preview): Guard {
    const { bounds } = page
    const others = this.#in(window.win).flatMap((other) => (other.page === page ? [] : (other.page.bounds ?? [])))
    const above = window.closed ? [] : [...this.#deps.coveringRects(window.win), ...others]
    if (bounds && above.some((rect) => overlapping(bounds, rect))) return 'covered'
    return steadyNow() - movedAt < STILL_MS ? 'moving' : 'ok'
  }

  /** Whether the preview is completely visible, as it must be while the person answers a question about it. */
  #isSeen(preview: Preview): boolean {
    const { bounds } = preview.page
    const isOpen = this.#previews.get(preview.id) === preview
    return isOpen && bounds !== undefined && capturable(true, bounds) && this.#guard(preview) !== 'covered'
  }

  #close(preview: Preview): void {
    this.#picker.end(preview)
    if (!this.#previews.delete(preview.id)) return
    this.rearmHost(preview.window.win)
    preview.unlisten()
    preview.page.close()
    log.info('aperçu fermé')
  }

  /** Returns the listeners for a preview's page. Events that come before the preview is registered are ignored. */
  #listeners(id: string): PageListeners {
    const withPreview = <Answer>(act: (preview: Preview) => Answer, otherwise: Answer): Answer => {
      const preview = this.#previews.get(id)
      return preview ? act(preview) : otherwise
    }
    const follow = (preview: Preview, address: string): boolean => {
      const isOpen = (origin: string) => this.#screening.opened(preview.folder).includes(origin)
      const decision = previewNavigation(address, id, isOpen)
      if (decision === 'external' && this.#deps.allowOpen(preview.page.id)) this.#deps.openExternal(address)
      return decision === 'allow'
    }
    const tell = (event: (preview: Preview) => PreviewEvent | undefined) =>
      withPreview((preview) => {
        const told = event(preview)
        if (told) this.#tell(preview, told)
      }, undefined)

    return {
      mayNavigate: (address) => withPreview((preview) => follow(preview, address), false),
      mayNavigateFrame: (address) => withPreview((preview) => !this.#screening.refusesFrame(preview, address), false),
      onOpen: (address) =>
        withPreview((preview) => {
          if (follow(preview, address)) preview.page.load(address).catch(() => {})
        }, undefined),
      onLeaving: () =>
        withPreview((preview) => {
          preview.movedAt = steadyNow()
          this.#picker.end(preview)
        }, undefined),
      onNavigated: () =>
        withPreview((preview) => {
          preview.movedAt = steadyNow()
          preview.failed = false
          // Reset only here. Otherwise a page could clear its limits by starting a navigation that is blocked.
          preview.consoleCount = 0
          preview.refused.clear()
          // The new page may run in another process, which doesn't have the device emulation.
          if (preview.device !== 'desktop') this.#showDevice(preview)
        }, undefined),
      onLoaded: () =>
        // Chromium's error page is reported as loaded too.
        tell(({ failed, page }) => {
          if (failed) return undefined
          // Without a title, Chromium uses the address. It contains the preview's id, which the person doesn't know.
          const title = page.title.includes(id) ? '' : consoleText(page.title, MAX_TITLE)
          return { type: 'loaded', url: shownUrl(page.address, id), title }
        }),
      onFailed: (code, description) =>
        tell((preview) => {
          preview.failed = true
          const event = previewFailure(code, consoleText(description, MAX_DESCRIPTION), this.#deps.lang)
          return { ...event, detail: consoleText(event.detail, MAX_DETAIL) }
        }),
      onConsole: (level, message, source, line) =>
        tell((preview) => {
          if ((level !== 'error' && level !== 'warning') || preview.consoleCount >= MAX_CONSOLE_EVENTS) return undefined
          preview.consoleCount += 1
          const place = source && `${shownUrl(source, id)}:${line || ''}`.replace(/:$/, '')
          const named = place && { source: consoleText(place, MAX_DETAIL) }
          return { type: 'console', level, message: consoleText(message), ...named }
        }),
      onCrash: () =>
        tell((preview) => {
          this.#picker.end(preview)
          return previewFailure(undefined, '', this.#deps.lang)
        }),
      onInput: (input) => withPreview((preview) => this.#picker.onInput(preview, input), undefined),
      onMouse: (mouse) => withPreview((preview) => this.#picker.onMouse(preview, mouse), false),
      onKey: (press) => withPreview((preview) => this.#picker.onKey(preview, press), false),
    }
  }
}

function addressOf(id: string, target: PreviewTarget): string {
  return target.kind === 'url' ? target.url : fileAddress(id, target.path)
}
