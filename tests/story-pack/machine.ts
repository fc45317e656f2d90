import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:net'

/** No name but those of this machine resolves, so nothing can reach a real site. */
export const CHROMIUM_FLAGS = [
  '--headless',
  '--no-sandbox',
  '--no-proxy-server',
  '--disable-background-networking',
  '--password-store=basic',
  '--host-resolver-rules=MAP *.localhost 127.0.0.1, MAP * ~NOTFOUND, EXCLUDE 127.0.0.1',
]

/** Nothing for a file that is not there yet. */
export function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

/** Ends one process, or by a negative id a group, that a test has started. */
export function endProcess(pid: number): void {
  try {
    if (pid) process.kill(pid, 'SIGKILL')
  } catch {
    // It has ended by itself.
  }
}

/**
 * A port that stays free until the test uses it: it lies below those that the system gives to programs which ask for any,
 * and above those that browsers refuse.
 */
export async function freePort(): Promise<string> {
  while (true) {
    const port = randomInt(11_000, 20_000)
    const server = createServer().listen(port, '127.0.0.1')
    const isFree = await once(server, 'listening').then(
      () => true,
      () => false,
    )
    if (!isFree) continue
    await once(server.close(), 'close')
    return String(port)
  }
}
