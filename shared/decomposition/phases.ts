// Which units a phase has, and when a job leaves it.
import { stableId } from '../long-text-decomposition/stable-id'
import { nowIso } from '../values'
import type {
  AssetRegistry,
  AssetTopic,
  DecompositionJob,
  DecompositionUnit,
  JobChapter,
  JobHead,
  JobPhase,
} from './types'
import {
  COVERAGE_UNIT_ID,
  isSettled,
  REGISTRY_UNIT_ID,
  readingCheckpointId,
  selectedAssetTopics,
  TOPIC_LABEL,
  unitsOf,
} from './units'

const BATCH_SIZE: Record<AssetTopic, number> = { characters: 8, scenes: 6, props: 6 }

type UnitSeed = Pick<DecompositionUnit, 'id' | 'phase' | 'kind' | 'topic' | 'title' | 'managedBy' | 'entryIds'> & {
  dependencies?: string[]
}

/**
 * `dependencies` is taken out of the seed so that a seed without any still yields an empty list.
 */
function newUnit(job: JobHead, { dependencies = [], ...seed }: UnitSeed): DecompositionUnit {
  // Rests on the source's revision, the unit's id and its dependencies, in that order, so a unit
  // planned anew from the same inputs gets the same revision.
  const inputRevision = stableId('rev', job.source.revision, seed.id, ...dependencies)
  const fresh = { attempts: 0, outputRefs: [], receiptIds: [], updatedAt: nowIso() }
  return { ...seed, dependencies, inputRevision, status: 'pending', ...fresh }
}

/** Each chunk, followed by the checkpoints of its chapters. */
export function planReadingUnits(job: JobHead, chapters: readonly JobChapter[]): DecompositionUnit[] {
  const titles = new Map(chapters.map(({ id, title }) => [id, title]))
  // A chapter that was cut into pieces appears under each chunk that holds one, which is why the
  // checkpoint's id is made from both chunk and chapter. `managedBy` ties the checkpoint to its
  // chunk.
  return job.chunks
    .flatMap((chunk, index) => [
      { id: chunk.id, title: `阅读块 ${index + 1}（${chunk.chapterIds.length} 章）` },
      ...chunk.chapterIds.map((chapterId) => ({
        id: readingCheckpointId(chunk, chapterId),
        title: `阅读：${titles.get(chapterId) || chapterId}`,
        managedBy: chunk.id,
      })),
    ])
    .map((seed) => newUnit(job, { ...seed, phase: 'read', kind: 'reading' }))
}

const isRegistryDone = (job: DecompositionJob) => job.units[REGISTRY_UNIT_ID]?.status === 'done'
/**
 * Also true when there are no units, so a registry without usable entries doesn't hold up the job.
 * The batches must therefore be planned before this is asked, or the phase would seem complete at
 * once.
 */
const isIntegrationComplete = (job: DecompositionJob) => unitsOf(job, 'integrate').every(isSettled)

/**
 * Unlike integration, reading without any units isn't complete; a job whose reading hasn't been
 * planned yet must not move on to the registry.
 */
function isReadingComplete(job: DecompositionJob): boolean {
  const units = unitsOf(job, 'read')
  return units.length > 0 && units.every(isSettled)
}

/**
 * Ignored entries are dropped before the cut, so they take no place in a batch. 17 characters give
 * three batches of 8, 8 and 1; a topic without entries gives none.
 */
function batchSeeds(registry: AssetRegistry, topic: AssetTopic): UnitSeed[] {
  const ids = registry[topic].filter(({ ignored }) => !ignored).map(({ id }) => id)
  const size = BATCH_SIZE[topic]
  return Array.from({ length: Math.ceil(ids.length / size) }, (_, index) => {
    const entryIds = ids.slice(index * size, (index + 1) * size)
    return {
      id: `assets:${topic}:${index + 1}`,
      phase: 'integrate',
      kind: 'assets',
      topic,
      entryIds,
      title: `${TOPIC_LABEL[topic]}整合 · 第${index + 1}批（${entryIds.length}）`,
      dependencies: [REGISTRY_UNIT_ID],
    }
  })
}

/**
 * The registry comes as a function because it is read only once its unit is done and integration
 * has begun.
 */
function seedsOfPhase(job: DecompositionJob, readRegistry: () => AssetRegistry): UnitSeed[] {
  const { phase } = job
  const idsOf = (of: JobPhase) => unitsOf(job, of).map(({ id }) => id)
  if (phase === 'registry' && isReadingComplete(job)) {
    return [{ id: REGISTRY_UNIT_ID, phase, kind: 'registry', title: '名册与身份', dependencies: idsOf('read') }]
  }
  if (phase === 'integrate' && isRegistryDone(job)) {
    const registry = readRegistry()
    return selectedAssetTopics(job).flatMap((topic) => batchSeeds(registry, topic))
  }
  // Phases without units of their own end here, and so do `registry` and `integrate` while what
  // they wait for is unfinished. The units for reading come from `planReadingUnits`.
  if (phase !== 'finalize') return []
  // The registry unit isn't listed, but each batch already depends on it.
  const dependencies = [...idsOf('read'), ...idsOf('integrate')]
  return [{ id: COVERAGE_UNIT_ID, phase, kind: 'coverage', title: '覆盖校验', dependencies }]
}

/** The units that the job's phase still lacks. */
export function planPhaseUnits(job: DecompositionJob, readRegistry: () => AssetRegistry): DecompositionUnit[] {
  // Units that the job already has are passed over by id, so planning again adds no duplicates and
  // leaves their status and attempts alone.
  return seedsOfPhase(job, readRegistry)
    .filter(({ id }) => !job.units[id])
    .map((seed) => newUnit(job, seed))
}

/** The stop for the author at `registry_review` is held by those who advance the job. */
export function nextPhase(job: DecompositionJob): JobPhase {
  // Moves at most one step per call, and leaves the job where it is while the condition fails.
  const when = (condition: boolean, next: JobPhase) => (condition ? next : job.phase)
  switch (job.phase) {
    case 'prepare_target':
      return when(job.target.state === 'ready', 'read')
    case 'read':
      return when(isReadingComplete(job), 'registry')
    case 'registry':
      return when(isRegistryDone(job), 'registry_review')
    case 'registry_review':
      // The registry is normally done by the time a job gets here, so this condition alone doesn't
      // make it wait.
      return when(job.autoContinue || isRegistryDone(job), 'integrate')
    case 'integrate':
    case 'review':
      // Both phases share this answer: a job in `review` with an unsettled batch goes back to
      // `integrate`.
      return isIntegrationComplete(job) ? 'finalize' : 'integrate'
    default:
      // Reached from `finalize` and `done`: the job's own status decides here, not its units.
      return when(job.status === 'completed', 'done')
  }
}
