// When all faults are over: every studio settles its conflicts and publishes, until nobody has anything left to do.
import { isWritten } from '@shared/chapters/plan-text'
import type { CloudWorkspaceConflict } from '@shared/cloud-sync/conflicts'
import type { Random } from '../torture/random'
import { numberEpisodes } from './edits'
import type { Ledger } from './ledger'
import type { Machine } from './machines'
import { differences, type Work } from './records'

const MOST_TURNS = 8

async function syncNow(studio: Machine, { projectId }: Work) {
  const answer = await studio.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId })
  if (!answer.success) throw new Error(answer.error)
  const { pushed, errors, warnings, overview } = answer.result
  const project = overview.projects.find(({ localProjectId }) => localProjectId === projectId)
  return {
    pushed,
    revision: project?.cloudRevision,
    troubles: [...errors, ...warnings].map((each) => JSON.stringify(each)),
  }
}

/** Whoever takes a deletion over lets go of what he has of the chapter. */
function noteTaken(studio: Machine, { entries }: Ledger, { projectId, entityId }: CloudWorkspaceConflict): void {
  const entry = entries.find(({ projectId: owner, id }) => owner === projectId && id === entityId)
  const sql = `SELECT content FROM (SELECT project_id, id, content FROM chapters
    UNION ALL SELECT project_id, id, humanized_content FROM chapters
    UNION ALL SELECT project_id, chapter_id, content FROM chapter_versions) WHERE project_id = ? AND id = ?`
  const texts = studio.query<{ content: string }>(sql, projectId, entityId).map(({ content }) => content)
  if (entry) entry.versions = [...(entry.versions ?? []), ...texts]
}

/** In any order and way. Answers how many there were. */
export async function settleConflicts(
  studio: Machine,
  { projectId }: Work,
  random: Random,
  ledger: Ledger,
): Promise<number> {
  const answer = await studio.call('getWorkspaceCloudConflicts', { projectId })
  if (!answer.success) throw new Error(answer.error)
  for (const conflict of random.shuffle(answer.result)) {
    const { id, remoteDeleted, localPayload, remotePayload } = conflict
    // A blank text never takes the place of the team's.
    const isBlank = isWritten(remotePayload) && !isWritten(localPayload)
    const resolution = random.pick(isBlank ? (['copy', 'remote'] as const) : (['copy', 'local', 'remote'] as const))
    if (remoteDeleted && resolution === 'remote') noteTaken(studio, ledger, conflict)
    const settled = await studio.call('resolveWorkspaceCloudConflict', { conflictId: id, resolution })
    if (!settled.success) throw new Error(`A conflict cannot be settled with "${resolution}": ${settled.error}`)
  }
  return answer.result.length
}

/** Answers whether there was anything to publish. Episodes that `areNumbered` must be so without their authors. */
async function publish(studio: Machine, work: Work, areNumbered: boolean, isAgain = false): Promise<boolean> {
  const { projectId } = work
  if (!areNumbered) await numberEpisodes(studio, work)
  const preview = await studio.call('previewCanonicalChapterPublication', { projectId })
  if (!preview.success) throw new Error(preview.error)
  const { planHash, changes, orderChanged, volumesRenamed, canPublish, blockingIssues } = preview.result
  if (changes.length === 0 && !orderChanged && !volumesRenamed) return false
  // A teammate's episodes may have come in while these were numbered.
  if (!canPublish && !areNumbered && !isAgain) return publish(studio, work, areNumbered, true)
  if (!canPublish) throw new Error(`Not to be published: ${JSON.stringify(blockingIssues)}`)
  const published = await studio.call('publishCanonicalChapters', { projectId, expectedPlanHash: planHash })
  if (!published.success) throw new Error(published.error)
  return true
}

/** Answers what is still wrong at the end. */
export async function settle(
  studios: readonly Machine[],
  works: readonly Work[],
  random: Random,
  ledger: Ledger,
  { areNumbered = false } = {},
): Promise<string[]> {
  let open: string[] = []
  for (let turn = 0; turn < MOST_TURNS; turn++) {
    open = []
    for (const work of works) {
      const revisions = new Set<number | undefined>()
      for (const [author, studio] of random.shuffle([...studios.entries()])) {
        const { pushed, revision, troubles } = await syncNow(studio, work)
        revisions.add(revision)
        const note = (what: string) => open.push(`${work.projectId}, author ${author}: ${what}`)
        if (pushed > 0) note(`sent ${pushed} records in the last turn`)
        for (const trouble of troubles) note(trouble)
        if ((await settleConflicts(studio, work, random, ledger)) > 0) note('had conflicts in the last turn')
        if (work.ownerType === 'team' && (await publish(studio, work, areNumbered))) note('published in the last turn')
      }
      // A studio's own run may have sent something behind those that were asked before it.
      if (revisions.size > 1) open.push(`${work.projectId}: the cloud went on in the last turn`)
    }
    if (open.length === 0) break
  }
  const [first, ...others] = studios
  return [...open, ...works.flatMap((work) => others.flatMap((other) => differences(work, [first!, other])))]
}

/** Five more runs must send nothing. */
export async function noise(studios: readonly Machine[], works: readonly Work[]): Promise<string[]> {
  const faults: string[] = []
  for (const work of works) {
    const revisions = new Set<number | undefined>()
    for (let run = 0; run < 5; run++) {
      for (const studio of studios) {
        const { pushed, revision } = await syncNow(studio, work)
        revisions.add(revision)
        if (pushed > 0) faults.push(`${work.projectId}: run ${run + 1} of a quiet studio sent ${pushed} records`)
      }
    }
    if (revisions.size > 1) faults.push(`${work.projectId}: quiet studios moved the cloud over ${[...revisions]}`)
  }
  return faults
}
