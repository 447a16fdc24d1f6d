/**
 * Puts a `Notification` class into the page's world that works through the functions of
 * `__kivoaiDesktop`, which must exist before `replaceNotifications` runs. The constructor calls
 * `notify`, and an id other than "" enters the object in `live`. Events of the application find
 * their object there by id and are dispatched on it as DOM events. Closing, from either side, and
 * errors take the object out again.
 */
interface AppNotifications {
  notify(request: object): string
  closeNotification(id: string): void
  permission(): string
  onEvent(listener: (id: string, type: string) => void): void
}

/**
 * Replaces the page's `Notification` so that the application shows its notifications: the person's setting applies to
 * them, and a click opens the right page. The function is sent to the page's world as source text, so it can't refer to
 * anything outside itself.
 */
export function replaceNotifications(): void {
  const MARK = '__kivoaiNotificationShim'
  const app = (globalThis as { __kivoaiDesktop?: AppNotifications }).__kivoaiDesktop
  // A second run would subscribe a second class to the events, and `onEvent` offers no way to
  // unsubscribe.
  if (!app || MARK in globalThis) return
  Object.defineProperty(globalThis, MARK, { value: true })
  const { notify, closeNotification, permission, onEvent } = app
  // Stored now, because the page may replace these globals later.
  const { Event: PageEvent, Promise: PagePromise, String: toText, setTimeout: later } = globalThis
  const { apply } = Reflect
  const { isArray } = Array
  const { now } = Date

  type Name = 'click' | 'close' | 'show' | 'error'
  const names: readonly Name[] = ['click', 'close', 'show', 'error']
  /** The notifications on the screen, by their id. */
  const live: Record<string, KivoNotification> = Object.create(null)

  // Null and undefined become "", so a missing title doesn't read "undefined". Other values are
  // converted: 5 becomes "5".
  const asText = (value: unknown) => (value === undefined || value === null ? '' : toText(value))
  const asRecord = (value: unknown) =>
    (typeof value === 'object' && value !== null && !isArray(value) ? value : {}) as Record<string, unknown>

  class KivoNotification extends EventTarget {
    static readonly maxActions = 0

    static get permission() {
      return permission()
    }

    static requestPermission(callback?: unknown) {
      const answer = permission()
      if (typeof callback === 'function') callback(answer)
      return new PagePromise((resolve) => resolve(answer))
    }

    /**
     * One subscription serves the whole class. It sits in a static block because `#forget` and
     * `#fire` can be reached only from inside the class body.
     */
    static {
      onEvent((id, type) => {
        // `live` has no prototype, so an id such as "constructor" finds nothing.
        const notification = live[id]
        if (!notification) return
        // Forgetting comes before firing, so a handler that calls `close()` finds an empty id and
        // sends nothing. A click leaves the entry in place, so later events still arrive. "show"
        // is ignored here because the constructor fires it.
        if (type === 'close' || type === 'error') notification.#forget()
        if (type === 'close' || type === 'error' || type === 'click') notification.#fire(type)
      })
    }

    readonly title: string
    readonly body: string
    readonly tag: string
    readonly icon: string
    readonly badge: string
    readonly image: string
    readonly lang: string
    readonly dir: 'ltr' | 'rtl' | 'auto'
    readonly data: unknown
    readonly silent: boolean
    readonly renotify: boolean
    readonly requireInteraction: boolean
    readonly timestamp: number
    readonly actions: readonly unknown[] = []
    onclick: unknown = null
    onclose: unknown = null
    onshow: unknown = null
    onerror: unknown = null
    /** Empty when the notification is not on the screen. */
    #id: string

    constructor(title?: unknown, options?: unknown) {
      super()
      const given = asRecord(options)
      this.title = asText(title)
      this.body = asText(given.body)
      this.tag = asText(given.tag)
      this.icon = asText(given.icon)
      this.badge = asText(given.badge)
      this.image = asText(given.image)
      this.lang = asText(given.lang)
      this.dir = given.dir === 'ltr' || given.dir === 'rtl' ? given.dir : 'auto'
      this.data = 'data' in given ? given.data : null
      this.silent = given.silent === true
      this.renotify = given.renotify === true
      this.requireInteraction = given.requireInteraction === true
      this.timestamp = typeof given.timestamp === 'number' ? given.timestamp : now()

      // Added before any listener of the page, so that the handler property is called first.
      for (let at = 0; at < names.length; at++) this.#listen(names[at] as Name)

      const { url } = asRecord(this.data)
      const { body, tag, silent } = this
      // `notify` answers synchronously, so the id is known before the constructor returns. An
      // empty id means that nothing is shown.
      this.#id = notify({ title: this.title, body, tag, silent, url: typeof url === 'string' ? url : '' })
      if (this.#id !== '') live[this.#id] = this
      // Fired from a timer, so that the page can still set `onshow` or `onerror` after the
      // constructor returns.
      this.#fireLater(this.#id === '' ? 'error' : 'show')
    }

    close(): void {
      // Copied first, because `#forget` empties the field. A close event that comes back later for
      // this id finds no entry in `live`, so "close" isn't fired twice.
      const id = this.#id
      if (id === '') return
      this.#forget()
      closeNotification(id)
      this.#fireLater('close')
    }

    #forget(): void {
      delete live[this.#id]
      this.#id = ''
    }

    #fire(name: Name): void {
      this.dispatchEvent(new PageEvent(name))
    }

    #fireLater(name: Name): void {
      later(() => this.#fire(name), 0)
    }

    #listen(name: Name): void {
      // `super` reaches the method of `EventTarget` even if a subclass overrides it. The handler
      // property is read when the event fires, so the page can change `onclick` at any time
      // without a new listener.
      super.addEventListener(name, (event) => {
        const handler = this[`on${name}`]
        if (typeof handler !== 'function') return
        try {
          apply(handler, this, [event])
        } catch (error) {
          // Thrown from a timer, the error surfaces as an uncaught error of the page without
          // interrupting the current dispatch.
          later(() => {
            throw error
          }, 0)
        }
      })
    }
  }

  // The page may still replace or redefine this property, unlike the mark above, which is fixed.
  Object.defineProperty(globalThis, 'Notification', { value: KivoNotification, writable: true, configurable: true })
}
