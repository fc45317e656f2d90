// A question about the whole book: asked of every piece of it, and then of the answers together.
import {
  ADAPTATION_CHUNK_CONCURRENCY,
  buildAggregatePacket,
  dedupeChunkResults,
} from '@shared/adaptation/chunk-results'
import type { AdaptationSourceCoverage } from '@shared/adaptation/run-types'
import { buildChunkPassPackets, chapterManifestForPacket } from '@shared/adaptation/source-packets'
import { errorMessage, isRecord, isSameValue, recordList, type UnknownRecord } from '@shared/values'
import { readPasses } from './checkpoints'
import type { AdaptationTask, LocalStep } from './task-caller'

/** What an answer holds that is wanted of it. */
type ResultKey = 'stages' | 'profile'

/** The stages of every piece are numbered from 1: with the same ids they would pass for one another. */
const ofChunk = (result: UnknownRecord, chunk: number): UnknownRecord =>
  Array.isArray(result.stages)
    ? { ...result, stages: recordList(result.stages).map((stage) => ({ ...stage, id: `chunk-${chunk}-${stage.id}` })) }
    : result

/** What the pieces have brought, when nobody could put it together. */
function flattened(key: ResultKey, results: readonly UnknownRecord[]): UnknownRecord | undefined {
  if (key === 'profile') {
    const profile = results.map((result) => result.profile).find(isRecord)
    return profile && { profile }
  }
  const stages = results
    .flatMap((result) => recordList(result.stages))
    .map((stage, at) => ({ ...stage, index: at + 1 }))
  return stages.length > 0 ? { stages } : undefined
}

export async function askWholeBook(
  { session, signal, each, call }: LocalStep,
  task: AdaptationTask,
  context: UnknownRecord,
  { key, label }: { key: ResultKey; label: string },
): Promise<UnknownRecord> {
  const { run, sourceText, progress } = session
  const chapters = run.value?.sourceChapters ?? []
  const { name, role, userNote } = run.value?.leadSelection ?? {}
  const lead = { name, role, userNote }
  const packets = buildChunkPassPackets(sourceText.value, chapters)
  const total = packets.length
  const results: (UnknownRecord | undefined)[] = packets.map(() => undefined)
  const failures: string[] = []
  const failedChunks: number[] = []

  const cover = (coverage: Partial<AdaptationSourceCoverage>) =>
    session.change((held) => ({ ...held, sourceCoverage: { ...held.sourceCoverage, ...coverage } }))
  const completed = () => results.filter(Boolean).length

  cover({
    ...{ totalChunks: total, completedChunks: 0, failedChunks: [], isComplete: false },
    note: total > 1 ? '正在按真实原文分块扫描。' : '单包扫描。',
  })
  if (total === 1) {
    const result = await call(task, { ...context, sourceText: packets[0] })
    cover({ completedChunks: 1, isComplete: true, note: '原文已完成单包扫描。' })
    await session.persist().catch(() => {})
    return result
  }

  // Asked about another lead, the same text gives other answers.
  const passes = (await readPasses(session)).filter(
    ({ stage, payload }) => stage === 'stages' && payload.task === task && isSameValue(payload.lead, lead),
  )
  const stored = new Map(
    passes.flatMap(({ chunkIndex, payload: { kind, result } }) =>
      isRecord(result) && (chunkIndex > 0 || kind === 'synthesis') ? [[chunkIndex, result] as const] : [],
    ),
  )
  const synthesis = stored.get(0)
  if (synthesis) return synthesis

  async function readChunk([at, packet]: [number, string]): Promise<void> {
    const chunk = at + 1
    results[at] = stored.get(chunk)
    if (results[at]) return
    progress.value = `正在并行扫描原文分块（${chunk}/${total}）…`
    try {
      const result = await call(task, {
        ...context,
        chapterManifest: chapterManifestForPacket(packet, chapters),
        sourceText: packet,
        ...{ adaptationChunkPass: true, adaptationChunkIndex: chunk, adaptationChunkTotal: total },
      })
      results[at] = result
      cover({ completedChunks: completed(), note: `已完成 ${completed()}/${total} 个原文分块。` })
      await session.checkpoint('stages', { task, lead, kind: 'chunk-pass', result }, chunk)
    } catch (cause) {
      const error = `分块 ${chunk}: ${errorMessage(cause, '请求失败')}`
      failures.push(error)
      failedChunks.push(chunk)
      cover({ failedChunks: [...failedChunks] })
      const payload = { task, lead, kind: 'chunk-failed', error, chunkIndex: chunk }
      await session.checkpoint('stages', payload, chunk).catch(() => {})
    }
  }
  await each([...packets.entries()], ADAPTATION_CHUNK_CONCURRENCY, readChunk)

  const found = results.flatMap<UnknownRecord>((result, at) => (result ? ofChunk(result, at + 1) : []))
  const partial = dedupeChunkResults(task, found)
  if (partial.length === 0) throw new Error(failures.join('；') || '原文分块扫描没有返回可用结果')
  progress.value = `正在聚合 ${partial.length} 个分块结果…`
  const result = await call(task, {
    ...context,
    sourceText: buildAggregatePacket(label, partial),
    ...{ adaptationChunkPass: false, adaptationSynthesis: true },
    ...{ adaptationChunkCount: partial.length, adaptationFailedChunks: failures },
  }).catch((cause) => {
    const kept = signal.aborted ? undefined : flattened(key, partial)
    if (!kept) throw cause
    const reason = errorMessage(cause, '未知错误')
    return {
      ...kept,
      __partial: true,
      __partialReason: `聚合失败，已保留 ${partial.length} 个分块结果：${reason}`,
      __failedChunks: failures,
    }
  })
  await session.checkpoint('stages', { task, lead, kind: 'synthesis', result, partialCount: partial.length })
  cover({
    isComplete: failures.length === 0,
    note:
      failures.length > 0
        ? `已保留 ${partial.length}/${total} 个分块结果；${failures.length} 个分块可单独重试。`
        : `全书 ${total} 个分块已完成并聚合。`,
  })
  await session.persist().catch(() => {})
  return result
}
