import { randomInt, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { Server } from 'node:http'
import { setTimeout as delay } from 'node:timers/promises'
import { IDENTITY_PATH, isLocalProof, proveLocally } from '@main/support/local-cloud-key'
import { asRecord, errorCode, errorMessage } from '@shared/values'
import type { Route } from './route'
import type { StateStore } from './state'

/** Another process already serves this data directory; `url` is where. */
export class AlreadyRunningError extends Error {
  readonly code = 'LOCAL_CLOUD_ALREADY_RUNNING'

  constructor(readonly url: string) {
    super(`本地云已在运行：${url}`)
  }
}

export const loopbackUrl = (port: number) => `http://127.0.0.1:${port}`

/**
 * Says who serves here: the cloud with this state, and from which of the folders that hold a copy of it. A studio stays on
 * the line, so that it learns at once when somebody else could have taken the port.
 */
export function identityRoute({ state: { instanceId }, folderKey }: StateStore): Route {
  return {
    method: 'GET',
    path: IDENTITY_PATH,
    open: true,
    unseen: true,
    async handle({ request: { port, query }, answer }) {
      const challenge = query.get('challenge') ?? ''
      const proof = proveLocally('identity', port, instanceId, challenge)
      if (!query.has('stay')) {
        return answer.json({ proof, folder: proveLocally('folder', port, folderKey, challenge) })
      }
      async function* untilTheEnd() {
        yield proveLocally('presence', port, challenge)
        await once(answer.signal, 'abort')
      }
      await answer.stream(200, 'text/plain', untilTheEnd())
    },
  }
}

export async function listen(server: Server, port: number): Promise<number> {
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  return Number(asRecord(server.address()).port)
}

async function isCloudAt(port: number, { state: { instanceId }, folderKey }: StateStore): Promise<boolean> {
  const challenge = randomUUID()
  try {
    const url = `${loopbackUrl(port)}${IDENTITY_PATH}?challenge=${challenge}`
    const response = await fetch(url, { signal: AbortSignal.timeout(3000), redirect: 'manual' })
    const { proof, folder } = asRecord(await response.json())
    const isSameFolder = folder === undefined || isLocalProof(folder, 'folder', port, folderKey, challenge)
    return isSameFolder && isLocalProof(proof, 'identity', port, instanceId, challenge)
  } catch {
    return false
  }
}

// Below the ports that systems hand to outgoing connections, so that it is still free at the next start.
const newLastingPort = () => randomInt(20_000, 32_000)

const RETURN_PAUSE_MS = 2000

type Ports = ReturnType<typeof createPorts>

/** The ports on which the cloud listens, one server for each. */
export function createPorts(createServer: () => Server) {
  const servers: Server[] = []
  let isStopped = false

  const close = (server: Server) =>
    new Promise((resolve) => {
      server.close(resolve)
      server.closeAllConnections()
    })

  async function open(port: number): Promise<number> {
    const server = createServer()
    const opened = await listen(server, port)
    if (isStopped) await close(server)
    else servers.push(server)
    return opened
  }

  return {
    open,
    /** Answers false where somebody else is. */
    async openIfFree(port: number): Promise<boolean> {
      try {
        await open(port)
        return true
      } catch (error) {
        if (!['EADDRINUSE', 'EACCES'].includes(errorCode(error))) throw error
        return false
      }
    },
    /** Tries until it has the port. */
    async returnTo(port: number): Promise<void> {
      do await delay(RETURN_PAUSE_MS, undefined, { ref: false })
      while (!isStopped && !(await this.openIfFree(port)))
      if (!isStopped) console.warn(`[local-cloud] 端口 ${port} 已空出，本地云已回到原来的地址 ${loopbackUrl(port)}`)
    },
    async stop(): Promise<void> {
      isStopped = true
      await Promise.all(servers.map(close))
    },
  }
}

async function openNewPort(ports: Ports): Promise<number> {
  for (let attempt = 0; attempt < 20; attempt++) {
    const port = newLastingPort()
    if (await ports.openIfFree(port)) return port
  }
  throw new Error('没有找到空闲的端口')
}

/**
 * Opens the cloud's own port, and every other on which it has ever served. While a stranger has its own, it serves on
 * another, and comes back as soon as it can. Answers where it is found now.
 */
export async function openKeptPorts(ports: Ports, store: StateStore): Promise<number> {
  const { state } = store
  const others = state.otherPorts ?? []
  async function openOrJoin(port: number): Promise<boolean> {
    if (await ports.openIfFree(port)) return true
    if (await isCloudAt(port, store)) throw new AlreadyRunningError(loopbackUrl(port))
    return false
  }

  // One that serves there may not have come back to its own port yet.
  for (const port of others) if (await isCloudAt(port, store)) throw new AlreadyRunningError(loopbackUrl(port))
  if (state.port === undefined) return (state.port = await openNewPort(ports))
  const isHome = await openOrJoin(state.port)
  const opened: number[] = []
  for (const port of others) if (await openOrJoin(port)) opened.push(port)
  if (isHome) return state.port

  const port = opened[0] ?? (await openNewPort(ports))
  if (!others.includes(port)) state.otherPorts = [...others, port]
  console.warn(
    `[local-cloud] 端口 ${state.port} 已被其他程序占用，暂时改用 ${port}。浏览器中还没有保存的文字留在原来的地址，端口空出后会自动恢复。`,
  )
  void ports.returnTo(state.port).catch((error) => console.warn(`[local-cloud] ${errorMessage(error)}`))
  return port
}
