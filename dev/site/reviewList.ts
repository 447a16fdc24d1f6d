/*
 * Shows a list of changed files as buttons and passes the path of a clicked one to the callback
 * from the constructor. Each call of `show` rebuilds the whole content, so nothing from the
 * previous list remains, and an empty list hides the section.
 */
import type { ReviewedFile } from '../../src/shared/panels/events.ts'
import { h, type Site } from './elements.ts'

/** The files that the agent changed and that the person has not reviewed yet. A click shows a file's changes. */
export class ReviewList {
  readonly element = h('section', { className: 'review', hidden: true })
  readonly #site: Site
  readonly #open: (path: string) => void

  constructor(site: Site, open: (path: string) => void) {
    this.#site = site
    this.#open = open
    this.element.ariaLabel = site.t('review')
  }

  show(files: readonly ReviewedFile[], more: number): void {
    this.element.hidden = files.length === 0
    const rest = more > 0 && h('p', { className: 'hint' }, `+ ${more}`)
    this.element.replaceChildren(
      h('h2', {}, this.#site.t('review')),
      ...files.map((file) => this.#row(file)),
      ...(rest ? [rest] : []),
    )
  }

  #row({ path, added, removed, created, deleted, unknown }: ReviewedFile): HTMLElement {
    const { t } = this.#site
    // Creation is tested first, so a file with both marks counts as created.
    const state = created ? t('reviewCreated') : deleted ? t('reviewDeleted') : ''
    // Three added lines and one removed give `+3 −1`; a file marked unknown gets `?` instead of
    // numbers.
    const counts = unknown ? '?' : `+${added} −${removed}`
    return h(
      'button',
      { type: 'button', onclick: () => this.#open(path) },
      h('span', { className: 'path', title: path }, path),
      ...(state ? [h('span', { className: 'hint' }, state)] : []),
      h('span', { className: 'counts' }, counts),
    )
  }
}
