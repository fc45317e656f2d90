// Bringing together what the passes over the pieces of a novel have found.
import { isRecord, scalarText, type UnknownRecord } from '../values'

/** For the results of one synthesis. */
export const ADAPTATION_AGGREGATE_CHAR_CAP = 120_000
/** Requests of one scan that run side by side. */
export const ADAPTATION_CHUNK_CONCURRENCY = 3

const LEAST_SHARE = 6000

/** Where the result of a task holds what it found. */
const RESULT_LISTS = new Map([
  ['adaptation-stage-map', 'stages'],
  ['adaptation-plot-cards', 'cards'],
  ['adaptation-character-bible', 'characters'],
  ['adaptation-lead-identify', 'candidates'],
])

/** `label` says what kind of results they are. */
export function buildAggregatePacket(label: string, results: readonly UnknownRecord[]): string {
  const share = Math.max(LEAST_SHARE, Math.floor(ADAPTATION_AGGREGATE_CHAR_CAP / Math.max(1, results.length)))
  return [
    '【改编拆书聚合任务】',
    `以下是 ${results.length} 个真实原文分块经 ${label} 得到的候选结果。请去重、校正跨分块的前后关系，合并为一份全书结果。`,
    '规则：只能使用分块结果中有证据的事实；必须保留 sourceRefs 与 evidenceRefs；不得生成逐集大纲或正文。',
    ...results.flatMap((result, at) => [
      '',
      `【分块结果 ${at + 1}/${results.length}】`,
      JSON.stringify(result).slice(0, share),
    ]),
  ].join('\n')
}

/** An item that an earlier result holds too is dropped. */
export function dedupeChunkResults(task: string, results: readonly UnknownRecord[]): UnknownRecord[] {
  const key = RESULT_LISTS.get(task)
  if (!key) return [...results]
  const seen = new Set<string>()
  const isNew = (item: unknown) => {
    const id = (isRecord(item) && scalarText(item.id)) || JSON.stringify(item)
    return !seen.has(id) && seen.add(id)
  }
  return results.map((result) =>
    Array.isArray(result[key]) ? { ...result, [key]: result[key].filter(isNew) } : result,
  )
}
