/** Reads the files that Windows' `reg.exe export` writes. */

export const regExportArgs = (key: string, file: string) => ['export', key, file, '/y']

export function regExportText(bytes: Uint8Array): string {
  const wide = bytes[0] === 0xff && bytes[1] === 0xfe
  return new TextDecoder(wide ? 'utf-16le' : 'utf-8').decode(bytes)
}

/** Splits the text into one line per key or value. A value that continues on the next line is joined. */
export function regLines(text: string): string[] {
  return text
    .replace(/^\ufeff/, '')
    .replace(/\\\r?\n[ \t]*/g, '')
    .split(/\r?\n/)
}

function unescapeRegString(text: string): string {
  return text.replace(/\\(.)/gs, '$1')
}

/** Parses the line of a named value. `data` stays in the format of the file. */
export function regValueLine(line: string): { name: string; data: string } | undefined {
  const [, name, data] = /^"((?:[^"\\]|\\.)*)"=(.*)$/.exec(line) ?? []
  return name === undefined || data === undefined ? undefined : { name: unescapeRegString(name), data: data.trim() }
}

/** Returns the text of a string value, or undefined for any other type. */
export function regString(data: string): string | undefined {
  const [, text] = /^"((?:[^"\\]|\\.)*)"$/.exec(data) ?? []
  return text === undefined ? undefined : unescapeRegString(text)
}
