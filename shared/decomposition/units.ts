import { assetExtractionTypes } from '../extraction/types'
import type {
  AssetIds,
  AssetTopic,
  DecompositionChunk,
  DecompositionJob,
  DecompositionUnit,
  JobHead,
  JobPhase,
} from './types'

export const ASSET_TOPICS = assetExtractionTypes
export const TOPIC_LABEL: Record<AssetTopic, string> = { characters: '人物', scenes: '场景', props: '道具' }
export const REGISTRY_UNIT_ID = 'registry'
export const COVERAGE_UNIT_ID = 'coverage'
export const DECOMPOSITION_MAX_ATTEMPTS = 3
/** Stands in the input revision of a unit that was queued again, in front of the time. */
export const REPAIR_MARK = ':repair:'

export const isActive = ({ status }: DecompositionUnit): boolean => status === 'running' || status === 'writing'
export const isSettled = ({ status }: DecompositionUnit): boolean => status === 'done' || status === 'skipped'
export const isFinished = ({ status, phase }: Pick<JobHead, 'status' | 'phase'>): boolean =>
  status === 'completed' || phase === 'done'
export const isRepairing = ({ repairRound, phase }: JobHead): boolean => Boolean(repairRound) && phase === 'integrate'

export function unitsOf(job: DecompositionJob, phase?: JobPhase): DecompositionUnit[] {
  const units = Object.values(job.units)
  return phase ? units.filter((unit) => unit.phase === phase) : units
}

export function selectedAssetTopics({ selectedTopics }: Pick<JobHead, 'selectedTopics'>): AssetTopic[] {
  return selectedTopics?.length ? selectedTopics : [...ASSET_TOPICS]
}

export function byTopic<T>(valueOfTopic: (topic: AssetTopic) => T): Record<AssetTopic, T> {
  return { characters: valueOfTopic('characters'), scenes: valueOfTopic('scenes'), props: valueOfTopic('props') }
}

export function readingCheckpointId({ id, segment }: DecompositionChunk, chapterId: string): string {
  return `reading:${id}:${chapterId}${segment ? `:s${segment.index}` : ''}`
}

/** The chapters that a block of reading still lacks. */
export function unreadChapterIds({ chunks, units }: DecompositionJob, unitId: string): string[] {
  const chunk = chunks.find(({ id }) => id === unitId)
  return chunk?.chapterIds.filter((id) => units[readingCheckpointId(chunk, id)]?.status !== 'done') ?? []
}

/** To the project they are still unread, so that its next extraction takes them up. */
export function skippedChapterIds({ chunks, units }: DecompositionJob): Set<string> {
  const isSkipped = (chunk: DecompositionChunk) => (id: string) =>
    units[readingCheckpointId(chunk, id)]?.status === 'skipped'
  return new Set(chunks.flatMap((chunk) => chunk.chapterIds.filter(isSkipped(chunk))))
}

export function collectWrittenAssetIds(job: DecompositionJob): AssetIds {
  const refs = unitsOf(job).flatMap(({ outputRefs }) => outputRefs)
  return byTopic((topic) => [...new Set(refs.filter((ref) => ref.topic === topic).map(({ entityId }) => entityId))])
}
