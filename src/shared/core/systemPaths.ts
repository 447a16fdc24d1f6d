type Environment = Readonly<Record<string, string | undefined>>

/** Returns the folder of Kivo CLI on Windows. */
export function windowsKivoFolder({ LOCALAPPDATA }: Environment, home: string): string {
  const local = LOCALAPPDATA || `${home}\\AppData\\Local`
  return `${local.replace(/\\$/, '')}\\Kivo`
}

/** Returns the full path of a program in the Windows system folder, so that a program in PATH can't replace it. */
export function windowsSystemExe(name: string, environment: Environment = process.env): string {
  const windows = environment.SystemRoot || environment.windir || 'C:\\Windows'
  return `${windows}\\System32\\${name}`
}
