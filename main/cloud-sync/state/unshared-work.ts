import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { WORKSPACE_CLOUD_SYNC_ENTITY_TYPES } from '@shared/cloud-sync/entity-types'
import type { UnsharedWork } from '@shared/cloud-sync/unshared-work'
import { isConflictCopy } from '@shared/text/title-marks'
import { asText, isSameValue } from '@shared/values'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { countLoggedTexts } from '../pull/replaced-record'
import { readAgreedPayload } from './agreed'
import { isUneditedSinceSync } from './dirty'

/**
 * Files go with their records; of the project and the versions only what an author would miss is told; the others come
 * into being by themselves.
 */
const NOT_COUNTED: readonly string[] = [
  'asset',
  'project',
  'chapter_version',
  'chapter_asset_association',
  'assistant_session',
]
const COUNTED = WORKSPACE_CLOUD_SYNC_ENTITY_TYPES.filter((type) => !NOT_COUNTED.includes(type))

/** Nearly every chapter has versions. These are the ones that somebody has asked to keep. */
function buildConflictCopies(db: SqliteDatabase, projectId: string): WorkspaceCloudEntity[] {
  const versions = statement(db, 'SELECT id, title FROM chapter_versions WHERE project_id = ?').all(projectId)
  const copies = versions.filter(({ title }) => isConflictCopy({ title: cellText(title) }))
  const records = copies.map(({ id }) => ({ entityType: 'chapter_version', entityId: cellText(id) }))
  return records.length > 0 ? buildWorkspaceCloudEntities(db, projectId, { records }) : []
}

/** Of the project's record. */
const SETTINGS = Object.entries({
  writingStylePrompt: '写作风格的补充要求',
  chapterAssistantTemplates: '创作助理的自定义指令',
  targetPlatform: '目标平台',
  characterUnifiedPrefix: '统一前缀',
  sceneUnifiedPrefix: '统一前缀',
  propUnifiedPrefix: '统一前缀',
})

const isBlank = (value: unknown) => (Array.isArray(value) ? value.length === 0 : !asText(value).trim())

/** Of a work that was shared by an earlier version nobody knows what the cloud has: there, what is set counts. */
function readUnsharedSettings(db: SqliteDatabase, projectId: string): string[] {
  const [project] = buildWorkspaceCloudEntities(db, projectId, { types: ['project'] })
  if (!project) return []
  const own = payloadRecord(project) ?? {}
  const agreed = readAgreedPayload(db, project, [own]) ?? {}
  const isSame = (field: string) =>
    (isBlank(own[field]) && isBlank(agreed[field])) || isSameValue(own[field], agreed[field])
  return [...new Set(SETTINGS.flatMap(([field, name]) => (isSame(field) ? [] : [name])))]
}

/** Marks alone do not tell, since much of a team's work never travels after the first upload. */
export function readUnsharedWork(db: SqliteDatabase, projectId: string): UnsharedWork {
  const isUnshared = (entity: WorkspaceCloudEntity) => !isUneditedSinceSync(db, entity)
  const unshared = buildWorkspaceCloudEntities(db, projectId, { types: COUNTED }).filter(isUnshared)
  const chapters = unshared.filter(({ entityType }) => entityType === 'chapter').length
  return {
    chapters,
    others: unshared.length - chapters,
    copies: buildConflictCopies(db, projectId).filter(isUnshared).length,
    replacedTexts: countLoggedTexts(db, projectId),
    settings: readUnsharedSettings(db, projectId),
  }
}
