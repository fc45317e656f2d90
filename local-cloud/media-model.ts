// What the author's models for pictures, speech and videos have in common.
import { createConnectionPool } from '@main/cloud/transport/clients'
import { isUntakenStatus } from '@shared/ai/line-faults'
import { REMEDY } from '@shared/ai/remedy'
import { asRecord, errorCode, trimmedText } from '@shared/values'
import { Refusal } from './http'
import { modelServiceUrl, trustsHomeNetwork } from './model-address'
import { askUntilTaken, createFailureWords } from './model-requests'
import { SERVICE_NAMES, type ServiceKind } from './writing/complaints'
import type { UpstreamOptions } from './writing/upstream-options'

/** Such a model is named by itself. Without an address of its own it is asked where the writing model is. */
export function mediaUpstreamFromEnvironment(
  env: NodeJS.ProcessEnv,
  kind: 'IMAGE' | 'SPEECH' | 'VIDEO' | 'VIDEOGEN',
): UpstreamOptions | undefined {
  const setting = (name: string) => trimmedText(env[name])
  const owner = setting(`PLOTVANE_${kind}_URL`) ? kind : 'MODEL'
  const settings = {
    url: `PLOTVANE_${owner}_URL`,
    key: `PLOTVANE_${owner}_KEY`,
    model: `PLOTVANE_${kind}_MODEL`,
  }
  const [url, key, model] = [settings.url, settings.key, settings.model].map(setting)
  return model && url ? { url, key, model, settings, trustsHomeNetwork: trustsHomeNetwork(env) } : undefined
}

function mediaEndpoint({ url, trustsHomeNetwork }: UpstreamOptions, path: string, service: string): string {
  const base = modelServiceUrl(url, service, trustsHomeNetwork).replace(
    /\/(?:chat\/completions|images\/generations|audio\/speech|videos)$/,
    '',
  )
  return `${base}${new URL(url).pathname === '/' ? '/v1' : ''}/${path}`
}

interface MediaOrder {
  headers?: Record<string, string>
  body: string | FormData
  /** Hears of each attempt, before it goes out and once the model has not taken it on. */
  note?(isOnItsWay: boolean): Promise<void>
}

/** Sends orders to one of these models. */
export function createMediaLine(upstream: UpstreamOptions, kind: ServiceKind, headersTimeout: number) {
  const { key } = upstream
  const authorization = key ? { Authorization: `Bearer ${key}` } : undefined
  const pool = createConnectionPool({ headersTimeout })
  const words = createFailureWords(upstream, kind)
  const endpoint = (path: string) => mediaEndpoint(upstream, path, SERVICE_NAMES[kind])

  return {
    /** Answers once the model has taken the order on. Fails with 429 or 503 only where it surely has not. */
    async order(path: string, { headers, body, note }: MediaOrder, signal: AbortSignal): Promise<Response> {
      try {
        const address = endpoint(path)
        const response = await askUntilTaken(async () => {
          await note?.(true)
          const answer = await pool.fetch(address, {
            method: 'POST',
            headers: { ...authorization, ...headers },
            body,
            signal,
          })
          if (isUntakenStatus(answer.status)) await note?.(false)
          return answer
        }, signal)
        if (!response.ok) throw await words.refusalOf(response, address)
        return response
      } catch (error) {
        signal.throwIfAborted()
        throw words.toRefusal(error)
      }
    },
    /** For an answer that `read` was given, and what it says. */
    refusalOf: (response: Response, said: string) => words.refusalOf(response, response.url, { said }),
    read: (path: string, signal: AbortSignal) => pool.fetch(endpoint(path), { headers: authorization, signal }),
    /** For what went wrong once the model had taken the order on. It may be paid for, so no status says that it is free. */
    lostResult(error: unknown): Refusal {
      const isConnection = errorCode(asRecord(error).cause) !== ''
      const lost = `${SERVICE_NAMES[kind]}已接受任务，但取回结果时连接失败或中断${REMEDY}可能已计费，请先到服务商处核对，再重新生成`
      const { status, message } = isConnection ? new Refusal(502, lost) : words.toRefusal(error)
      return new Refusal(isUntakenStatus(status) ? 502 : status, message)
    },
    close: pool.close,
  }
}
