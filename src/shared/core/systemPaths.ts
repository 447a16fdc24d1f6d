/** The full path of a program of the Windows system folder, so that nothing in PATH can take its place. */
export function windowsSystemExe(
  name: string,
  environment: Readonly<Record<string, string | undefined>> = process.env,
): string {
  const windows = environment.SystemRoot || environment.windir || 'C:\\Windows'
  return `${windows}\\System32\\${name}`
}
