declare module 'worker:*' {
  /** The whole worker as text (`scripts/build.ts`): panel pages may start one from memory only. */
  export const program: string
}

/** Styles that a page's script imports: the build puts them into the page's one sheet. */
declare module '*.css'
