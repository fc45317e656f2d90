import { readJson } from '@main/cloud/answers'
import type { OpenDatabase } from '@main/story-state/save'
import type { SqliteDatabase } from '@main/support/sqlite'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { insertRow, selectRow } from '@main/workspace/rows/statements'
import type { AiTaskSettings } from '@shared/ai/types'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { sanitizeLog } from '@shared/logging/redact'
import { asList, asRecord, recordList } from '@shared/values'

const MAX_BATCH_SIZE = 16
const EMBEDDING_REQUEST_TIMEOUT_MS = 30_000
const SHOWN_BODY_LENGTH = 200
const DIMENSIONS = { name: 'embedding_metadata', key: ['key'] }

/** One vector for each text, in their order. */
export type EmbedTexts = (settings: AiTaskSettings, texts: string[], signal?: AbortSignal) => Promise<Float32Array[]>

/** The cloud line has no embeddings of its own, so nothing is sent unless the settings name a model for them. */
export const providerSupportsEmbedding = (settings: AiTaskSettings) => settings.embeddingModel !== ''

async function requestEmbeddings(
  { baseUrl, apiKey, embeddingModel }: AiTaskSettings,
  input: string[],
  signal: AbortSignal,
) {
  const response = await fetch(`${secureServiceUrl(baseUrl, '向量服务')}/embeddings`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${apiKey}` },
    body: JSON.stringify({ model: embeddingModel, input, encoding_format: 'float' }),
    signal,
  })
  if (!response.ok) {
    const body = sanitizeLog(await response.text().catch(() => ''))
    throw new Error(`Embedding API error ${response.status}: ${body.slice(0, SHOWN_BODY_LENGTH)}`)
  }
  const vectors = recordList(asRecord(await readJson(response)).data)
    .sort((a, b) => Number(a.index) - Number(b.index))
    .map(({ embedding }) => Float32Array.from(asList(embedding), Number))
  if (!vectors[0]?.length) throw new Error('Embedding API returned empty data')
  return vectors
}

/** Vectors of different lengths cannot be compared, so a model keeps the length with which it was first seen. */
function checkDimension(db: SqliteDatabase, key: string, dimension: number): void {
  const known = selectRow(db, DIMENSIONS, { key })?.dimension
  if (known === undefined) insertRow(db, DIMENSIONS, { key, dimension })
  else if (known !== dimension)
    throw new Error(`向量模型 ${key} 返回了 ${dimension} 维向量，与已记录的 ${known} 维不一致。`)
}

export function inBatches<T>(entries: readonly T[]): T[][] {
  const count = Math.ceil(entries.length / MAX_BATCH_SIZE)
  return Array.from({ length: count }, (_, index) =>
    entries.slice(index * MAX_BATCH_SIZE, (index + 1) * MAX_BATCH_SIZE),
  )
}

export function createEmbedder(openDatabase: OpenDatabase): EmbedTexts {
  const timeoutMessage = `Embedding API 请求超时（>${EMBEDDING_REQUEST_TIMEOUT_MS / 1000}s）`
  return async (settings, texts, signal) => {
    const vectors: Float32Array[] = []
    for (const batch of inBatches(texts)) {
      const request = (limited: AbortSignal) => requestEmbeddings(settings, batch, limited)
      const received = await withTimeoutSignal(EMBEDDING_REQUEST_TIMEOUT_MS, timeoutMessage, request, signal)
      checkDimension(await openDatabase(), `${settings.provider}:${settings.embeddingModel}`, received[0]?.length ?? 0)
      vectors.push(...received)
    }
    return vectors
  }
}
