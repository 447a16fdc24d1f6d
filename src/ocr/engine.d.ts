/** The part of the package that runs in its workers. The package has no types for it. */
declare module 'tesseract.js/src/worker-script/index.js' {
  export function setAdapter(adapter: {
    getCore(lstmOnly: boolean, address: string): unknown
    gunzip(data: Uint8Array): Uint8Array
  }): void
  export function dispatchHandlers(message: unknown, answer: (message: unknown) => void): void
}
