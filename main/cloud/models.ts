import { DUSKMERE_FALLBACK_IMAGE_MODEL, routedEntries } from '@shared/cloud/model-choice'
import { cloudScopeKey } from '@shared/cloud/scope'
import type { CloudModelEntry, CloudModelLists, PublicSession, WritingModelChoice } from '@shared/cloud/types'
import { resolveWritingModel } from '@shared/cloud/writing-runtime'
import { asList, asRecord } from '@shared/values'
import { readErrorText } from './answers'
import { cloudError } from './errors'
import type { CloudFetch } from './fetch'

/** Long enough that a burst of tasks reads the list once. */
const WRITING_MODELS_CACHE_MS = 10_000

/** The image line that the studio can ask for whether or not the account lists it. */
const MANAGED_IMAGE_MODEL: CloudModelEntry = { value: DUSKMERE_FALLBACK_IMAGE_MODEL, label: '云端图片线路' }

interface Dependencies {
  cloudFetch: CloudFetch
  ensureSession(): Promise<PublicSession>
}

interface ModelListOptions {
  signal?: AbortSignal
  includeDesktopManagedImageFallback?: boolean
}

function readEntries(list: unknown): CloudModelEntry[] {
  return asList(list).filter((entry): entry is CloudModelEntry => typeof asRecord(entry).value === 'string')
}

function withManagedImageModel(entries: CloudModelEntry[]): CloudModelEntry[] {
  if (entries.some(({ value }) => value === MANAGED_IMAGE_MODEL.value)) return entries
  // Beside lines without routing, one that has it would be taken for the only image line.
  const isRouted = entries.some(({ image }) => image)
  return [...entries, { ...MANAGED_IMAGE_MODEL, ...(isRouted && { image: {} }) }]
}

/** Almost every AI action reads the list first, so this is what an author without a connection gets to see. */
function inWords(error: unknown): unknown {
  const isTransport = error instanceof TypeError || error instanceof SyntaxError
  if (!isTransport) return error
  const message = `获取砚舟写作模型列表失败：网络连接中断或云端没有正常回答，请稍后重试。（${error.message}）`
  return new Error(message, { cause: error.cause ?? error })
}

export function createCloudModels({ cloudFetch, ensureSession }: Dependencies) {
  let cache = { scopeKey: '', expiresAt: 0, models: readEntries([]) }

  async function readModelLists(signal?: AbortSignal) {
    const response = await cloudFetch('/api/user/models', { signal })
    if (!response.ok) {
      console.error('[ERROR] 获取模型列表失败:', response.status, response.statusText)
      throw cloudError(`获取砚舟写作模型列表失败：${await readErrorText(response)}`, { status: response.status })
    }
    return asRecord(await response.json())
  }

  async function fetchDuskmereUserModels(options: ModelListOptions = {}): Promise<CloudModelLists> {
    // Taken first: an answer that arrives after a change of team is still the old team's list.
    const scopeKey = cloudScopeKey(await ensureSession())
    const body = await readModelLists(options.signal).catch((error) => {
      throw inWords(error)
    })
    const llm = readEntries(body.llm)
    const image = readEntries(body.image)
    cache = { scopeKey, expiresAt: Date.now() + WRITING_MODELS_CACHE_MS, models: llm.filter(({ writing }) => writing) }
    return {
      llm,
      image: options.includeDesktopManagedImageFallback === false ? image : withManagedImageModel(image),
      video: readEntries(body.video),
      audio: readEntries(body.audio),
      lipsync: readEntries(body.lipsync),
    }
  }

  const fetchDuskmereWritingModels = async () => routedEntries((await fetchDuskmereUserModels()).llm, 'writing')

  async function resolveDuskmereWritingModelRuntime(choice: WritingModelChoice = {}) {
    const scopeKey = cloudScopeKey(await ensureSession())
    const isFresh = cache.scopeKey === scopeKey && cache.expiresAt > Date.now() && cache.models.length > 0
    return resolveWritingModel(isFresh ? cache.models : await fetchDuskmereWritingModels(), choice)
  }

  return {
    fetchDuskmereUserModels,
    fetchDuskmereWritingModels,
    fetchDuskmereImageModels: async () => routedEntries((await fetchDuskmereUserModels()).image, 'image'),
    fetchDuskmereAudioModels: async () => (await fetchDuskmereUserModels()).audio,
    resolveDuskmereWritingModelRuntime,
  }
}
