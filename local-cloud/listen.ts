import { randomInt, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { Server } from 'node:http'
import { isLocalProof, proveLocally } from '@main/support/local-cloud-key'
import { asRecord, errorCode } from '@shared/values'
import type { Route } from './route'
import type { CloudState } from './state'

const IDENTITY_PATH = '/api/local-cloud/identity'

/** Another process already serves this data directory; `url` is where. */
export class AlreadyRunningError extends Error {
  readonly code = 'LOCAL_CLOUD_ALREADY_RUNNING'

  constructor(readonly url: string) {
    super(`本地云已在运行：${url}`)
  }
}

export const loopbackUrl = (port: number) => `http://127.0.0.1:${port}`

export function identityRoute({ instanceId }: CloudState): Route {
  return {
    method: 'GET',
    path: IDENTITY_PATH,
    open: true,
    handle: ({ request: { port, query }, answer }) =>
      answer.json({ proof: proveLocally('identity', port, instanceId, query.get('challenge') ?? '') }),
  }
}

export async function listen(server: Server, port: number): Promise<number> {
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  return Number(asRecord(server.address()).port)
}

async function isInstanceAt(port: number, instanceId: string): Promise<boolean> {
  const challenge = randomUUID()
  try {
    const url = `${loopbackUrl(port)}${IDENTITY_PATH}?challenge=${challenge}`
    const response = await fetch(url, { signal: AbortSignal.timeout(3000), redirect: 'manual' })
    return isLocalProof(asRecord(await response.json()).proof, 'identity', port, instanceId, challenge)
  } catch {
    return false
  }
}

// Below the ports that systems hand to outgoing connections, so that it is still free at the next start.
const newLastingPort = () => randomInt(20_000, 32_000)

/** Stored sessions name the cloud's address, so the port changes only when a stranger has taken it. */
export async function listenOnKeptPort(server: Server, { port: keptPort, instanceId }: CloudState): Promise<number> {
  for (let attempt = 0, port = keptPort ?? newLastingPort(); ; attempt++, port = newLastingPort()) {
    try {
      return await listen(server, port)
    } catch (error) {
      if (attempt === 20 || !['EADDRINUSE', 'EACCES'].includes(errorCode(error))) throw error
      if (port !== keptPort) continue
      if (await isInstanceAt(port, instanceId)) throw new AlreadyRunningError(loopbackUrl(port))
      console.warn(`[local-cloud] 端口 ${port} 已被其他程序占用，改用新端口。`)
    }
  }
}
