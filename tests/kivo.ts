import type { TestContext } from 'node:test'
import { devEnvironment } from '../dev/environment.ts'
import { type DevSite, startSite } from '../dev/site/server.ts'
import { type Running, type StartOptions, start } from '../runtime/control.ts'

/** A panel that just appeared or moved takes no press for a moment. */
const ARMING = 'html.arming'

interface KivoOptions extends StartOptions {
  /** Takes requests before the site does, from the first one on. */
  intercept?: DevSite['intercept']
}

/** Kivo Desktop on a chat site of its own, both for one test. */
export async function startKivo(
  t: TestContext,
  { intercept, ...options }: KivoOptions = {},
): Promise<{ kivo: Running; site: DevSite }> {
  const site = await startSite()
  site.intercept = intercept
  t.after(() => site.close())
  const env = {
    LANGUAGE: 'fr_FR',
    ...devEnvironment(site),
    KIVOAI_DESKTOP_TEST: '1',
    KIVOAI_DESKTOP_DEBUG: '1',
    KIVOAI_DESKTOP_LOG_STDOUT: '1',
    ...options.env,
  }
  return { kivo: await start(t, { notYet: ARMING, ...options, env }), site }
}
