import { platformApi } from '@renderer/platform/api'
import { hashAdaptationSource } from '@shared/adaptation/chapter-index'

/** The raw text of a work. Runs know it by its hash. */
export async function readSource(referenceWorkId: string) {
  const answer = await platformApi.readReferenceNovelText(referenceWorkId)
  const text = answer.success ? answer.content.trim() : ''
  if (!text) throw new Error((!answer.success && answer.error) || '找不到参考作品原文')
  return { text, hash: hashAdaptationSource(text) }
}
