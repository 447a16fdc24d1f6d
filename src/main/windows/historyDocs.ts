/** A page's navigation history, as Chromium reports it. */
export interface HistorySnapshot {
  /** The position of the current entry in `urls`. */
  readonly index: number
  readonly urls: readonly string[]
}

const sameExceptAt = (a: readonly string[], b: readonly string[], except: number) =>
  a.length === b.length && a.every((url, at) => at === except || url === b[at])

/**
 * Knows which history entries of a page belong to the same document. A step between such entries reloads nothing; any
 * other step ends what runs in the page. When the history doesn't follow from the last record, its entries count as
 * separate documents.
 */
export class HistoryDocs {
  #urls: readonly string[] = []
  #index = -1
  /** The document number of each entry, where it is known. */
  #docs: (number | undefined)[] = []
  #lastDoc = 0

  /** Updates the record. Must be called after every navigation of the main frame. */
  record({ index, urls }: HistorySnapshot, inSameDocument: boolean): void {
    if (!Number.isInteger(index) || index < 0 || index >= urls.length) {
      this.forget()
      return
    }
    const docs = this.#keptDocs(index, urls)
    if (docs && inSameDocument) {
      const doc = docs[this.#index] ?? docs[index] ?? ++this.#lastDoc
      docs[this.#index] = doc
      docs[index] = doc
      this.#docs = docs
    } else {
      this.#docs = docs ?? []
      this.#docs[index] = ++this.#lastDoc
    }
    this.#urls = [...urls]
    this.#index = index
  }

  forget(): void {
    this.#urls = []
    this.#index = -1
    this.#docs = []
  }

  /** Whether a step from the current entry to `target` stays in the same document. */
  isSameDocument(now: HistorySnapshot, target: number): boolean {
    const doc = this.#docs[target]
    return (
      now.index === this.#index &&
      target !== now.index &&
      sameExceptAt(now.urls, this.#urls, -1) &&
      doc !== undefined &&
      doc === this.#docs[now.index]
    )
  }

  /** Returns the document numbers that stay valid if the history differs from the last record by one navigation. */
  #keptDocs(index: number, urls: readonly string[]): (number | undefined)[] | undefined {
    if (this.#index < 0) return undefined
    const before = this.#urls.slice(0, index)
    const isPush = index === this.#index + 1 && urls.length === index + 1 && sameExceptAt(urls, [...before, ''], index)
    if (isPush) return this.#docs.slice(0, index)
    return sameExceptAt(urls, this.#urls, index) ? [...this.#docs] : undefined
  }
}
