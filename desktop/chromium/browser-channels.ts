import { existsSync } from 'node:fs'
import { join } from 'node:path'

type BrowserChannel = 'chrome' | 'msedge'

const { env, platform } = process

const WINDOWS_ROOTS = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA]

const PLACES: Record<BrowserChannel, { win32: string; darwin: string; linux: string }> = {
  chrome: {
    win32: 'Google/Chrome/Application/chrome.exe',
    darwin: '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    linux: '/opt/google/chrome/chrome',
  },
  msedge: {
    win32: 'Microsoft/Edge/Application/msedge.exe',
    darwin: '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
    linux: '/opt/microsoft/msedge/msedge',
  },
}

/** Where the makers' installers put their browsers. Nothing when this one is not there. */
export function findBrowserChannel(channel: BrowserChannel): string | undefined {
  const places = PLACES[channel]
  if (platform === 'darwin') return [places.darwin].find(existsSync)
  if (platform !== 'win32') return [places.linux].find(existsSync)
  return WINDOWS_ROOTS.flatMap((root) => (root ? join(root, places.win32) : [])).find(existsSync)
}
