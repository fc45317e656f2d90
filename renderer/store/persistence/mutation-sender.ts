import { measureMutationFlush } from '@renderer/platform/mutation-flush'
import type { ChapterRecord } from '@shared/chapters/types'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { chapterFieldsOf } from '@shared/mutations/apply'
import { parseWorkspaceMutationBatch } from '@shared/mutations/parse'
import {
  type ChapterMutation,
  type ChapterMutationPayload,
  MAX_WORKSPACE_MUTATION_BATCH_SIZE,
  type WorkspaceMutation,
} from '@shared/mutations/types'
import { fingerprintOf } from '@shared/text/digest'
import { asRecord } from '@shared/values'
import type { HostLink } from './host-link'
import type { MutationQueue } from './mutation-queue'
import type { SnapshotWriter } from './snapshot-writer'
import type { PersistenceDeps } from './types'
import type { UnsavedChanges } from './unsaved-changes'

const SEND_FAILED = '章节增量保存失败'
const CHAPTER_MISSING = '章节不存在于当前项目，未保存正文仍保留在页面中'
const NOT_ACKNOWLEDGED = '部分章节尚未确认保存，正文仍保留在页面中'
const BARRIER_FAILED = '等待章节保存失败'
const REFUSED_AS_EMPTY = '拒绝清空已有剧本正文'

function hasFields(chapter: ChapterRecord, fields: ChapterMutationPayload): boolean {
  return Object.entries(fields).every(([name, value]) => {
    const held = asRecord(chapter)[name]
    return typeof value === 'object' ? JSON.stringify(held) === JSON.stringify(value) : held === value
  })
}

function fitsEnvelope(mutation: WorkspaceMutation): boolean {
  try {
    parseWorkspaceMutationBatch([mutation])
    return true
  } catch {
    return false
  }
}

