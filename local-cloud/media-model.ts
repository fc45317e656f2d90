// What the author's models for pictures, speech and videos have in common.
import { REDACTED, sanitizeLog } from '@shared/logging/redact'
import { asRecord, errorMessage, trimmedText } from '@shared/values'
import { Refusal } from './http'
import { modelServiceUrl, trustsHomeNetwork } from './model-address'
import type { UpstreamOptions } from './writing/upstream-options'

/** Such a model is named by itself. Without an address of its own it is asked where the writing model is. */
export function mediaUpstreamFromEnvironment(
  env: NodeJS.ProcessEnv,
  kind: 'IMAGE' | 'SPEECH' | 'VIDEO' | 'VIDEOGEN',
): UpstreamOptions | undefined {
  const setting = (name: string) => trimmedText(env[`PLOTVANE_${name}`])
  const model = setting(`${kind}_MODEL`)
  const owner = setting(`${kind}_URL`) ? kind : 'MODEL'
  const url = setting(`${owner}_URL`)
  return model && url
    ? { url, key: setting(`${owner}_KEY`), model, trustsHomeNetwork: trustsHomeNetwork(env) }
    : undefined
}

export function mediaEndpoint({ url, trustsHomeNetwork }: UpstreamOptions, path: string, service: string): string {
  const base = modelServiceUrl(url, service, trustsHomeNetwork).replace(
    /\/(?:chat\/completions|images\/generations|audio\/speech|videos)$/,
    '',
  )
  return `${base}${new URL(url).pathname === '/' ? '/v1' : ''}/${path}`
}

export function mediaModelFailure(error: unknown, service: string, key: string | undefined): Refusal {
  const reason = errorMessage(asRecord(error).cause) || errorMessage(error)
  return new Refusal(502, sanitizeLog(`${service}调用失败：${key ? reason.replaceAll(key, REDACTED) : reason}`))
}
