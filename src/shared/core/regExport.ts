/** The files that Windows' `reg.exe export` writes. */

export const regExportArgs = (key: string, file: string) => ['export', key, file, '/y']

export function regExportText(bytes: Uint8Array): string {
  const wide = bytes[0] === 0xff && bytes[1] === 0xfe
  return new TextDecoder(wide ? 'utf-16le' : 'utf-8').decode(bytes)
}

/** One line for each key and value, also where the file goes on in the next line. */
export function regLines(text: string): string[] {
  return text
    .replace(/^\ufeff/, '')
    .replace(/\\\r?\n[ \t]*/g, '')
    .split(/\r?\n/)
}

function unescapeRegString(text: string): string {
  return text.replace(/\\(.)/gs, '$1')
}

/** A named value as it stands in a line: its name, and its data still in the form of the file. */
export function regValueLine(line: string): { name: string; data: string } | undefined {
  const [, name, data] = /^"((?:[^"\\]|\\.)*)"=(.*)$/.exec(line) ?? []
  return name === undefined || data === undefined ? undefined : { name: unescapeRegString(name), data: data.trim() }
}

/** The text of a value that is a plain string. */
export function regString(data: string): string | undefined {
  const [, text] = /^"((?:[^"\\]|\\.)*)"$/.exec(data) ?? []
  return text === undefined ? undefined : unescapeRegString(text)
}
