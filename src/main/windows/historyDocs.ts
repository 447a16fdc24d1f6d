/** The history of a page as the platform tells it. */
export interface HistorySnapshot {
  /** The entry that is shown. */
  readonly index: number
  readonly urls: readonly string[]
}

const sameExceptAt = (a: readonly string[], b: readonly string[], except: number) =>
  a.length === b.length && a.every((url, at) => at === except || url === b[at])

/**
 * Knows which entries of a page's history belong to one document. A step between those reloads nothing; any other step
 * ends what runs in the page. Whatever does not follow from the last record counts as another document.
 */
export class HistoryDocs {
  #urls: readonly string[] = []
  #index = -1
  /** For each entry the number of its document, where it is known. */
  #docs: (number | undefined)[] = []
  #lastDoc = 0

  /** To be called after every navigation of the main frame. */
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

  /** Whether a step from the entry shown now to that one stays in the document. */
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

  /** What is still known of the entries when the history went on from the last record by one navigation. */
  #keptDocs(index: number, urls: readonly string[]): (number | undefined)[] | undefined {
    if (this.#index < 0) return undefined
    const before = this.#urls.slice(0, index)
    const isPush = index === this.#index + 1 && urls.length === index + 1 && sameExceptAt(urls, [...before, ''], index)
    if (isPush) return this.#docs.slice(0, index)
    return sameExceptAt(urls, this.#urls, index) ? [...this.#docs] : undefined
  }
}
