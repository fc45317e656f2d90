// A team's chapters reach its cloud by hand only: one that the cloud has never had by itself, all others with the whole
// book. Neither takes the project's lock, since the publication waits for a run that does.
import { failureText } from '@main/channels/envelope'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import {
  assertSyncActive,
  requiresExplicitCanonicalChapterSync,
  type WorkspaceCloudProjectBinding,
} from '@shared/cloud-sync/binding'
import type { CanonicalChapterSyncStatus } from '@shared/cloud-sync/chapter-status'
import { WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION } from '@shared/cloud-sync/contract'
import { payloadRecord, type WorkspaceCloudEntity, type WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import type { CanonicalChapterPublicationResult } from '@shared/cloud-sync/publication'
import type { CloudWorkspaceProjectChanges, PatchRequest } from '@shared/cloud-sync/wire'
import { isConflictCopy } from '@shared/text/title-marks'
import { asText, finiteNumber, nowIso } from '@shared/values'
import { fetchAllCloudWorkspaceProjectChanges } from '../all-changes'
import type { CloudSyncContext } from '../context'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { noteListOrderOfCloud, readListOrder } from '../entities/list-order'
import { cloudEntityToPatch } from '../entities/model'
import { isTeamDrama } from '../pull/episode-items'
import { pullCloudChangesForBoundProject } from '../pull/pull'
import {
  areArrangedAlike,
  assertFitsNumbersOfTeam,
  isTeamMiscounted,
  type Numbering,
  pagePatchOfNumbers,
  readNumbering,
  settlePublishedNumbers,
} from '../pull/settled-numbers'
import { acceptedEntities, reportedConflicts } from '../run/answers'
import { inWorkspacePatchBatches } from '../run/batches'
import { readPublishedWorkspaceCloudChapterIds, readWorkspaceCloudProjectBinding } from '../state/binding'
import {
  closePublishedConflicts,
  readOpenCloudWorkspaceConflicts,
  recordCloudWorkspaceConflicts,
} from '../state/conflicts'
import { isUneditedSinceSync, readSyncRow, settleDirtyEntities } from '../state/dirty'
import { cloudWorkspaceOutboxChangesToEntities } from '../state/outbox'
import { notePublishedText } from '../state/own-texts'
import { forgetSent, noteSent } from '../state/sent'
import { markProjectPushed } from '../state/settled'
import {
  buildCanonicalChapterPublicationPlan,
  type CanonicalChapterPublicationPlan,
  canonicalChapterPublicationOperationId,
} from './plan'
import { sendCanonicalChapter } from './send-chapter'
import { emitCanonicalChapterSyncStatus, hasOpenChapterConflict, readCanonicalChapterSyncStatus } from './status'
import { isCountedOtherwise, readVolumeTitlesToSend } from './volume-titles'

/**
 * How long publishPlan lets context.flush work before it refuses: 30 seconds.
 */
const FLUSH_LIMIT_MS = 30_000
/**
 * Bounds the follow-up after a publication: at most three further sends of numbers, so that two
 * machines answering each other's numbers cannot go on for ever.
 */
const MOST_TURNS = 3

/**
 * The side of this machine in the comparison. planOf takes it as it was read, so later edits of
 * chapters do not show in it.
 */
interface LocalBook {
  projectKind: string
  /** In the order of the book. */
  localChapters: WorkspaceCloudEntity[]
}

/**
 * Everything that one send needs, read in one go after the pull. sendPlan works from this snapshot
 * and not from the tables, so that what is sent is what the plan was made from.
 */
interface PreparedPublication extends LocalBook {
  /** What the team has so far, by id. */
  teamChapters: ReadonlyMap<string, unknown>
  binding: WorkspaceCloudProjectBinding
  /**
   * Its summary carries the warnings added here, while planHash is still the one that the plan was
   * built with.
   */
  plan: CanonicalChapterPublicationPlan
  /** How the episodes are counted here. */
  numbering: Numbering
}

const titleOf = (chapter: WorkspaceCloudEntity) => asText(payloadRecord(chapter)?.title)
const isChapter = ({ entityType }: WorkspaceCloudEntity) => entityType === 'chapter'

/**
 * Their hashes are in the sync state then, so that the cloud's answer cleans what was not edited meanwhile. What the author
 * has kept of chapters that the team has deleted is no part of the team's book.
 */
function readLocalBook(db: SqliteDatabase, projectId: string) {
  // Asked first, so that a project without a row fails before anything in the sync state is
  // settled.
  const row = statement(db, 'SELECT project_kind FROM projects WHERE id = ?').get(projectId)
  if (!row) throw new Error('当前项目不存在或尚未完成本地保存')
  // Has to come before the entities are built: the hashes noted here are what a later answer is
  // held against.
  settleDirtyEntities(db, projectId, ({ entityType }) => entityType === 'chapter')
  const { chapters = [] } = readListOrder(db, projectId)
  const records = chapters.map((entityId) => ({ entityType: 'chapter', entityId }))
  // A book without chapters gives an empty list, and the builder is not asked at all.
  const all = records.length > 0 ? buildWorkspaceCloudEntities(db, projectId, { records }) : []
  const published = readPublishedWorkspaceCloudChapterIds(db, projectId)
  // The mark in the title alone does not keep a chapter back. One that has the mark but is already
  // published stays part of the book; only an unpublished one counts as a copy and is held here.
  const copies = all.filter(
    (chapter) => isConflictCopy({ title: titleOf(chapter) }) && !published.has(chapter.entityId),
  )
  const localChapters = all.filter((chapter) => !copies.includes(chapter))
  return { projectKind: cellText(row.project_kind), localChapters, copies }
}

/** A chapter that is neither here nor was deleted here could not be taken in. It is not this machine's to delete. */
function withoutUnknownChapters(
  db: SqliteDatabase,
  projectId: string,
  { localChapters }: LocalBook,
  entities: readonly WorkspaceCloudEntity[],
): WorkspaceCloudEntity[] {
  // Say the cloud has A, B and C, this machine has A, and B was deleted here. A stays because it
  // is local, B because its sync row says deleted, and C is left out, so the plan does not see it.
  // A chapter that the cloud itself marks as deleted stays in any case, and entities of other
  // types are dropped.
  const local = new Set(localChapters.map(({ entityId }) => entityId))
  return entities.filter(
    (entity) =>
      entity.entityType === 'chapter' &&
      (entity.deleted || local.has(entity.entityId) || readSyncRow(db, projectId, entity)?.deleted),
  )
}

/**
 * Used before sending, to find what differs, and again afterwards with a fresh read of the cloud,
 * to find what is left. Both must go through here to be comparable.
 */
function planOf(
  db: SqliteDatabase,
  { localProjectId: projectId, cloudProjectId }: WorkspaceCloudProjectBinding,
  book: LocalBook,
  remote: CloudWorkspaceProjectChanges,
): CanonicalChapterPublicationPlan {
  const project = remote.projects.find((entry) => entry.cloudProjectId === cloudProjectId)
  // An older cloud keeps no names, and the same ones would be news for ever.
  const volumeTitles = project?.volumeTitles && readVolumeTitlesToSend(db, projectId, book.localChapters)
  // The higher of the two revisions is the base: with the project at 40 and nextRevision at 42 it
  // is 42. Without an entry for the project its revision counts as 0 and its order as empty.
  return buildCanonicalChapterPublicationPlan({
    projectId,
    cloudProjectId,
    ...book,
    remoteEntities: withoutUnknownChapters(db, projectId, book, remote.entities),
    remoteOrder: project?.listOrder?.chapters ?? [],
    volumeTitles,
    baseRevision: Math.max(project?.revision ?? 0, remote.nextRevision),
  })
}

/** What the user must know of before the text here takes the place of a teammate's. */
function conflictWarnings(
  db: SqliteDatabase,
  projectId: string,
  { summary }: CanonicalChapterPublicationPlan,
): string[] {
  const open = new Map(readOpenCloudWorkspaceConflicts(db, projectId).map((conflict) => [conflict.entityId, conflict]))
  // Only chapters that the plan changes are looked up, so a conflict elsewhere in the project
  // gives no warning here.
  return summary.changes.flatMap(({ chapterId, title }) => {
    // Asked before the general case, because a conflict over a deleted chapter is in the map too
    // and would otherwise get the wrong text.
    if (open.get(chapterId)?.remoteDeleted) return `“${title}”已由队友从团队云删除，发布后会重新加入`
    return open.has(chapterId) ? `“${title}”与团队云正文存在版本冲突，发布后以本机为准` : []
  })
}

/**
 * The whole book goes in two steps: prepareCanonicalChapterPublication shows a plan, and
 * publishCanonicalChapters makes it anew, compares the hashes and sends it in chunks. A single
 * chapter goes through syncCanonicalChapterNow and uploadChapter. The two sets below are the only
 * guard against doubled work and live in this closure, so they hold only among callers that share
 * one instance.
 */
export function createCanonicalPublication(context: CloudSyncContext) {
  const { channels, client, guards, schedule, workspace } = context
  const canonicalChapterBatchSyncingProjects = new Set<string>()
  const canonicalChapterSyncing = new Set<string>()
  // As JSON, the pair cannot run together: "a-b" with "c" and "a" with "b-c" give different keys,
  // which a plain separator would not ensure.
  const canonicalChapterSyncKey = (projectId: string, chapterId: string) => JSON.stringify([projectId, chapterId])

  // Gives the binding only after the right to write and the contract with the cloud have been
  // checked. The refusal is the text of the error when the project is not bound, or is bound in a
  // way that needs no explicit publication.
  async function readTeamBinding(db: SqliteDatabase, projectId: string, refusal: string, forceRefresh = false) {
    await guards.assertCanWriteCanonicalChapter(db, projectId, { forceRefresh })
    await client.assertCloudWorkspaceSyncContractCompatible()
    const binding = readWorkspaceCloudProjectBinding(db, projectId)
    if (!binding || !requiresExplicitCanonicalChapterSync(binding)) throw new Error(refusal)
    assertSyncActive(binding)
    return binding
  }

  // From revision 0, as the plan compares whole books and not just what is new since the last
  // pull.
  const readCloudProject = ({ cloudProjectId }: WorkspaceCloudProjectBinding) =>
    fetchAllCloudWorkspaceProjectChanges(client, { cloudProjectId, ownerType: 'team', sinceRevision: 0, cursor: '' })

  async function prepareCanonicalChapterPublication(projectId: string): Promise<PreparedPublication> {
    const db = await workspace.ensureWorkspaceDb()
    const binding = await readTeamBinding(db, projectId, '当前项目不是已绑定的团队正式正文', true)
    const remote = await readCloudProject(binding)
    // Without the project in the answer, planOf would take the team's book for empty and
    // everything here for new.
    if (!remote.projects.some(({ cloudProjectId }) => cloudProjectId === binding.cloudProjectId)) {
      throw new Error('团队云没有返回目标项目，已停止正式正文发布')
    }
    // Otherwise what teammates have written since would count as a difference, to be undone.
    await pullCloudChangesForBoundProject(context, binding.cloudProjectId, { prefetchedProjects: remote })
    // Reads the local book only after the pull, and compares it with the same remote answer that
    // was pulled, so both sides rest on one state of the cloud.
    return workspace.inTurn((db) => {
      const { copies, ...book } = readLocalBook(db, projectId)
      const plan = planOf(db, binding, book, remote)
      // Copies are no error and do not stop the publication; the user is only told that they stay
      // here.
      const stays = copies.map((copy) => `“${titleOf(copy)}”只留在本机，去掉标题里的“（冲突副本）”后才会发布`)
      const warnings = [...plan.summary.warnings, ...conflictWarnings(db, projectId, plan), ...stays]
      // Kept from before the send, because sendChunk hands each former text to notePublishedText
      // along with the one that replaces it.
      const teamChapters = new Map(
        remote.entities.filter(isChapter).map(({ entityId, payload }) => [entityId, payload]),
      )
      const numbering = readNumbering(db, projectId)
      return { ...book, binding, teamChapters, numbering, plan: { ...plan, summary: { ...plan.summary, warnings } } }
    })
  }

  // Sends one chunk and notes the answer. What the cloud accepts is marked as pushed, what it
  // reports as a conflict is recorded, and one answer may hold both.
  async function sendChunk(
    { binding, plan, teamChapters }: PreparedPublication,
    chunkIndex: number,
    changes: WorkspaceEntityChange[],
    beside: Pick<PatchRequest, 'listOrder' | 'volumeTitles'>,
  ) {
    const { localProjectId: projectId, cloudProjectId } = binding
    const { planHash, baseRevision } = plan.summary
    const db = await workspace.ensureWorkspaceDb()
    // Noted before the request leaves. If the request throws, forgetSent below is not reached and
    // the note stays, as nobody knows then whether the cloud took the chunk.
    noteSent(db, projectId, changes)
    const answer = await client.pushCloudWorkspaceProjectPatch(cloudProjectId, {
      schemaVersion: WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION,
      baseRevision,
      operationId: canonicalChapterPublicationOperationId({ planHash, baseRevision, chunkIndex, changes }),
      changes,
      ...beside,
      clientTime: nowIso(),
      ownerType: 'team',
      writeScope: 'canonical-chapter',
    })
    const accepted = acceptedEntities(answer, cloudWorkspaceOutboxChangesToEntities(projectId, changes))
    const conflicts = reportedConflicts(answer, projectId)
    // In one transaction, so that the note of what was sent does not go without the result being
    // stored.
    inTransaction(db, () => {
      forgetSent(db, projectId, changes)
      // Nothing may be accepted, as when the chunk carries only the order or every chapter is in
      // conflict. Then no revision is marked as pushed.
      if (accepted.length > 0) {
        const revision = finiteNumber(answer.revision) ?? 0
        const push = { localProjectId: projectId, cloudProjectId, revision, cursor: asText(answer.cursor) }
        markProjectPushed(db, { ...push, syncedEntities: accepted })
        closePublishedConflicts(db, projectId, accepted)
        for (const { entityId, payload } of accepted)
          notePublishedText(db, projectId, entityId, { chapter: payload, former: teamChapters.get(entityId) })
      }
      // Only the last chunk brings an order, so the cloud's order is noted here once per
      // publication.
      if (beside.listOrder) noteListOrderOfCloud(db, projectId, beside.listOrder)
      recordCloudWorkspaceConflicts(db, conflicts)
    })
    return { accepted, isRebased: conflicts.length > 0 }
  }

  /** Every chunk is based on what was read for the plan: a later revision could hide a change that nobody here has seen. */
  async function sendPlan(prepared: PreparedPublication) {
    const { entities, summary, volumeTitles } = prepared.plan
    const chunks = inWorkspacePatchBatches(entities.map((entity) => cloudEntityToPatch(entity)))
    // The order and the volume names travel with a chunk. When they are all that has changed, an
    // empty one is made to carry them; when nothing has changed, no request goes out.
    if (chunks.length === 0 && (summary.orderChanged || summary.volumesRenamed)) chunks.push([])
    // Conflict copies are not in localChapters, so the team's order does not name them.
    const listOrder = { chapters: prepared.localChapters.map(({ entityId }) => entityId) }
    const closing = { listOrder, ...(volumeTitles && { volumeTitles }) }
    const sent = { publishedCount: 0, deletedCount: 0, isRebased: false }
    // One after the other, so that the counts in the error are those of confirmed chunks. A
    // conflict in one chunk does not stop the next; an exception does, and what was confirmed
    // before it stays in the cloud.
    for (const [index, changes] of chunks.entries()) {
      try {
        // The order goes last, when the cloud has every chapter that it names.
        const beside = index === chunks.length - 1 ? closing : {}
        const { accepted, isRebased } = await sendChunk(prepared, index, changes, beside)
        // Deletions are accepted entities too. Of 10 accepted with 2 deleted, 2 go to deletedCount
        // and 8 to publishedCount.
        const deletedCount = accepted.filter(({ deleted }) => deleted).length
        sent.deletedCount += deletedCount
        sent.publishedCount += accepted.length - deletedCount
        sent.isRebased ||= isRebased
      } catch (cause) {
        throw new Error(
          `${failureText(cause, '网络结果未知')}。客户端此前已确认新增/更新 ${sent.publishedCount} 集、清理 ${sent.deletedCount} 集；` +
            '本批结果未知，请重新点击“更新全部团队版”，系统会核对云端后只重试剩余差异',
          { cause },
        )
      }
    }
    return sent
  }

  /** Two who publish in the same moment may leave two episodes of one number. Answers whether the team must hear of others. */
  async function countWithTeammates(projectId: string, published: Numbering): Promise<boolean> {
    // Numbers are settled first, and only then is the team's count compared, so the answer is
    // about the book as it stands after settling. A project that is no team drama changes nothing
    // and has no news.
    const { isNews } = await workspace.writeRecords((db) => {
      if (!isTeamDrama(db, projectId)) return { isNews: false, patches: [] }
      const moved = settlePublishedNumbers(db, projectId, published)
      const isNews = isTeamMiscounted(db, projectId, published)
      return { isNews, patches: pagePatchOfNumbers(db, projectId, moved) }
    })
    return isNews
  }

  /** Nothing else than numbers goes without the author's word. Answers what the team has then. */
  async function publishNumbers(projectId: string, published: Numbering): Promise<PreparedPublication | undefined> {
    const db = await workspace.ensureWorkspaceDb()
    // Prepared afresh, as the settling of numbers may have changed chapters since the last send.
    const prepared = await prepareCanonicalChapterPublication(projectId)
    const { entities, summary, volumeTitles = {} } = prepared.plan
    // A deletion, or a chapter edited since its last sync, is more than a number and needs the
    // author's confirmation.
    const isNumber = (entity: WorkspaceCloudEntity) => !entity.deleted && isUneditedSinceSync(db, entity)
    const groups = new Map(published.outlineVolumes.map(({ id, title }) => [id, title]))
    // A volume's title passes when it is the one last published or when isCountedOtherwise accepts
    // the difference. A single title that fails both stops the follow-up.
    const isRange = ([id, title]: [string, string]) =>
      title === groups.get(id) || isCountedOtherwise(title, groups.get(id))
    const isOnlyCounted =
      entities.every(isNumber) &&
      areArrangedAlike(published, prepared.numbering) &&
      Object.entries(volumeTitles).every(isRange)
    // Undefined sends nothing and ends the loop in publishPlan, which then reports what is left
    // open.
    if (!summary.canPublish || !isOnlyCounted) return undefined
    await sendPlan(prepared)
    return prepared
  }

  // Failures up to the end of sendPlan reject. Afterwards the chapters are already with the team,
  // so differences found by the check go into the issues of the result instead.
  async function publishPlan(projectId: string, expectedPlanHash: string): Promise<CanonicalChapterPublicationResult> {
    if (!(await context.flush(projectId, FLUSH_LIMIT_MS))) {
      throw new Error('当前项目仍有图片或普通资料同步未完成，已安全停止正文发布；请稍后重试')
    }
    const prepared = await prepareCanonicalChapterPublication(projectId)
    const { binding, plan } = prepared
    // The plan was made anew just now. Another hash means that what the user saw is no longer what
    // would be sent, and nothing has been sent yet.
    if (plan.summary.planHash !== expectedPlanHash) {
      throw new Error('确认后本机正文或团队云正文发生了变化，请重新查看发布差异后再确认')
    }
    if (!plan.summary.canPublish) throw new Error(plan.summary.blockingIssues.map(({ message }) => message).join('；'))
    const db = await workspace.ensureWorkspaceDb()
    // Asked again right before the first chunk, since the preparation has read and pulled over the
    // network in between.
    await guards.assertCanWriteCanonicalChapter(db, projectId, { forceRefresh: true })
    const { isRebased, ...counts } = await sendPlan(prepared)

    // A set, because several turns may fail in the same way and the user should read it once.
    const issues = new Set<string>()
    // Reads the cloud again and pulls that same answer. A failed pull becomes an issue and the
    // remote state is still returned, so the comparison goes on without it.
    async function takeBack(): Promise<CloudWorkspaceProjectChanges> {
      const remote = await readCloudProject(binding)
      await pullCloudChangesForBoundProject(context, binding.cloudProjectId, { prefetchedProjects: remote }).catch(
        (error) => issues.add(`正式正文已提交，但本机回拉确认失败：${failureText(error, '未知错误')}`),
      )
      return remote
    }
    let published = prepared
    let remote = await takeBack()
    let isDone = false
    // While teammates publish, too, their numbers may change again.
    for (let turn = 0; turn < MOST_TURNS; turn++) {
      const isNews = await countWithTeammates(projectId, published.numbering)
      // Done needs both: no number that the team must still hear of, and no chapter that differs
      // from the cloud.
      isDone = !isNews && planOf(db, binding, published, remote).entities.length === 0
      // A failed follow-up must not turn the finished publication into an error. It ends the loop
      // with isDone false, and one of the issues below tells the user.
      const followed = isDone ? undefined : await publishNumbers(projectId, published.numbering).catch(() => undefined)
      if (!followed) break
      published = followed
      // The next turn judges this new state. After the third turn there is none, so isDone stays
      // false even if the last send went well.
      remote = await takeBack()
    }
    // Held against the chapters as last prepared, so what the author has typed since does not
    // count as a remainder.
    const rest = planOf(db, binding, published, remote)
    const remainingChangeCount = rest.entities.length
    if (remainingChangeCount > 0) {
      issues.add(`云端复核后仍有 ${remainingChangeCount} 集未与本机正式正文一致，可安全重试本次发布`)
    } else if (!isDone) {
      issues.add('队友同时更新了分集，集号随之改变；请重新查看发布差异，再更新一次')
    }
    // Conflicts during the send do not matter any more once the check has found nothing left to
    // do.
    if (isRebased && !isDone) {
      issues.add('发布期间团队版发生更新，已自动刷新远端基线；未提交分集可重新执行“更新全部团队版”')
    }
    // For every chapter of the book and not just the changed ones.
    for (const { entityId } of prepared.localChapters) emitCanonicalChapterSyncStatus(channels, db, projectId, entityId)
    return {
      projectId,
      cloudProjectId: binding.cloudProjectId,
      planHash: plan.summary.planHash,
      ...counts,
      conflictCount: 0,
      verified: remainingChangeCount === 0 && rest.summary.canPublish && isDone,
      finalRemoteChapterCount: rest.summary.remoteChapterCount,
      finalRemoteWordCount: rest.summary.remoteWordCount,
      remainingChangeCount,
      issues: [...issues],
    }
  }

  // Answers the error to show, or an empty text when there is none to show. That is also the
  // answer when nothing was sent, because of an open conflict or because the cloud already has the
  // chapter.
  async function uploadChapter(db: SqliteDatabase, projectId: string, chapterId: string): Promise<string> {
    const binding = await readTeamBinding(db, projectId, '当前正文不是已绑定的团队正式正文')
    // Before the checks below, which read conflicts, chapters and sync rows that a pull can
    // change.
    await pullCloudChangesForBoundProject(context, binding.cloudProjectId)
    if (hasOpenChapterConflict(db, projectId, chapterId)) return ''
    const isStored = await workspace.inTurn((db) =>
      statement(db, 'SELECT 1 FROM chapters WHERE project_id = ? AND id = ?').get(projectId, chapterId),
    )
    if (!isStored) throw new Error('当前章节不存在或尚未完成本地保存')
    // The cloud has one: only the publication of the book changes it.
    if (readSyncRow(db, projectId, { entityType: 'chapter', entityId: chapterId })?.lastRemoteHash.trim()) return ''
    // After the check for a chapter that the cloud has, so it concerns only new ones, and before
    // the send, so a number that does not fit keeps the chapter here.
    assertFitsNumbersOfTeam(db, projectId, chapterId)
    const conflicts = await sendCanonicalChapter(context, projectId, chapterId)
    return conflicts.length > 0 ? '云端作品已有另一台机器的修改，请先确认同步版本后再推送。' : ''
  }

  return {
    isSyncing: (projectId: string, chapterId: string) =>
      canonicalChapterSyncing.has(canonicalChapterSyncKey(projectId, chapterId)),

    prepareCanonicalChapterPublication,

    /** Publishes exactly the plan that the user has confirmed, or nothing. */
    async publishCanonicalChapters(
      projectId: string,
      expectedPlanHash: string,
    ): Promise<CanonicalChapterPublicationResult> {
      // Refuses rather than waits: a second publication would work from a plan that the first is
      // just making obsolete.
      if (canonicalChapterBatchSyncingProjects.has(projectId)) {
        throw new Error('当前项目的整本团队正文正在发布，请等待完成')
      }
      canonicalChapterBatchSyncingProjects.add(projectId)
      try {
        return await publishPlan(projectId, expectedPlanHash)
      } finally {
        canonicalChapterBatchSyncingProjects.delete(projectId)
        // Runs after success and failure alike, once the project is free again.
        schedule({ reason: 'continue-after-canonical-publication', projectId, immediate: true })
      }
    },

    /** Never fails: what went wrong is in the status. */
    async syncCanonicalChapterNow(projectId: string, chapterId: string): Promise<CanonicalChapterSyncStatus> {
      const db = await workspace.ensureWorkspaceDb()
      const emit = (options?: { syncing?: boolean; error?: string }) =>
        emitCanonicalChapterSyncStatus(channels, db, projectId, chapterId, options)
      if (canonicalChapterBatchSyncingProjects.has(projectId)) {
        return emit({ error: '整本团队正文正在发布，请等待完成' })
      }
      const key = canonicalChapterSyncKey(projectId, chapterId)
      // Only reads the status. The call that is already running emits the outcome when it ends.
      if (canonicalChapterSyncing.has(key)) {
        return readCanonicalChapterSyncStatus(db, projectId, chapterId, { syncing: true })
      }
      canonicalChapterSyncing.add(key)
      emit({ syncing: true })
      try {
        // A failure becomes text here, so that the status is emitted in either case.
        const error = await uploadChapter(db, projectId, chapterId).catch((failure) =>
          failureText(failure, '团队正式正文同步失败'),
        )
        return emit({ error })
      } finally {
        // Released before the next run is scheduled, so that isSyncing no longer reports this
        // chapter as busy to it.
        canonicalChapterSyncing.delete(key)
        schedule({ reason: 'continue-after-canonical-chapter', projectId, immediate: true })
      }
    },
  }
}
