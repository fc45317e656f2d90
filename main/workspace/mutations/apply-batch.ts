import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { mergedBody } from '@shared/changes/merged-body'
import { assertChapterContentDoesNotBecomeEmpty } from '@shared/chapters/body-guards'
import { asHumanized } from '@shared/chapters/normalize'
import { chapterFieldsOf, withAssociationChange } from '@shared/mutations/apply'
import type {
  AssetMutation,
  ChapterMutation,
  WorkspaceMutation,
  WorkspaceMutationReceipt,
} from '@shared/mutations/types'
import { textFingerprint } from '@shared/text/fingerprint'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { nowIso } from '@shared/values'
import {
  keepChapterVersion,
  keepHumanizedSource,
  readChapterAssociations,
  readStoredChapter,
  readStoredChapterBody,
  writeChapterAssociations,
} from '../chapters'
import { type AssetRepairBaseline, applyAssetMutation } from '../handoff/apply-asset'
import { markPendingAsset } from '../handoff/pending'
import type { Row } from '../rows/codec'
import { statement, updateRow } from '../rows/statements'
import { TABLES } from '../rows/tables'
import { ensureWorkspaceMutationSchema } from '../schema/17-mutation-log'
import { ensureAssetHandoffSchema } from '../schema/18-asset-handoff'
import { ensureDeletedLocalProjectsSchema, readDeletedLocalProjectIds } from '../tombstones'

type Mutation = WorkspaceMutation | AssetMutation

export interface BatchOptions {
  /** By entity type, a colon and entity id. */
  assetRepairBaselines?: ReadonlyMap<string, AssetRepairBaseline>
}

export function chapterRowOf(mutation: WorkspaceMutation): Row {
  const fields = chapterFieldsOf(mutation)
  const columns = {
    project_id: mutation.projectId,
    id: mutation.entityId,
    title: fields.title,
    summary: fields.summary,
    status: fields.status,
    word_target: fields.wordTarget,
    content: fields.content,
    word_count: fields.content === undefined ? undefined : getChapterCharacterCount(fields.content),
    humanized_content: fields.humanizedContent,
    outline_item_id: fields.outlineItemId,
    asset_association_overrides_json:
      fields.assetAssociationOverrides && JSON.stringify(fields.assetAssociationOverrides),
  }
  return Object.fromEntries(Object.entries(columns).filter(([, value]) => value !== undefined))
}

/** A teammate or another window may have written the chapter since the author last read it. */
function findUnseenTexts(db: SqliteDatabase, mutation: ChapterMutation) {
  const { projectId, entityId, payload, replaces, replacesHumanized } = mutation
  if (!replaces && !replacesHumanized) return []
  const chapter = readStoredChapter(db, projectId, entityId)
  if (!chapter) return []
  const isUnseen = (stored: string, next: string | undefined, known: string | undefined) =>
    known && next !== undefined && next !== stored && textFingerprint(stored) !== known
  const unseen = [
    ...(isUnseen(chapter.content, payload.content, replaces) ? [chapter] : []),
    ...(isUnseen(chapter.humanizedContent, payload.humanizedContent, replacesHumanized) ? [asHumanized(chapter)] : []),
  ]
  return unseen.filter(({ content }) => getChapterCharacterCount(content) > 0)
}

/** The author's text with what others have written since in other places. Nothing where that cannot be told apart. */
function joinedBody(db: SqliteDatabase, mutation: ChapterMutation): string | undefined {
  const { projectId, entityId, payload, replacedText: base = '' } = mutation
  // Two who begin a chapter have each written a whole one.
  if (payload.content === undefined || getChapterCharacterCount(base) === 0) return undefined
  const merged = mergedBody({ base, own: payload.content }, readStoredChapterBody(db, projectId, entityId) ?? '')
  return merged?.contested ? undefined : merged?.text
}

type UnseenTexts = Required<Pick<WorkspaceMutationReceipt, 'keptVersionIds' | 'joinedChapterIds'>>

