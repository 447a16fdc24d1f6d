type Environment = Readonly<Record<string, string | undefined>>

/** Where Kivo CLI lies on Windows. */
export function windowsKivoFolder({ LOCALAPPDATA }: Environment, home: string): string {
  const local = LOCALAPPDATA || `${home}\\AppData\\Local`
  return `${local.replace(/\\$/, '')}\\Kivo`
}

/** The full path of a program of the Windows system folder, so that nothing in PATH can take its place. */
export function windowsSystemExe(name: string, environment: Environment = process.env): string {
  const windows = environment.SystemRoot || environment.windir || 'C:\\Windows'
  return `${windows}\\System32\\${name}`
}
