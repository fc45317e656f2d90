import type { CloudClient } from '@main/cloud/client'
import { APP_VERSION } from '@main/support/installation'
import { cloudScopeOf } from '@shared/cloud/scope'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, isRecord, parseJson, trimmedText } from '@shared/values'

const REFRESH_MARGIN_MS = 60_000
const NOT_ENABLED = '当前云端线路没有启用 Codex Responses Runtime'

export interface CodexBootstrap {
  proxyBaseUrl: string
  /** Never logged or written to a file. */
  sessionToken: string
  /** The model id with which the agent is configured. */
  defaultModel: string
  expiresAtMs: number
}

export type BootstrapCloud = Pick<CloudClient, 'duskmereCloudFetch' | 'ensureDuskmereSession'>

function readBootstrap(answer: unknown, modelKey: string): CodexBootstrap {
  const codex = asRecord(asRecord(asRecord(answer).agents).codex)
  const proxyBaseUrl = trimmedText(codex.proxyBaseUrl)
  const sessionToken = trimmedText(codex.sessionToken)
  const defaultModel = trimmedText(codex.defaultModel)
  const expiresAtMs = Date.parse(trimmedText(codex.expiresAt))
  if (codex.enabled !== true || !proxyBaseUrl || !sessionToken || !defaultModel || Number.isNaN(expiresAtMs)) {
    throw new Error(NOT_ENABLED)
  }
  const selected = trimmedText(codex.selectedModelKey)
  if (selected && selected !== modelKey) {
    throw new Error(`Codex bootstrap 模型作用域不匹配：请求 ${modelKey}，返回 ${selected}`)
  }
  return { proxyBaseUrl: secureServiceUrl(proxyBaseUrl, 'Codex 代理'), sessionToken, defaultModel, expiresAtMs }
}

/** Asks the cloud for the agent's line to a writing model, and keeps the answer while it is valid. */
export function createCodexBootstrap({ duskmereCloudFetch, ensureDuskmereSession }: BootstrapCloud) {
  const records = new Map<string, CodexBootstrap>()
  const requests = new Map<string, Promise<CodexBootstrap>>()

  return async function fetchCodexBootstrap(modelKey: string): Promise<CodexBootstrap> {
    const expectedScope = cloudScopeOf(await ensureDuskmereSession())
    // A token bills the account and the team that asked for it.
    const key = JSON.stringify([modelKey, expectedScope])
    const known = records.get(key)
    if (known && known.expiresAtMs - REFRESH_MARGIN_MS > Date.now()) return known

    async function request(): Promise<CodexBootstrap> {
      const body = {
        backends: ['codex'],
        selections: { codex: { modelKey } },
        appVersion: APP_VERSION,
        os: process.platform,
      }
      const response = await duskmereCloudFetch(
        '/api/desktop/agents/bootstrap',
        {
          method: 'POST',
          headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
          body: JSON.stringify(body),
        },
        { expectedScope },
      )
      const text = await response.text()
      if (!response.ok) {
        throw new Error(`Codex bootstrap 失败（HTTP ${response.status}）：${sanitizeLog(text, 500)}`)
      }
      const answer = parseJson(text)
      if (!isRecord(answer)) throw new Error('Codex bootstrap 返回了无效 JSON')
      const record = readBootstrap(answer, modelKey)
      records.set(key, record)
      return record
    }

    const pending = requests.get(key) ?? request().finally(() => requests.delete(key))
    requests.set(key, pending)
    return pending
  }
}
