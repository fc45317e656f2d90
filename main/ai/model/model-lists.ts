import { readErrorMessage } from '@main/support/plain-request'
import { normalizeBaseUrl } from '@shared/ai/settings'
import type { AiSettingsInput, ModelListEntry } from '@shared/ai/types'
import { secureServiceUrl } from '@shared/cloud/service-url'
import type { CloudModelEntry } from '@shared/cloud/types'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { asRecord, asText, recordList, trimmedText } from '@shared/values'

const FETCH_MODELS_TIMEOUT_MS = 15_000

/** Providers whose list stands right under their base address, without a version of its own. */
const UNVERSIONED_LIST = /^\w+:\/\/(?:[^/]+\.)?open\.bigmodel\.cn(?:[:/]|$)|\/api\/paas\/v4$/i
/** Paths under which a provider imitates another one; its list stands at the root. */
const COMPATIBILITY_PATH = /(?<=:\/\/.+)\/(?:api\/|apps\/)?(?:anthropic|claude|coding)(?:\/v1)?$/i

export interface CloudModelListing {
  fetchDuskmereWritingModels(): Promise<CloudModelEntry[]>
  fetchDuskmereImageModels(): Promise<CloudModelEntry[]>
}

export function buildModelsUrlCandidates(baseUrl: string): string[] {
  const base = normalizeBaseUrl(baseUrl)
  if (!base) return []
  const candidates = [base.endsWith('/v1') ? `${base}/models` : `${base}/v1/models`]
  if (UNVERSIONED_LIST.test(base)) candidates.unshift(`${base.replace(/\/v1$/i, '')}/models`)
  const root = base.replace(COMPATIBILITY_PATH, '')
  if (root !== base) candidates.push(`${root}/v1/models`, `${root}/models`)
  return [...new Set(candidates)]
}

function readModelList(reply: unknown): ModelListEntry[] {
  return recordList(asRecord(reply).data)
    .map((entry) => ({ id: asText(entry.id), ownedBy: asText(entry.owned_by) || null }))
    .filter(({ id }) => id)
    .sort((a, b) => a.id.localeCompare(b.id))
}

export async function fetchModelsOpenAiCompatible(baseUrl: string, apiKey: string): Promise<ModelListEntry[]> {
  const candidates = buildModelsUrlCandidates(baseUrl).map((url) => secureServiceUrl(url, '模型服务'))
  if (candidates.length === 0) throw new Error('线路配置为空，无法获取模型列表。')
  let missingStatus: number | undefined
  for (const url of candidates) {
    const signal = AbortSignal.timeout(FETCH_MODELS_TIMEOUT_MS)
    try {
      const response = await fetch(url, { headers: apiKey ? { Authorization: `Bearer ${apiKey}` } : {}, signal })
      if (response.ok) return readModelList(await response.json())
      if (response.status === 404 || response.status === 405) missingStatus = response.status
      throw new Error(await readErrorMessage(response, '模型列表'))
    } catch (error) {
      if (signal.aborted) throw new Error('获取模型列表超时，请检查网络或代理设置。')
      if (!missingStatus) throw error
    }
  }
  throw new Error(`所有候选端点均返回 HTTP ${missingStatus}，该供应商可能未开放模型列表接口。`)
}

function toListEntry({ value, providerName, provider }: CloudModelEntry): ModelListEntry {
  return { id: value, ownedBy: providerName || provider || null }
}

export function createModelLists(cloud: CloudModelListing) {
  return {
    fetchModels: async (): Promise<ModelListEntry[]> => (await cloud.fetchDuskmereWritingModels()).map(toListEntry),

    async fetchImageModels(settings: AiSettingsInput): Promise<ModelListEntry[]> {
      if (settings.imageProvider === CLOUD_IMAGE_PROVIDER)
        return (await cloud.fetchDuskmereImageModels()).map(toListEntry)
      const baseUrl = trimmedText(settings.imageBaseUrl)
      const apiKey = trimmedText(settings.imageApiKey)
      if (!baseUrl || !apiKey) throw new Error('图片生成暂未接入当前云端线路。')
      return fetchModelsOpenAiCompatible(baseUrl, apiKey)
    },
  }
}
