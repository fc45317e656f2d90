import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, realpath, unlink } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

interface InstanceLock {
  release(): Promise<void>
}

interface InstanceHooks {
  /** While true, a second start waits for the lock: it would wake a window that is about to go. */
  isQuitting(): boolean
  onSecondStart(): void
  /** This process has begun to wait for one that is quitting. */
  onWaiting(): void
}

type Holder = 'running' | 'quitting' | 'none'

const KNOCK_AGAIN_MS = 100
const ANSWER_WITHIN_MS = 20_000
const MAX_UNANSWERED_KNOCKS = 5

/**
 * Answers nothing when another process holds the directory; that one has then been woken through `onSecondStart`.
 * The lock lies in `lockFolder`, where no other user may write.
 */
export async function acquireInstanceLock(
  directory: string,
  lockFolder: string,
  hooks: InstanceHooks,
): Promise<InstanceLock | undefined> {
  await mkdir(directory, { recursive: true, mode: 0o700 })
  const { address, isFile } = socketOf(await realpath(directory), lockFolder)
  const server = createServer((visitor) => {
    const holder: Holder = hooks.isQuitting() ? 'quitting' : 'running'
    visitor.on('error', () => {}).end(holder)
    if (holder === 'running') hooks.onSecondStart()
  })
  let isWaiting = false
  for (let unanswered = 0; unanswered < MAX_UNANSWERED_KNOCKS; ) {
    if (await listen(server, address)) return { release: () => new Promise((done) => server.close(() => done())) }
    const holder = await knock(address)
    if (holder === 'running') return undefined
    if (holder === 'none') {
      unanswered++
      // Not `rm`, which first looks at the socket: Node 20 then stops resolving links, and loads linked packages empty.
      if (isFile) await unlink(address).catch(() => {})
      // What the last run has left behind: the place is free now.
      if (unanswered === 1) continue
    } else if (!isWaiting) {
      isWaiting = true
      hooks.onWaiting()
    }
    await delay(KNOCK_AGAIN_MS)
  }
  throw new Error(`无法锁定数据目录 ${directory}`)
}

// Named after a hash, since a path inside the directory can be too long for a socket.
// A named pipe vanishes with its process; a socket file can stay behind.
function socketOf(directory: string, lockFolder: string) {
  const name = `desktop-${createHash('sha256').update(directory).digest('hex').slice(0, 24)}`
  if (process.platform === 'win32') return { address: `\\\\.\\pipe\\${name}`, isFile: false }
  return { address: join(lockFolder, `${name}.sock`), isFile: true }
}

function listen(server: Server, address: string): Promise<boolean> {
  return once(server.listen(address), 'listening').then(
    () => true,
    () => false,
  )
}

/** A holder that hangs counts as running; one that ends before it has answered, as none. */
function knock(address: string): Promise<Holder> {
  return new Promise((resolve) => {
    const socket = connect(address)
    const settle = (holder: Holder) => {
      resolve(holder)
      socket.destroy()
    }
    socket.setTimeout(ANSWER_WITHIN_MS, () => settle('running'))
    socket.on('data', (answer) => settle(String(answer) === 'quitting' ? 'quitting' : 'running'))
    socket.on('error', () => settle('none')).on('close', () => settle('none'))
  })
}
