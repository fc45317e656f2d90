import { createHash } from 'node:crypto'
import { mkdir, realpath, rm } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

export interface InstanceLock {
  release(): Promise<void>
}

/** Answers nothing when another process holds the directory; that one has then been woken through `onSecondStart`. */
export async function acquireInstanceLock(
  directory: string,
  onSecondStart: () => void,
): Promise<InstanceLock | undefined> {
  await mkdir(directory, { recursive: true, mode: 0o700 })
  const { address, isFile } = socketOf(await realpath(directory))
  const server = createServer((visitor) => {
    visitor.destroy()
    onSecondStart()
  })
  for (let attempt = 0; attempt < 3; attempt++) {
    if (await listen(server, address)) return { release: () => new Promise((done) => server.close(() => done())) }
    if (await knock(address)) return undefined
    if (isFile) await rm(address, { force: true })
  }
  throw new Error(`无法锁定数据目录 ${directory}`)
}

// Named after a hash, since a path inside the directory can be too long for a socket.
// An abstract socket and a named pipe vanish with their process; a socket file can stay behind.
function socketOf(directory: string) {
  const name = `desktop-${createHash('sha256').update(directory).digest('hex').slice(0, 24)}`
  if (process.platform === 'linux') return { address: `\0${name}`, isFile: false }
  if (process.platform === 'win32') return { address: `\\\\.\\pipe\\${name}`, isFile: false }
  return { address: join(tmpdir(), `${name}.sock`), isFile: true }
}

function listen(server: Server, address: string): Promise<boolean> {
  return new Promise((resolve) => server.once('error', () => resolve(false)).listen(address, () => resolve(true)))
}

function knock(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => {
      socket.end()
      resolve(true)
    })
    socket.on('error', () => resolve(false))
  })
}
