import type { AiRunOutput } from '@shared/knowledge/types'
import { asRecord } from '@shared/values'
import { readErrorText, readJson } from '../answers'
import type { CloudFetch } from '../fetch'

const isArchivedOutput = (output: unknown): output is AiRunOutput => Array.isArray(asRecord(output).media)

/** Has the cloud keep a run's media, and answers the output with the links that it gives them. */
export async function archiveDuskmereAiRunOutput(cloudFetch: CloudFetch, output: AiRunOutput): Promise<AiRunOutput> {
  if (!output.media?.length) return output
  const media = output.media.map(({ kind, url, mimeType, title, posterUrl }) => ({
    kind,
    url,
    mimeType,
    title: title || undefined,
    posterUrl: posterUrl || undefined,
  }))
  const response = await cloudFetch('/api/desktop/ai-run-output', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ text: output.text || undefined, structuredJson: output.structuredJson || undefined, media }),
  })
  if (!response.ok) throw new Error(`AI 结果归档失败：${await readErrorText(response)}`)
  const archived = asRecord(await readJson(response)).output
  if (!isArchivedOutput(archived)) throw new Error('AI 结果归档响应无效')
  return archived
}
