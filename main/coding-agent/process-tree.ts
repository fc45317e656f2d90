import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { delay } from '@shared/async/waits'

const GRACE_MS = 3000
const SETTLE_MS = 2000

async function closedWithin(closed: Promise<unknown>, ms: number): Promise<boolean> {
  const waited = new AbortController()
  try {
    return await Promise.race([closed.then(() => true), delay(ms, waited.signal).then(() => false)])
  } finally {
    waited.abort()
  }
}

/** The child leads a process group of its own. */
function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  try {
    process.kill(-child.pid!, signal)
  } catch {
    child.kill(signal)
  }
}

async function killWindowsTree(pid: number): Promise<void> {
  const killer = spawn('taskkill.exe', ['/PID', String(pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' })
  await once(killer, 'exit').catch(() => {})
}

/** Ends the child and all that it started. It always returns, whatever becomes of them. */
export async function terminateProcessTree(child: ChildProcess, closed: Promise<unknown>): Promise<void> {
  if (!child.pid) return
  if (process.platform === 'win32') {
    await killWindowsTree(child.pid)
  } else {
    signalGroup(child, 'SIGTERM')
    await closedWithin(closed, GRACE_MS)
    // Also when the child has closed: what it started may have ignored the first signal.
    signalGroup(child, 'SIGKILL')
  }
  await closedWithin(closed, SETTLE_MS)
}
