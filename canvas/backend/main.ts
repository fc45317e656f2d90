import { startBackend } from './server'
import { readBackendSettings } from './settings'

/** The host waits for one line that says where the backend listens. */
export async function runBackend(args: readonly string[]): Promise<void> {
  const settings = readBackendSettings(args, process.env)
  const { port } = await startBackend(settings)
  const { component: version } = settings.versions
  process.stdout.write(`${JSON.stringify({ type: 'tidewren-canvas-ready', port, version })}\n`)
}
