// Decides for each record of the cloud what becomes of it and of the local one. The local side is read from the database,
// so what pages have published must be written first.
import { randomUUID } from 'node:crypto'
import { DELETED_PAYLOAD_HASH, hashPayload } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceStepList } from '@main/workspace/steps'
import { applyChange } from '@shared/changes/apply-change'
import { isEdited } from '@shared/changes/fields'
import type { ContestedField } from '@shared/changes/types'
import { carryHeading } from '@shared/chapters/heading'
import { isWritten } from '@shared/chapters/plan-text'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import type { WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import {
  entityKey,
  isAutomaticTeamGraphParentEntityType,
  isTeamExplicitFormalTextEntityType,
  leavesSyncMark,
} from '@shared/cloud-sync/entity-types'
import type { CloudReportedConflict } from '@shared/cloud-sync/wire'
import type { WorkspaceImageOperation } from '@shared/images/list-operations'
import { withWaitingImageOperation, workspaceEntityImagePaths } from '@shared/images/payload-images'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { conflictCopyTitle, humanizedTitle } from '@shared/text/title-marks'
import { asRecord, asText, type UnknownRecord } from '@shared/values'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { readChapterBelongings } from '../entities/chapter-belongings'
import { entitiesSemanticallyMatch, semanticHashOf } from '../entities/model'
import { ownersOf, readTiesOf } from '../entities/rows'
import { readDurableWorkspaceImageOperations } from '../images/operations'
import { readAgreedPayload } from '../state/agreed'
import { readOpenCloudWorkspaceConflicts } from '../state/conflicts'
import { isUnchangedSinceSync, isUneditedSinceSync, readSyncRow, type SyncRow } from '../state/dirty'
import { readActiveCloudWorkspaceOutboxOperation } from '../state/outbox'
import { CHAPTER_TEXTS, type ChapterText, findReplacedOwnTexts, isOtherPlot, losesOwnPlot } from '../state/own-texts'
import { readSent } from '../state/sent'
import { isTeamDrama } from './episode-items'
import type { MakerOfChapter } from './maker'
import type { PullNews } from './news'
import { underFormerTitle, underOneTitle } from './one-title'
import type { ReplacedRecord } from './replaced-record'
import { withoutDeletedVoices, withUnsentVoices } from './unsent-voices'

/** Their text is kept otherwise: see `keepReplacedTexts`. */
const KEPT_AS_TEXTS = ['chapter', 'chapter_parallel_document']
/** The cloud's deletion of a file stands, and the one of the project never reaches this machine's copy. */
const NEVER_KEPT = ['asset', 'project']
/** They are decided about first, since others share their fate. */
const WITH_BELONGINGS = ['chapter', 'character', 'organization']

export interface MergeConflict extends CloudReportedConflict {
  projectId: string
  remotePayloadHash: string
  /** The user decides; until then the local side stays. Otherwise the cloud's side is being written. */
  isOpen: boolean
}

export interface BoundCloudPullMerge {
  /** The records to write. */
  incoming: WorkspaceCloudEntity[]
  /** For the marks alone, since the local records stay as they are. Each has the cloud's hash as `remotePayloadHash`. */
  standing: WorkspaceCloudEntity[]
  /** Those of them that are the cloud's side of a draft. */
  preserveLocalDirtyEntityKeys: Set<string>
  /** The cloud's records with a local change on top. */
  keepLocalDirtyEntityKeys: Set<string>
  conflicts: MergeConflict[]
  /** Sent from here, without an answer so far. The cloud has them. */
  confirmed: WorkspaceCloudEntity[]
  /** What was written here in fields that the cloud's records overwrite, unless it is kept as a text. */
  replaced: ReplacedRecord[]
  /** Chapters that the team has deleted, and whose text was published from here: they stay as copies. */
  keptChapterIds: string[]
  news: PullNews[]
}

export interface MergeSources {
  binding: WorkspaceCloudProjectBinding
  /** Localized, each with the cloud's own hash as `remotePayloadHash`. */
  remote: readonly WorkspaceCloudEntity[]
  /** Up to here the answer tells of the cloud. */
  revision: number
  isAwaited: WorkspaceStepList['isAwaited']
  /** Chapters with work on this machine that lies outside of their records. */
  workedChapterIds: readonly string[]
  /** Who has changed the team's chapters, where it is known. */
  makerOf?: MakerOfChapter | undefined
}

function withImageOperation(entity: WorkspaceCloudEntity, imageOperation: WorkspaceImageOperation) {
  const payload = withWaitingImageOperation(entity.entityType, entity.payload, imageOperation)
  return { ...entity, payload, payloadHash: hashPayload(payload), imageOperation }
}

/** The chapter as the notice of one of its texts names it. */
function namedBy(text: ChapterText, payload: unknown) {
  const chapter = asRecord(payload)
  return text === 'content' ? chapter : { ...chapter, title: humanizedTitle(asText(chapter.title)) }
}

/**
 * The de-AI text comes from one side, and was made from what that side says. A plot that the other side has changed while the
 * script was written was made from no text: it has its own mark.
 */
function withSources(chapter: UnknownRecord, sides: readonly UnknownRecord[]): UnknownRecord {
  const side = sides.find(({ humanizedContent }) => humanizedContent && humanizedContent === chapter.humanizedContent)
  const [one, other] = isWritten(chapter) ? sides.filter(isWritten) : []
  return {
    ...chapter,
    ...(side && { humanizedFrom: side.humanizedFrom ?? side.content }),
    ...(one && !other && isOtherPlot(one, chapter) && { summarySource: sourceMarkOf(asText(chapter.summary)) }),
  }
}

/** Whether the plot was changed while somebody wrote the script, or is by now, with the script as it was. */
function isReplanned(next: UnknownRecord, held: UnknownRecord): boolean {
  const { summary, summarySource, content, title } = next
  if (summarySource) return summarySource === sourceMarkOf(asText(summary)) && summarySource !== held.summarySource
  // Under another number its scenes have other heads.
  const script = carryHeading(asText(held.content), asText(held.title), asText(title))
  return isWritten(next) && [held.content, script].includes(content) && isOtherPlot(held, next)
}

/** In which volume a chapter lies, with its place in the plan. The team's stands, as in the order of the chapters. */
const isVolume = ({ path: [field = ''] }: ContestedField) => ['volumeId', 'outlineItemId'].includes(field)

export function mergeBoundCloudWorkspaceProject(db: SqliteDatabase, sources: MergeSources): BoundCloudPullMerge {
  const { binding, remote, revision, isAwaited, workedChapterIds, makerOf } = sources
  const { localProjectId: projectId, ownerType } = binding
  const built = buildWorkspaceCloudEntities(db, projectId, { records: remote })
  const localRecords = new Map(built.map((entity) => [entityKey(entity), entity]))
  const imageOperations = readDurableWorkspaceImageOperations(db, projectId)
  const outbox = readActiveCloudWorkspaceOutboxOperation(db, projectId)
  const sent = new Map(outbox?.changes.map((change) => [entityKey(change), change.payloadHash]))
  const wasSent = readSent(db, projectId)
  const isCounted = isTeamDrama(db, projectId)

  const undecided = readOpenCloudWorkspaceConflicts(db, projectId)
  /** What belongs to the records that stay here though the cloud has deleted them. */
  const staying = new Set(
    undecided
      .filter(({ entityType, remoteDeleted }) => entityType === 'chapter' && remoteDeleted)
      .flatMap(({ entityId }) => readChapterBelongings(db, projectId, entityId).map(entityKey)),
  )

  /** Chapters, characters and organisations that were deleted here. What went with them comes back with them. */
  const returned = new Set<string>()

  const merge: BoundCloudPullMerge = {
    incoming: [],
    standing: [],
    preserveLocalDirtyEntityKeys: new Set(),
    keepLocalDirtyEntityKeys: new Set(),
    conflicts: [],
    confirmed: [],
    replaced: [],
    keptChapterIds: [],
    news: [],
  }

  const isUnchanged = (entity: WorkspaceCloudEntity, row = readSyncRow(db, projectId, entity)) =>
    isUnchangedSinceSync(row, semanticHashOf(entity))

  /** A deleted chapter takes its documents with it, and the way to its board on the canvas. */
  function wouldTakeWork(chapter: WorkspaceCloudEntity): boolean {
    if (!isUneditedSinceSync(db, chapter) || workedChapterIds.includes(chapter.entityId)) return true
    const belongings = readChapterBelongings(db, projectId, chapter.entityId)
    const records = belongings.filter(({ entityType }) => entityType === 'chapter_parallel_document')
    return buildWorkspaceCloudEntities(db, projectId, { records }).some((document) => !isUnchanged(document))
  }

  function noteConflict(entity: WorkspaceCloudEntity, local: WorkspaceCloudEntity | undefined, isOpen: boolean): void {
    const { entityType, entityId, payload, deleted, payloadHash, remotePayloadHash = payloadHash } = entity
    merge.conflicts.push({
      conflictId: `local-${randomUUID()}`,
      projectId,
      entityType,
      entityId,
      baseRevision: binding.cloudRevision,
      localPayload: local?.payload ?? null,
      remotePayload: payload,
      localDeleted: local?.deleted ?? true,
      remoteDeleted: deleted,
      remotePayloadHash,
      isOpen,
    })
  }

  function keepDraft(entity: WorkspaceCloudEntity): void {
    merge.preserveLocalDirtyEntityKeys.add(entityKey(entity))
    merge.standing.push(entity)
    if (entity.deleted && entity.entityType === 'chapter')
      for (const belonging of readChapterBelongings(db, projectId, entity.entityId)) staying.add(entityKey(belonging))
  }

  /** Nobody's words or new pictures go with a card that somebody else deletes. */
  function hasUnsentWork(local: WorkspaceCloudEntity, row: SyncRow | undefined): boolean {
    const { entityType, payload } = local
    if (NEVER_KEPT.includes(entityType)) return false
    const agreed = readAgreedPayload(db, local, [payload])
    const known = workspaceEntityImagePaths(entityType, agreed)
    const operation = imageOperations.get(entityKey(local))
    if (operation?.images.some((image) => !known.includes(image))) return true
    if (!agreed) return Boolean(row?.lastRemoteHash)
    return isEdited(agreed, payload)
  }

  function keepOwn({ remotePayloadHash }: WorkspaceCloudEntity, own: WorkspaceCloudEntity): void {
    merge.keepLocalDirtyEntityKeys.add(entityKey(own))
    merge.standing.push({ ...own, remotePayloadHash })
  }

  function keepDeleted(entity: WorkspaceCloudEntity, local: WorkspaceCloudEntity): void {
    keepOwn(entity, local)
    merge.news.push({ kind: 'kept', payload: local.payload })
    for (const tie of readTiesOf(db, local)) staying.add(entityKey(tie))
  }

  /** What both sides last agreed on, the record here, and the cloud's. */
  function readSides(entity: WorkspaceCloudEntity, local: WorkspaceCloudEntity) {
    const [own, now] = [asRecord(local.payload), asRecord(entity.payload)]
    const base = readAgreedPayload(db, entity, [own, now])
    if (!base || entity.entityType !== 'chapter') return { base, own, now }
    const former = [own, now].flatMap((side) => underFormerTitle(side, base.title))
    const sides = { base: readAgreedPayload(db, entity, [own, now, ...former]) ?? base, own, now }
    return underOneTitle(sides, isCounted)
  }

  /** The cloud's record with what was changed here. In the same field the cloud's value stands. */
  function join(entity: WorkspaceCloudEntity, local: WorkspaceCloudEntity, row: SyncRow | undefined): void {
    const key = entityKey(entity)
    const { base, own: stored, now } = readSides(entity, local)
    const edited = base ? withoutDeletedVoices(stored, base, now) : stored
    // A chapter that was kept as a copy while the team had deleted it is the team's again.
    const isBack = entity.entityType === 'chapter' && edited.title === conflictCopyTitle(asText(now.title))
    const own = isBack ? { ...edited, title: now.title } : edited
    const { value, contested } = base
      ? applyChange(now, { base, own }, { late: 'yields' })
      : { value: now, contested: [{ path: [], own, now }] }
    const payload = entity.entityType === 'chapter' ? withSources(value, [now, own]) : value
    const merged = { ...entity, payload, payloadHash: hashPayload(payload) }
    const withVoices = withUnsentVoices(merged, own, row?.lastSyncedAt) ?? merged
    // A waiting change names the whole list as it was here. Only without a base is it all that tells of the pictures.
    const operation = base ? undefined : imageOperations.get(key)
    const joined = operation ? withImageOperation(withVoices, operation) : withVoices
    merge.incoming.push(joined)
    if (!entitiesSemanticallyMatch(joined, entity)) merge.keepLocalDirtyEntityKeys.add(key)
    if (contested.length === 0) return
    noteConflict(entity, local, false)
    const isText = (field: string | undefined) => !field || CHAPTER_TEXTS.some((text) => text === field)
    const isKeptAsText = KEPT_AS_TEXTS.includes(entity.entityType)
    const lost = contested.filter(({ path }) => !isKeptAsText || !isText(path[0]))
    if (lost.length > 0) merge.replaced.push({ payload: joined.payload, lost })
    if (entity.entityType !== 'chapter') return
    if (contested.some(isVolume)) merge.news.push({ kind: 'moved', payload: joined.payload })
    for (const text of CHAPTER_TEXTS) {
      const isRewritten = contested.some(({ path: [field = text] }) => field === text) && own[text] !== payload[text]
      if (isRewritten && getChapterCharacterCount(own[text]) > 0)
        merge.news.push({ kind: 'rewritten', payload: namedBy(text, joined.payload) })
    }
  }

  /** Whoever only renames a chapter, moves it, or sums it up, has no quarrel with those who are writing in it. */
  function isDisputed(entity: WorkspaceCloudEntity, local: WorkspaceCloudEntity): boolean {
    const key = entityKey(entity)
    const { base, own, now } = readSides(entity, local)
    if (!base || undecided.some((conflict) => entityKey(conflict) === key)) return true
    const isRewritten = (side: UnknownRecord) =>
      CHAPTER_TEXTS.some((field) => asText(side[field]) !== asText(base[field]))
    if (isRewritten(own) && isRewritten(now)) return true
    // Who writes an episode and who plans it anew do not stand in each other's way.
    if (isWritten(own) !== isWritten(now)) return false
    return !applyChange(now, { base, own }, { late: 'yields' }).contested.every(isVolume)
  }

  /** Its plan has another episode by now, blank so far: with two of them, all behind would count on. */
  function isBegunAnew({ entityId, payload }: WorkspaceCloudEntity): boolean {
    const { outlineItemId } = asRecord(payload)
    if (!isCounted || !outlineItemId) return false
    const tellsIt = (next: UnknownRecord) => next.outlineItemId === outlineItemId && !isWritten(next)
    // A long publication comes in parts, and the deletions last.
    return [...remote, ...buildWorkspaceCloudEntities(db, projectId, { types: ['chapter'] })].some(
      (each) => !each.deleted && each.entityId !== entityId && tellsIt(asRecord(each.payload)),
    )
  }

  function keepAsCopy(entity: WorkspaceCloudEntity, local: WorkspaceCloudEntity): void {
    keepDraft(entity)
    merge.keptChapterIds.push(entity.entityId)
    merge.news.push({ kind: 'copied', payload: local.payload, by: makerOf?.(entity.entityId)?.name })
  }

  function decide(entity: WorkspaceCloudEntity, row: SyncRow | undefined): void {
    const key = entityKey(entity)
    const { entityType, deleted, remotePayloadHash = '' } = entity
    const local = localRecords.get(key)
    const wasDeletedHere = !local && row?.deleted === true
    // Who deletes what the cloud had deleted before has nothing against its coming back.
    const isAgainstCloud = wasDeletedHere && row.dirty && row.lastRemoteHash !== DELETED_PAYLOAD_HASH

    // Nothing new: what the cloud has came from here, or was taken before.
    const asSent = { ...entity, payloadHash: remotePayloadHash }
    const isConfirmed = wasSent(asSent)
    if (isConfirmed) merge.confirmed.push(asSent)
    if (isConfirmed || remotePayloadHash === row?.lastRemoteHash || remotePayloadHash === sent.get(key)) {
      const isLost = !wasDeletedHere && leavesSyncMark(ownerType, entityType)
      const comesBack = ownersOf(entity).some((end) => returned.has(entityKey(end)))
      if (!local && !deleted && (isLost || comesBack)) merge.incoming.push(entity)
      return
    }
    if (deleted ? !local : entitiesSemanticallyMatch(local, entity))
      return void merge.standing.push({ ...(local ?? entity), remotePayloadHash })
    // A cloud that came back from a copy may have an older version than both had agreed on.
    if (local && !deleted && row?.lastRemoteHash === '' && row.lastSyncedAt >= entity.updatedAt)
      return void keepOwn(entity, local)
    if (deleted && local && entityType === 'chapter' && wouldTakeWork(local)) {
      if (isBegunAnew(local)) return void keepAsCopy(entity, local)
      keepDraft(entity)
      return void noteConflict(entity, local, true)
    }
    if (deleted && staying.has(key)) return void keepDraft(entity)
    // What is being paid for must find its place.
    if (deleted && local && isAwaited(local)) return void keepDeleted(entity, local)
    function takeCloudSide(): void {
      if (wasDeletedHere && !deleted) returned.add(key)
      if (wasDeletedHere && !NEVER_KEPT.includes(entityType))
        merge.news.push({ kind: 'returned', payload: entity.payload })
      merge.incoming.push(entity)
    }
    const isUntouched = (own: WorkspaceCloudEntity) => (deleted ? isUneditedSinceSync(db, own) : isUnchanged(own, row))
    if (local ? isUntouched(local) : !isAgainstCloud) {
      if (local && entityType === 'chapter' && ownerType === 'team') {
        const maker = makerOf?.(entity.entityId)
        const texts = { held: local.payload, next: entity.payload }
        const replaced = maker?.isAuthor ? [] : findReplacedOwnTexts(db, projectId, entity.entityId, texts)
        if (deleted && replaced.length > 0) return void keepAsCopy(entity, local)
        for (const text of deleted ? [] : replaced)
          merge.news.push({ kind: 'superseded', payload: namedBy(text, local.payload), by: maker?.name })
        if (isCounted && !maker?.isAuthor && losesOwnPlot(db, projectId, entity.entityId, texts))
          merge.news.push({ kind: 'retold', payload: local.payload, by: maker?.name })
      }
      const isTold =
        ownerType === 'team' && (entityType === 'chapter' || isAutomaticTeamGraphParentEntityType(entityType))
      if (deleted && local && isTold) merge.news.push({ kind: 'deleted', payload: local.payload })
      takeCloudSide()
      return
    }

    // What was deleted here stays so while the team has only moved it.
    if (!local && entityType === 'chapter' && isUneditedSinceSync(db, entity)) return void keepOwn(entity, entity)

    // Both sides have changed it.
    const isTeamText = ownerType === 'team' && isTeamExplicitFormalTextEntityType(entityType)
    if (isTeamText && !(entityType === 'chapter' && local && !deleted && !isDisputed(entity, local))) {
      if (entityType === 'chapter') noteConflict(entity, local, true)
      return void keepDraft(entity)
    }
    if (local && !deleted) join(entity, local, row)
    else if (local && hasUnsentWork(local, row)) keepDeleted(entity, local)
    else {
      takeCloudSide()
      noteConflict(entity, local, false)
    }
  }

  const leads = ({ entityType }: WorkspaceCloudEntity) => WITH_BELONGINGS.includes(entityType)
  for (const entity of [...remote.filter(leads), ...remote.filter((each) => !leads(each))]) {
    const row = readSyncRow(db, projectId, entity)
    // A later answer was here first.
    if ((row?.lastSeenRevision ?? 0) <= revision) decide(entity, row)
  }
  for (const { entityType, entityId, payload } of merge.incoming) {
    const held = localRecords.get(entityKey({ entityType, entityId }))
    if (entityType === 'chapter' && held && isReplanned(asRecord(payload), asRecord(held.payload)))
      merge.news.push({ kind: 'replanned', payload })
  }
  return merge
}
