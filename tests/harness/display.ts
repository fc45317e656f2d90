import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { findOnPath } from '../../scripts/browser.mjs'
import { PATIENCE_MS } from '../patience'

export interface Display {
  /** What the host needs in its environment to show its windows there. */
  env: NodeJS.ProcessEnv
  stop(): void
}

/** A display of its own. 'xvfb' takes the same road as a user's windows, and falls back to 'headless' without Xvfb. */
export async function startDisplay(kind: 'headless' | 'xvfb'): Promise<Display> {
  const program = kind === 'xvfb' && findOnPath('Xvfb')
  if (!program) return { env: { PLOTVANE_HEADLESS: '1' }, stop: () => {} }
  const server = spawn(program, ['-displayfd', '1', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp', '-noreset'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [number] = await once(server.stdout, 'data', { signal: AbortSignal.timeout(PATIENCE_MS) })
  const env = { DISPLAY: `:${String(number).trim()}`, WAYLAND_DISPLAY: undefined, PLOTVANE_HEADLESS: undefined }
  return { env, stop: () => void server.kill() }
}
