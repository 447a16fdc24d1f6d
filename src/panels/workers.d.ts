declare module 'worker:*' {
  /** The worker's code as text, because panel pages can start a worker only from memory (`scripts/build.ts`). */
  export const program: string
}

/** Styles that a page's script imports. The build adds them to the page's only style sheet. */
declare module '*.css'
