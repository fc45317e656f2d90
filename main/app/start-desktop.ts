import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startChromiumDesktop } from '@desktop/chromium/chromium-desktop'
import { type ChromiumServicesOptions, createChromiumServices } from '@desktop/chromium/services'
import { createCredentialCipher, systemSecret } from '@desktop/system/credentials'
import type { Desktop, DesktopServices, PageServer } from '@desktop/types'
import { builtPath } from '@main/support/installation'
import { PAGE_SCHEMES } from './page-routes'
import { APP_DATA_DIR_NAME } from './user-data'

/**
 * The real desktop, as the environment sets it up:
 * PLOTVANE_BROWSER (the executable; `npm start` finds it), PLOTVANE_BROWSER_ARGS (parted by blanks),
 * PLOTVANE_HEADLESS=1, and PLOTVANE_SYSTEM_SERVICES=0 to leave the system's credential store and choosers alone.
 */
export async function startDesktop(userDataDir: string, env: NodeJS.ProcessEnv, serve: PageServer): Promise<Desktop> {
  const options = readOptions(userDataDir, env)
  return startChromiumDesktop({
    ...options,
    profileDir: join(userDataDir, 'browser-profile'),
    serve,
    schemes: [...PAGE_SCHEMES],
    useSystemChoosers: usesSystemServices(env) && !options.headless,
  })
}

/**
 * Partitions, rendered pages and credentials without the studio's own browser, for programs without a main window. The
 * credentials are for the system's store alone.
 */
export async function startDesktopServices(userDataDir: string, env: NodeJS.ProcessEnv): Promise<DesktopServices> {
  return createChromiumServices({
    ...readOptions(userDataDir, env),
    credentials: createCredentialCipher(undefined, systemKey(env)),
  })
}

const usesSystemServices = (env: NodeJS.ProcessEnv) => env.PLOTVANE_SYSTEM_SERVICES !== '0'

const systemKey = (env: NodeJS.ProcessEnv) =>
  usesSystemServices(env) ? systemSecret(APP_DATA_DIR_NAME, 'credential-key') : undefined

function readOptions(userDataDir: string, env: NodeJS.ProcessEnv): ChromiumServicesOptions {
  if (!env.PLOTVANE_BROWSER) throw new Error('未指定浏览器：请用 npm start 启动，或设置 PLOTVANE_BROWSER')
  return {
    executable: env.PLOTVANE_BROWSER,
    partitionsDir: join(userDataDir, 'Partitions'),
    renderingDir: join(userDataDir, 'browser-rendering'),
    headless: env.PLOTVANE_HEADLESS === '1',
    extraArgs: env.PLOTVANE_BROWSER_ARGS?.split(/\s+/).filter(Boolean),
    pageScript: readFileSync(builtPath('page', 'desktop.js'), 'utf8'),
    credentials: createCredentialCipher(join(userDataDir, 'credential.key'), systemKey(env)),
  }
}