function applyToChapter(db: SqliteDatabase, mutation: WorkspaceMutation, unseen: UnseenTexts): void {
  if (mutation.entityType === 'chapter_asset_association') {
    const overrides = withAssociationChange(
      readChapterAssociations(db, mutation.projectId, mutation.entityId),
      mutation,
    )
    const row = chapterRowOf({ ...mutation, payload: { ...mutation.payload, overrides } })
    updateRow(db, TABLES.chapters, row)
    writeChapterAssociations(db, row, mutation.payload.updatedAt)
    return
  }
  const { projectId, entityId, payload } = mutation
  if (payload.content !== undefined) {
    const storedBody = () => readStoredChapterBody(db, projectId, entityId)
    assertChapterContentDoesNotBecomeEmpty(storedBody, projectId, entityId, payload.content)
  }
  const texts = findUnseenTexts(db, mutation)
  const content = texts.length > 0 ? joinedBody(db, mutation) : undefined
  const replaced = texts.filter((text) => content === undefined || 'isHumanized' in text)
  unseen.keptVersionIds.push(...replaced.map((text) => keepChapterVersion(db, projectId, text)))
  if (content !== undefined) unseen.joinedChapterIds.push(entityId)
  const row = chapterRowOf(content === undefined ? mutation : { ...mutation, payload: { ...payload, content } })
  if (!updateRow(db, TABLES.chapters, row)) throw new Error(`章节不存在或不属于当前项目：${entityId}`)
  if (payload.humanizedContent) keepHumanizedSource(db, projectId, entityId)
  if (payload.content !== undefined) {
    statement(db, 'UPDATE projects SET last_edited = ? WHERE id = ?').run(mutation.createdAt, projectId)
  }
  if (payload.assetAssociationOverrides) writeChapterAssociations(db, row, mutation.createdAt)
}

/** Answers the durable sequence of the mutation: that of its first application when it is a repeat. */
function applyOnce(db: SqliteDatabase, mutation: Mutation, options: BatchOptions, unseen: UnseenTexts): number {
  const { mutationId, projectId, entityType, entityId, createdAt } = mutation
  const logged = statement(db, 'SELECT durable_sequence FROM workspace_mutation_log WHERE mutation_id = ?').get(
    mutationId,
  )
  if (logged) return Number(logged.durable_sequence)

  if (mutation.entityType === 'chapter' || mutation.entityType === 'chapter_asset_association') {
    applyToChapter(db, mutation, unseen)
  } else {
    applyAssetMutation(db, mutation, options.assetRepairBaselines?.get(`${entityType}:${entityId}`))
    markPendingAsset(db, mutation)
  }
  const { lastInsertRowid } = statement(
    db,
    `INSERT INTO workspace_mutation_log (mutation_id, project_id, entity_type, entity_id, created_at, durable_at)
    VALUES (?, ?, ?, ?, ?, ?)`,
  ).run(mutationId, projectId, entityType, entityId, createdAt, nowIso())
  return Number(lastInsertRowid)
}

/** All or nothing, so a caller that meets a busy database simply calls again. */
export function applyWorkspaceMutationBatch(
  db: SqliteDatabase,
  mutations: readonly Mutation[],
  options: BatchOptions = {},
): WorkspaceMutationReceipt {
  ensureWorkspaceMutationSchema(db)
  ensureAssetHandoffSchema(db)
  ensureDeletedLocalProjectsSchema(db)
  const unseen: UnseenTexts = { keptVersionIds: [], joinedChapterIds: [] }
  const sequences = inTransaction(db, () => {
    const deleted = readDeletedLocalProjectIds(db)
    if (mutations.some(({ projectId }) => deleted.has(projectId))) throw new Error('项目已永久删除，无法保存过期修改')
    return mutations.map((mutation) => applyOnce(db, mutation, options, unseen))
  })
  return {
    durableSequence: Math.max(0, ...sequences),
    acknowledgedMutationIds: mutations.map(({ mutationId }) => mutationId),
    ...(Object.values(unseen).some(({ length }) => length > 0) && unseen),
  }
}