/** Sends the queued mutations and remembers why those that stay queued were not saved. */
export function createMutationSender(
  deps: PersistenceDeps,
  link: HostLink,
  queue: MutationQueue,
  snapshots: SnapshotWriter,
  unsaved: UnsavedChanges,
) {
  const tried = new WeakSet<WorkspaceMutation>()
  const projectErrors = new Map<string, string>()
  let barrierError: string | null = null

  function withholdBody({ projectId, entityId, payload }: ChapterMutation): void {
    const { content: _emptied, ...otherFields } = payload
    queue.setFields(projectId, entityId, otherFields)
    deps.bodies.markWithheld(projectId, entityId)
  }

  /** An outline sync may have changed a field since it was queued; the older value must not overwrite it. */
  function catchUpWithMemory({ projectId, entityId, payload }: ChapterMutation): void {
    const chapter = deps.findChapter(projectId, entityId)
    if (!chapter || hasFields(chapter, payload)) return
    const current = Object.entries(chapter).filter(([name]) => name in payload)
    queue.setFields(projectId, entityId, Object.fromEntries(current))
  }

  function erasesBody({ projectId, entityId, payload }: ChapterMutation): boolean {
    const chapter = payload.content === undefined ? undefined : deps.findChapter(projectId, entityId)
    return chapter !== undefined && deps.bodies.wouldErase(projectId, chapter)
  }

  function acknowledge(mutation: WorkspaceMutation, sent = mutation): void {
    queue.acknowledge(mutation)
    unsaved.acknowledged(sent)
    const { content } = chapterFieldsOf(mutation)
    if (content !== undefined) deps.bodies.markStored(mutation.projectId, mutation.entityId, content)
  }

  /** The way of what no mutation can carry, and of everything when the host's incremental saving is switched off. */
  async function saveAsSnapshot(batch: WorkspaceMutation[]): Promise<string | undefined> {
    const contained = batch.filter((mutation) => {
      const chapter = deps.findChapter(mutation.projectId, mutation.entityId)
      return chapter && hasFields(chapter, chapterFieldsOf(mutation))
    })
    const saved = await snapshots.write()
    if (!saved.success) return saved.error
    for (const mutation of contained) queue.acknowledge(mutation)
    return batch.some(queue.holds) ? NOT_ACKNOWLEDGED : undefined
  }

  /** With what it is meant to replace, which others may have replaced already. */
  function outgoing(mutation: WorkspaceMutation): WorkspaceMutation {
    const { projectId, entityId } = mutation
    if (mutation.entityType === 'chapter_asset_association') {
      const agreed = unsaved.agreedChapter(projectId, entityId)
      const chapter = deps.findChapter(projectId, entityId)
      if (!agreed || !chapter) return mutation
      // What has arrived since it was queued stands in memory, as well as in what the host is known to have.
      const payload = { ...mutation.payload, overrides: chapter.assetAssociationOverrides }
      return { ...mutation, payload, base: normalizeChapterAssetAssociationOverrides(agreed.assetAssociationOverrides) }
    }
    const { content, humanizedContent } = mutation.payload
    const replaces = content === undefined ? undefined : deps.bodies.storedFingerprint(projectId, entityId)
    const humanized =
      humanizedContent === undefined ? undefined : unsaved.agreedChapter(projectId, entityId)?.humanizedContent
    return {
      ...mutation,
      ...(replaces && { replaces }),
      ...(humanized !== undefined && { replacesHumanized: fingerprintOf(humanized) }),
    }
  }

  /** Answers why some of the batch is still queued, or nothing. */
  async function sendBatch(mutations: WorkspaceMutation[]): Promise<string | undefined> {
    const sent = mutations.map(outgoing)
    unsaved.noteSending()
    const answer = await link.ask(() => deps.host.mutateWorkspaceBatch({ mutations: sent }))
    if (answer.success) {
      barrierError = null
      const confirmed = new Set(answer.receipt?.acknowledgedMutationIds)
      for (const [index, mutation] of mutations.entries())
        if (confirmed.has(mutation.mutationId)) acknowledge(mutation, sent[index])
      for (const id of answer.receipt?.joinedChapterIds ?? []) deps.bodies.readJoined(mutations[0]!.projectId, id)
      return mutations.some(queue.holds) ? NOT_ACKNOWLEDGED : undefined
    }
    const error = answer.error || SEND_FAILED
    if ('unanswered' in answer) return mutations.some(queue.holds) ? error : undefined
    if (answer.fallbackToSnapshot) return saveAsSnapshot(mutations)
    // One refused chapter rolls back its whole batch and must not keep the others from being saved.
    if (mutations.length > 1) return sendInBatches(mutations, 1)

    const refused = mutations.find(queue.holds)
    // One odd field, such as an imported status, would stay queued and hold back all that is typed in its chapter.
    if (refused && !fitsEnvelope(refused)) return saveAsSnapshot([refused])
    if (refused?.entityType !== 'chapter' || refused.payload.content === undefined) return refused && error
    if (!error.startsWith(REFUSED_AS_EMPTY)) return error
    withholdBody(refused)
    return undefined
  }

  async function sendInBatches(mutations: WorkspaceMutation[], size: number): Promise<string | undefined> {
    let firstError: string | undefined
    for (let start = 0; start < mutations.length; start += size) {
      const batch = mutations.slice(start, start + size).filter(queue.holds)
      const error = batch.length > 0 ? await sendBatch(batch) : undefined
      firstError ??= error
    }
    return firstError
  }

  async function sendProject(projectId: string, mutations: WorkspaceMutation[]): Promise<void> {
    const present = mutations.filter(({ entityId }) => deps.findChapter(projectId, entityId))
    const sendError = await sendInBatches(present, MAX_WORKSPACE_MUTATION_BATCH_SIZE)
    const error = sendError ?? (present.length < mutations.length ? CHAPTER_MISSING : undefined)
    if (error) projectErrors.set(projectId, error)
    else projectErrors.delete(projectId)
  }

  const chapterMutations = () => queue.all().filter((mutation) => mutation.entityType === 'chapter')

  /** One pass over everything that is queued now. The first request leaves before this returns. */
  async function sendQueued(): Promise<void> {
    for (const mutation of chapterMutations()) catchUpWithMemory(mutation)
    for (const mutation of chapterMutations().filter(erasesBody)) withholdBody(mutation)

    const mutations = queue.all()
    const finishMeasuring = measureMutationFlush(mutations)
    for (const mutation of mutations) tried.add(mutation)
    for (const projectId of new Set(mutations.map((mutation) => mutation.projectId))) {
      const ofProject = mutations.filter((mutation) => mutation.projectId === projectId)
      await sendProject(projectId, ofProject)
    }
    finishMeasuring(mutations.some(queue.holds) ? 'error' : 'ok')
  }

  /** Waits until the host has written all that it was sent. */
  async function passBarrier(): Promise<string | null> {
    const answer = await link.ask(() => deps.host.flushWorkspaceMutations())
    barrierError = answer.success ? null : answer.error || BARRIER_FAILED
    return barrierError
  }

  /** The error of one project, or of the first that has one. It lasts while the project has something queued. */
  function currentError(projectId?: string): string | null {
    for (const failed of projectErrors.keys()) {
      if (!queue.all().some((mutation) => mutation.projectId === failed)) projectErrors.delete(failed)
    }
    return (projectId ? projectErrors.get(projectId) : projectErrors.values().next().value) ?? barrierError
  }

  return {
    sendQueued,
    passBarrier,
    currentError,
    hasUntried: () => queue.all().some((mutation) => !tried.has(mutation)),
    reset(): void {
      projectErrors.clear()
      barrierError = null
    },
  }
}
