import { randomUUID } from 'node:crypto'
import { get } from 'node:http'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { IDENTITY_PATH, isLocalProof } from '@main/support/local-cloud-key'
import { isLoopbackUrl } from '@shared/cloud/service-url'
import { cloudError } from '../errors'
import { singleFlightPerKey } from '../session/single-flight'

const PROOF_LIMIT_MS = 30_000

const REPLACED =
  '本地云已停止，它的端口现在由其他程序占用，或由旧版本的本地云占用。为保护账号，没有发送任何内容；请结束它并重新启动应用。'

interface Line {
  isProven: boolean
  isOpen(): boolean
  close(): void
}

/** Opens a connection on which a local cloud proves itself, and which breaks when that ends. */
function openLine(baseUrl: string): Promise<Line> {
  const challenge = randomUUID()
  return new Promise((resolve, reject) => {
    const query = new URLSearchParams({ challenge, stay: '1' })
    const request = get(`${baseUrl}${IDENTITY_PATH}?${query}`, { agent: false, family: 4 })
    let isOpen = true
    const close = () => void request.destroy()
    function settle(isProven: boolean): void {
      clearTimeout(timer)
      if (isProven) request.socket?.unref()
      else close()
      resolve({ isProven, isOpen: () => isOpen, close })
    }
    const timer = setTimeout(() => request.destroy(new Error('没有应答')), PROOF_LIMIT_MS)
    request.once('response', (answer) => {
      answer.on('error', close)
      answer.once('data', (proof) => settle(isLocalProof(proof, 'presence', Number(new URL(baseUrl).port), challenge)))
      answer.once('end', () => settle(false))
    })
    // As `fetch` tells it.
    const fail = (cause?: Error) => reject(new TypeError('fetch failed', { cause }))
    request.on('error', fail)
    request.once('close', () => {
      isOpen = false
      clearTimeout(timer)
      fail()
    })
  })
}

export type CloudPresence = ReturnType<typeof createCloudPresence>

/**
 * The local cloud can end while the studio runs, and then anybody on this machine can listen on its port. So it proves
 * itself before anything is sent, and again once the connection has broken on which it did. Another kind of cloud on this
 * machine has nothing to prove with, and is trusted as long as no local one was ever there.
 */
export function createCloudPresence({ isOwn }: { isOwn: boolean }) {
  const lines = new Map<string, Line>()

  const connect = singleFlightPerKey(
    (baseUrl: string) => baseUrl,
    async (baseUrl) => {
      // Here it is known that none has started, and Node would take port 0 for the usual one.
      if (new URL(baseUrl).port === '0') throw new TypeError('fetch failed', { cause: new Error('本地云没有启动') })
      const line = await openLine(baseUrl)
      if (!line.isProven && (isOwn || lines.get(baseUrl)?.isProven))
        throw cloudError(REPLACED, { code: 'LOCAL_CLOUD_REPLACED', requestNotSent: true })
      lines.set(baseUrl, line)
    },
  )

  return {
    async assert(baseUrl: string): Promise<void> {
      if (!isLoopbackUrl(baseUrl)) return
      // After a busy moment the end of the connection may still wait to be heard.
      for (let turn = 0; turn < 2; turn++) await nextTurn()
      const line = lines.get(baseUrl)
      if (!line || (line.isProven && !line.isOpen())) await connect(baseUrl)
    },
    stop(): void {
      for (const line of lines.values()) line.close()
    },
  }
}
