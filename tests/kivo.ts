import type { TestContext } from 'node:test'
import { devEnvironment } from '../dev/environment.ts'
import { type DevSite, startSite } from '../dev/site/server.ts'
import { type Running, type StartOptions, start } from '../runtime/control.ts'

/** While this element exists, a panel has just appeared or moved and accepts no presses. */
const ARMING = 'html.arming'

interface KivoOptions extends StartOptions {
  /** Handles requests instead of the site, from the first one on. */
  intercept?: DevSite['intercept']
}

/** Starts Kivo Desktop with its own chat site. Both end with the test. */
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
