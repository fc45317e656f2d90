/*
 * Runs the production boards of shared works on the same functions that a machine uses for its own
 * board. The tables are keyed by the cloud's project id, while machines know the local one, so
 * records are read and written under the first and pass through `sent` on their way out. Work
 * items lead to leases, leases to candidate revisions, and publishing a chapter candidate also
 * writes its text into the work through `changes`. Actors and holders are taken from the member,
 * not from what was sent.
 */
import { toEntity } from '@main/cloud-sync/entities/model'
import {
  acquireLocalTeamProductionLease,
  heartbeatLocalTeamProductionLease,
  type LeaseIdentity,
  readTeamProductionLeases,
  releaseLocalTeamProductionLease,
} from '@main/cloud-sync/production/leases'
import {
  createLocalTeamProductionRevision,
  markLocalTeamProductionRevisionPublished,
  type PublishedRevision,
  readTeamProductionRevision,
  readTeamProductionRevisions,
} from '@main/cloud-sync/production/revisions'
import {
  addWorkItem,
  readWorkItems,
  requireWorkItem,
  synchronizeTeamProductionWorkItems,
  updateLocalTeamProductionWorkItem,
} from '@main/cloud-sync/production/work-items'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { ensureTeamProductionSchema } from '@main/workspace/schema/32-team-production'
import { payloadRecord } from '@shared/cloud-sync/entities'
import type { TeamProductionLease } from '@shared/cloud-sync/production'
import type { CloudProjectRecord } from '@shared/cloud-sync/wire'
import { asList, asRecord, asText, finiteNumber, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import type { Changes } from './changes'
import type { Members } from './members'
import type { Member } from './works'

/** Who acts, with the name that others see. */
export type Colleague = Member & { name: string }

const LAPSED = '编辑租约已失效，请保存为个人草稿后重新领取'

/** The production boards of all works, kept like those that a machine has for itself. */
export function createProduction(db: SqliteDatabase, changes: Changes, members: Members) {
  // The methods below read and write these tables, so the schema has to be there before the first
  // call.
  ensureTeamProductionSchema(db)

  /** Machines know the work by the id that it has there. */
  const sent = <T extends { projectId: string }>({ localProjectId }: CloudProjectRecord, record: T): T => ({
    ...record,
    projectId: localProjectId,
  })

  // Gathers what the board can have work items for from the work's current records. A record
  // without a readable payload still gives a target with its id.
  function targetsOf(work: CloudProjectRecord) {
    const named = (entityType: string) =>
      changes.recordsOf(work, entityType).map((record) => {
        const { title, name } = payloadRecord(record) ?? {}
        return { id: record.entityId, title: asText(title), name: asText(name) }
      })
    return {
      projectKind: work.projectKind,
      chapters: named('chapter'),
      characters: named('character'),
      sceneLocations: named('scene_location'),
      propItems: named('prop_item'),
    }
  }

  const leasesOf = ({ cloudProjectId }: CloudProjectRecord) => readTeamProductionLeases(db, cloudProjectId)

  /** A lease that everybody can see on the board is still its holder's alone. */
  function heldLease(work: CloudProjectRecord, member: Member, lease: UnknownRecord): LeaseIdentity | undefined {
    // The search stays within this work, so the id of a lease on another work finds nothing.
    const held = leasesOf(work).find(({ leaseId }) => leaseId === trimmedText(lease.leaseId))
    const isTheirs = held?.holderUserId === member.userId && held.deviceId === member.deviceId
    // The comparison is strict: a token sent as the text "3" does not match the number 3. The
    // answer is the stored lease, so later calls act on what the database holds, not on what the
    // machine claims.
    return isTheirs && held.fencingToken === lease.fencingToken ? held : undefined
  }

  // Answers undefined for a lease that is not the member's instead of throwing, so the single call
  // can refuse while the batch goes on with the other leases.
  function heartbeat(work: CloudProjectRecord, member: Member, lease: UnknownRecord): TeamProductionLease | undefined {
    const held = heldLease(work, member, lease)
    return held && sent(work, heartbeatLocalTeamProductionLease(db, held))
  }

  /** The published text becomes the work's own. Whoever has the work pulls it like any other change. */
  function writeChapter(work: CloudProjectRecord, { revision }: PublishedRevision, member: Member): void {
    // Runs inside the transaction of `publish`, after the candidate was marked. A refusal here
    // undoes that mark too, which is why the message can say that the candidate is kept.
    const stored = changes.latest(work, { entityType: 'chapter', entityId: revision.targetId })
    const payload = stored && payloadRecord(stored)
    if (!payload) throw new Refusal(409, '云端分集已不存在，候选版本仍然保留', { code: 'CONFLICT' })
    const published = asRecord(revision.payload)
    // A blank title in the candidate keeps the chapter's present one. Other members of the stored
    // payload, such as its volume, are carried over below.
    const title = trimmedText(published.title) || payload.title
    const content = asText(published.content, asText(payload.content))
    const { projectId, entityType, entityId } = stored
    const record = toEntity({ projectId, entityType, entityId, payload: { ...payload, title, content } })
    // Publishing text that the chapter already has gives the same hash, and then the work is left
    // as it is.
    if (record.payloadHash !== stored.payloadHash) changes.fill(work, { records: [record], listOrder: {} }, member)
  }

  return {
    board(work: CloudProjectRecord) {
      const { cloudProjectId } = work
      // Reading the board also writes: the items are matched to the present records first, so that
      // the list read below takes in records changed since the last look.
      synchronizeTeamProductionWorkItems(db, cloudProjectId, targetsOf(work))
      return {
        workItems: readWorkItems(db, cloudProjectId).map((item) => sent(work, item)),
        leases: leasesOf(work).map((lease) => sent(work, lease)),
        revisions: readTeamProductionRevisions(db, cloudProjectId).map((revision) => sent(work, revision)),
      }
    },

    addWorkItem(work: CloudProjectRecord, item: UnknownRecord, { userId }: Member) {
      const [chapterId, stage, targetType, targetId] = ['chapterId', 'stage', 'targetType', 'targetId'].map((name) =>
        trimmedText(item[name]),
      ) as [string, string, string, string]
      // `chapterId` may be empty, since a work item need not belong to a chapter; the other three
      // may not.
      if (!stage || !targetType || !targetId) throw new Refusal(400, '工作单信息不完整', { code: 'INVALID_PARAMS' })
      const title = trimmedText(item.title) || '未命名工作单'
      const { cloudProjectId: projectId } = work
      const target = { projectId, chapterId, stage, targetType, targetId, title, createdBy: userId }
      return sent(work, addWorkItem(db, { ...target, inputVersions: asList(item.inputVersions) }))
    },

    // `update` is spread first, so the work, the item and the actor given here win over members of
    // the same name in it.
    updateWorkItem(
      work: CloudProjectRecord,
      workItemId: string,
      update: { status?: string; assigneeUserId?: string; assigneeName?: string },
      { userId: id, name }: Colleague,
    ) {
      // Every account of this cloud owns its teams.
      const change = {
        ...update,
        projectId: work.cloudProjectId,
        workItemId,
        actor: { id, name, role: 'owner' } as const,
      }
      return sent(work, updateLocalTeamProductionWorkItem(db, change))
    },

    acquire(work: CloudProjectRecord, resourceKey: string, { userId, name, deviceId }: Colleague) {
      if (!resourceKey) throw new Refusal(400, '缺少资源键', { code: 'INVALID_PARAMS' })
      const grant = acquireLocalTeamProductionLease(db, {
        projectId: work.cloudProjectId,
        resourceKey,
        holderUserId: userId,
        holderName: name,
        deviceId,
        scope: 'cloud',
      })
      const { lease, workItem } = grant
      // Lease and work item each carry a project id and are translated one by one; the rest of the
      // grant goes out as it came.
      return { ...grant, lease: sent(work, lease), ...(workItem && { workItem: sent(work, workItem) }) }
    },

    heartbeat(work: CloudProjectRecord, lease: UnknownRecord, member: Member): TeamProductionLease {
      const renewed = heartbeat(work, member, lease)
      if (!renewed) throw new Refusal(409, LAPSED, { code: 'LEASE_LOST' })
      return renewed
    },

    heartbeats(work: CloudProjectRecord, sentLeases: unknown, member: Member) {
      // Each lease is tried by itself. If the second of three is lost, the answer has two under
      // `leases` and one under `lost`, with the id and the resource key that the machine sent.
      const leases = recordList(sentLeases).map((lease) => ({ lease, renewed: heartbeat(work, member, lease) }))
      return {
        leases: leases.flatMap(({ renewed }) => renewed ?? []),
        lost: leases.flatMap(({ lease: { leaseId, resourceKey }, renewed }) =>
          renewed ? [] : [{ leaseId, resourceKey, reason: LAPSED }],
        ),
      }
    },

    /** A lease that has lapsed meanwhile needs no release. */
    release(work: CloudProjectRecord, lease: UnknownRecord, member: Member): boolean {
      const held = heldLease(work, member, lease)
      return held !== undefined && releaseLocalTeamProductionLease(db, held)
    },

    // Unlike `release`, this takes a lease from any holder, so the role is checked before the
    // lease is looked up. An id that is no longer on the board is passed over in silence, and
    // unlocking twice does no harm.
    forceRelease(work: CloudProjectRecord, leaseId: string, member: Member): void {
      members.requireLead(work, member, '仅项目经理或组长可以强制解锁')
      const lease = leasesOf(work).find((entry) => entry.leaseId === leaseId)
      if (lease) releaseLocalTeamProductionLease(db, lease)
    },

    addRevision(work: CloudProjectRecord, workItemId: string, revision: UnknownRecord, { userId }: Member) {
      const { cloudProjectId: projectId } = work
      // The work item fills in the target that a revision does not name itself.
      const { targetType, targetId } = requireWorkItem(db, projectId, workItemId)
      const created = createLocalTeamProductionRevision(db, {
        projectId,
        workItemId,
        outputKind: trimmedText(revision.outputKind) || targetType,
        targetType: trimmedText(revision.targetType) || targetType,
        targetId: trimmedText(revision.targetId) || targetId,
        baseRevision: finiteNumber(revision.baseRevision) ?? 0,
        payload: revision.payload ?? null,
        createdBy: userId,
      })
      return sent(work, created)
    },

    // For a chapter the right to its text is checked before anything else happens, so even a
    // repeated request needs it. A candidate for another kind of target is marked as published
    // without touching the work's records.
    publish(work: CloudProjectRecord, workItemId: string, publication: UnknownRecord, member: Colleague) {
      const { cloudProjectId: projectId } = work
      const named = { projectId, workItemId, revisionId: trimmedText(publication.revisionId) }
      const candidate = readTeamProductionRevision(db, named)
      const isChapter = candidate.targetType === 'chapter'
      if (isChapter) members.requireTextRight(work, member)
      const lease = {
        leaseId: trimmedText(publication.leaseId),
        resourceKey: trimmedText(publication.resourceKey),
        fencingToken: finiteNumber(publication.fencingToken) ?? 0,
      }
      // The mark and the chapter text are written together or not at all. Otherwise a revision
      // could count as published while the work still shows the old text.
      const published = inTransaction(db, (): PublishedRevision => {
        // The first answer was lost: nothing happens twice.
        if (candidate.state === 'published') {
          return { revision: candidate, workItem: requireWorkItem(db, projectId, workItemId) }
        }
        const actor = { id: member.userId, name: member.name }
        const made = markLocalTeamProductionRevisionPublished(db, { ...named, lease, actor })
        if (isChapter) writeChapter(work, made, member)
        return made
      })
      return { revision: sent(work, published.revision), workItem: sent(work, published.workItem) }
    },
  }
}
