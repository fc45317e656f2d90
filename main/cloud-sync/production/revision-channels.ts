/*
 * Carries written work from personal draft to candidate revision to published text. Drafts are
 * saved on this machine, while candidates and publication go to the cloud when the project has a
 * binding and to the local database otherwise. Both publishing routes refuse stages that are only
 * scheduled, and both use `writeOfPublishedRevision` to test whether the text fits before they
 * write it. The local route marks and writes inside one `writeRecords` call; the cloud route
 * publishes remotely first and then brings this machine's copy into line.
 */
import { randomUUID } from 'node:crypto'
import { hashPayload } from '@main/support/payload-hash'
import type { TeamProductionLease } from '@shared/cloud-sync/production'
import { asRecord, asText, finiteNumber, scalarText } from '@shared/values'
import { type ProductionDesk, requireIds } from './desk'
import { writeOfPublishedRevision } from './published-text'
import {
  createLocalTeamProductionRevision,
  markLocalTeamProductionRevisionPublished,
  type PublishedRevision,
  readTeamProductionRevision,
  saveTeamProductionDraft,
} from './revisions'
import { requireWorkItem } from './work-items'

/**
 * The request after validation. `idempotencyKey` is passed on to the cloud; the local route does
 * not read it.
 */
interface PublicationRequest {
  projectId: string
  workItemId: string
  revisionId: string
  baseRevision: number
  idempotencyKey: string
  lease: Pick<TeamProductionLease, 'leaseId' | 'resourceKey' | 'fencingToken'>
}

/**
 * Called on both routes with the stage of the stored work item, not one named in the request.
 */
function assertPublishable(stage: string): void {
  if (stage === 'canvas' || stage === 'final_review') {
    throw new Error('本机画布模式下画布与审片工作单只用于排班，不发布 revision')
  }
}

