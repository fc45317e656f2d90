import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { startChromiumDesktop } from '@desktop/chromium/chromium-desktop'
import { createCredentialCipher, systemSecret } from '@desktop/system/credentials'
import type { Desktop, PageServer } from '@desktop/types'
import { builtPath } from '@main/support/installation'
import { APP_DATA_DIR_NAME } from './user-data'

/**
 * The real desktop, as the environment sets it up:
 * PLOTVANE_BROWSER (the executable; `npm start` finds it), PLOTVANE_BROWSER_ARGS (parted by blanks),
 * PLOTVANE_HEADLESS=1, and PLOTVANE_SYSTEM_SERVICES=0 to leave the system's credential store and choosers alone.
 */
export async function startDesktop(userDataDir: string, env: NodeJS.ProcessEnv, serve: PageServer): Promise<Desktop> {
  if (!env.PLOTVANE_BROWSER) throw new Error('未指定浏览器：请用 npm start 启动，或设置 PLOTVANE_BROWSER')
  const headless = env.PLOTVANE_HEADLESS === '1'
  const useSystemServices = env.PLOTVANE_SYSTEM_SERVICES !== '0'
  const secret = useSystemServices ? systemSecret(APP_DATA_DIR_NAME, 'credential-key') : undefined
  return startChromiumDesktop({
    executable: env.PLOTVANE_BROWSER,
    profileDir: join(userDataDir, 'browser-profile'),
    headless,
    extraArgs: env.PLOTVANE_BROWSER_ARGS?.split(/\s+/).filter(Boolean),
    serve,
    pageScript: await readFile(builtPath('page', 'desktop.js'), 'utf8'),
    credentials: createCredentialCipher(join(userDataDir, 'credential.key'), secret),
    useSystemChoosers: useSystemServices && !headless,
  })
}
