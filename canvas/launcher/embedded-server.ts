// Started by the host with the paths of the component's parts. It runs the backend and ends with the host.
import { pathToFileURL } from 'node:url'

const CHECK_MS = 500

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** An orphan gets another parent, or on Windows keeps the id of one that is gone. */
function endWithParent(): void {
  const parent = process.ppid
  setInterval(() => {
    if (process.ppid !== parent || !isRunning(parent)) process.exit(0)
  }, CHECK_MS).unref()
  // It can have died before this process looked. Then nobody reads the ready line.
  process.stdout.on('error', () => process.exit(0))
}

endWithParent()

const args = process.argv.slice(2)
const serverEntry = args.find((arg) => arg.startsWith('--server-entry='))?.slice('--server-entry='.length)
if (!serverEntry) throw new Error('砚舟画布 没有收到 --server-entry')
const { runBackend } = await import(pathToFileURL(serverEntry).href)
await runBackend(args)