export function registerRevisionChannels(desk: ProductionDesk): void {
  const { channels, workspace, production, guards, schedule, openProject, currentActor, emitTeamProductionEvent } = desk

  channels.handle('teamProductionDraftSave', async (request) => {
    const names = ['projectId', 'workItemId', 'resourceKey'] as const
    const ids = requireIds(request, names, '缺少草稿归属信息')
    const { db } = await openProject(ids.projectId)
    const result = saveTeamProductionDraft(db, {
      ...ids,
      author: await currentActor(),
      baseRevision: finiteNumber(request.baseRevision) ?? 0,
      title: asText(request.title),
      content: asText(request.content),
      metadata: asRecord(request.metadata),
      status: scalarText(request.status) || undefined,
    })
    // The event carries only the item's id and the time, so listeners must read the draft itself
    // if they want its text.
    const { workItemId, updatedAt } = result
    emitTeamProductionEvent(ids.projectId, 'draft_saved', { workItemId, updatedAt })
    return { success: true, result }
  })

  channels.handle('teamProductionRevisionCreate', async (request) => {
    if (scalarText(request?.targetType) === 'canvas_episode') {
      throw new Error('砚舟画布 仅在嵌入式会话内使用，不创建团队画布候选或云端 revision')
    }
    const names = ['projectId', 'workItemId', 'targetId', 'targetType'] as const
    const { projectId, ...ids } = requireIds(request, names, '缺少候选版本归属信息')
    // Shared by both routes below. `outputKind` defaults to the target type, and a missing payload
    // becomes null, so the hash is taken over a defined value.
    const candidate = {
      ...ids,
      outputKind: scalarText(request.outputKind) || ids.targetType,
      baseRevision: finiteNumber(request.baseRevision) ?? 0,
      payload: request.payload ?? null,
    }
    const { db, binding } = await openProject(projectId)
    // The binding decides where the candidate lives, and it is stored in one place only. The cloud
    // is sent a hash made with `hashPayload`, the same function the local route uses.
    const result = binding
      ? await production.createCloudTeamProductionRevision({
          ...candidate,
          cloudProjectId: binding.cloudProjectId,
          payloadHash: hashPayload(candidate.payload),
        })
      : createLocalTeamProductionRevision(db, { ...candidate, projectId, createdBy: (await currentActor()).id })
    emitTeamProductionEvent(projectId, 'revision_created', result)
    return { success: true, result }
  })

  /** The text is in place, or nothing is published. */
  async function publishHere(publication: PublicationRequest): Promise<PublishedRevision> {
    const { projectId, workItemId } = publication
    const actor = await currentActor()
    const { published } = await workspace.writeRecords((db) => {
      assertPublishable(requireWorkItem(db, projectId, workItemId).stage)
      // Throws here if the text has no place, before the revision is marked.
      const write = writeOfPublishedRevision(db, projectId, readTeamProductionRevision(db, publication))
      // Properties are evaluated in order, so the revision is marked before `write()` touches the
      // text. Marking checks the lease, and a lapsed one therefore throws while the chapter is
      // still unchanged.
      return { published: markLocalTeamProductionRevisionPublished(db, { ...publication, actor }), patches: write() }
    })
    emitTeamProductionEvent(projectId, 'revision_published', published)
    return published
  }

  async function publishInCloud(cloudProjectId: string, publication: PublicationRequest): Promise<PublishedRevision> {
    const { projectId, workItemId, revisionId } = publication
    // The stage and the candidate are read from a fresh cloud board, because the local copy may
    // lag behind.
    const { workItems, revisions } = await production.fetchCloudTeamProductionBoard(cloudProjectId)
    const item = workItems.find(({ id }) => id === workItemId)
    if (!item) throw new Error('团队制作工作单不存在')
    assertPublishable(item.stage)
    const { db } = await openProject(projectId)
    await guards.assertCanUseBoundWorkspaceCloudProject(db, projectId, '发布团队制作版本')
    // What has no place here must not be published and then reported as failed.
    const candidate = revisions?.find(({ id }) => id === revisionId)
    // Called only for the errors it throws; the returned write is dropped. If the board does not
    // list the revision, this early check is skipped.
    if (candidate) writeOfPublishedRevision(db, projectId, candidate)

    // Takes the local project id out of what is sent, since the cloud knows the project by
    // `cloudProjectId`.
    const { projectId: _, ...sent } = publication
    const published = await production.publishCloudTeamProductionRevision({ cloudProjectId, ...sent })
    // By now the cloud has published, and a local failure cannot undo that. The `finally` block
    // still schedules a sync and announces the publication, and the local error then reaches the
    // caller.
    try {
      // The write is built again from the revision the cloud returned and the database as it is
      // now, as the chapter may have changed while the request was under way.
      await workspace.writeRecords((written) => ({
        patches: writeOfPublishedRevision(written, projectId, published.revision)(),
      }))
    } finally {
      schedule({ reason: 'team-production-published', projectId, immediate: true })
      emitTeamProductionEvent(projectId, 'revision_published', published)
    }
    return published
  }

  channels.handle('teamProductionRevisionPublish', async (request) => {
    const refusal = '缺少发布版本或编辑租约'
    const ids = requireIds(request, ['projectId', 'workItemId', 'revisionId'], refusal)
    const lease = asRecord(request.lease)
    // The lease ids are required, but missing numbers become 0. A caller that wants a retry
    // recognised must send its own `idempotencyKey`, because a fresh random one is made when it is
    // blank.
    const publication = {
      ...ids,
      lease: {
        ...requireIds(lease, ['leaseId', 'resourceKey'], refusal),
        fencingToken: finiteNumber(lease.fencingToken) ?? 0,
      },
      baseRevision: finiteNumber(request.baseRevision) ?? 0,
      idempotencyKey: scalarText(request.idempotencyKey) || randomUUID(),
    }
    const { binding } = await openProject(ids.projectId)
    const { revision, workItem } = binding
      ? await publishInCloud(binding.cloudProjectId, publication)
      : await publishHere(publication)
    return { success: true, result: { revision, workItem } }
  })
}
