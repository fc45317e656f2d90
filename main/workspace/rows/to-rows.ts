import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'
import { aiRunCodec, assistantSessionCodec, messageCodec } from './assistant'
import { chapterCodec, chapterVersionCodec, parallelDocumentCodec } from './chapters'
import { characterCodec } from './characters'
import type { Codec, Row } from './codec'
import { coverHistoryCodec, knowledgeDocumentCodec, referenceWorkCodec } from './library'
import { outlineItemCodec, outlineVolumeCodec, workflowDocumentCodec } from './outline'
import { projectCodec, workspaceSettingsCodec } from './projects'
import { propItemCodec } from './props'
import { familyNamesOf, sceneFamilyCodec, sceneLocationCodec, withIdentityKey } from './scenes'
import { appSettingsCodec } from './settings'
import {
  inspirationEntryCodec,
  membershipCodec,
  organizationCodec,
  plotThreadCodec,
  relationshipCodec,
  worldviewEntryCodec,
} from './story'
import { TABLES, type Table, type TableRows } from './tables'

type Placement = (row: Row, position: number) => void

const positioned: Placement = (row, position) => {
  row.sort_order = position
}

function encode<T>(
  table: Table,
  codec: Codec<T>,
  records: readonly T[],
  projectId?: string,
  place?: Placement,
): [Table, Row[]] {
  const taken = new Set<unknown>()
  const rows = records.map((record, position) => {
    const row = codec.toRow(record)
    if (projectId !== undefined) row.project_id = projectId
    place?.(row, position)
    // A record without an id of its own gets one, or it would be written over its twin.
    if (!row.id || taken.has(row.id)) row.id = `${row.id || (projectId ?? table.name)}-at-${position}`
    taken.add(row.id)
    return row
  })
  return [table, table.newestFirst ? rows.reverse() : rows]
}

/** The rows that belong to no single project's workspace. */
export function sharedRowsOf(payload: WorkspacePayload): TableRows {
  return new Map([
    [TABLES.appSettings, [appSettingsCodec.toRow(payload)]],
    encode(TABLES.projects, projectCodec, payload.projects),
    encode(TABLES.knowledgeDocuments, knowledgeDocumentCodec, payload.knowledgeDocuments),
    encode(TABLES.referenceWorks, referenceWorkCodec, payload.referenceWorks),
    encode(TABLES.coverWorkbenchHistory, coverHistoryCodec, payload.coverWorkbenchHistory, undefined, positioned),
  ])
}

function workflowDocumentRows(projectId: string, workspace: ProjectWorkspace): Row[] {
  return workspace.outlineVolumes.flatMap((volume) =>
    volume.workflowDocuments.map((document, position) => ({
      id: `${projectId}:${volume.id}:${document.key}`,
      project_id: projectId,
      volume_id: volume.id,
      ...workflowDocumentCodec.toRow(document),
      sort_order: position,
    })),
  )
}

function encodeWorkspace(projectId: string, workspace: ProjectWorkspace): TableRows {
  const rows = <T>(table: Table, codec: Codec<T>, records: readonly T[], place?: Placement) =>
    encode(table, codec, records, projectId, place)
  const familyNames = familyNamesOf(workspace.sceneFamilies)
  const scenes = workspace.sceneLocations.map((scene) => withIdentityKey(scene, familyNames.get(scene.familyId)))
  return new Map([
    [TABLES.workspaceSettings, [{ id: projectId, ...workspaceSettingsCodec.toRow(workspace) }]],
    rows(TABLES.worldviewEntries, worldviewEntryCodec, workspace.worldviewEntries),
    rows(TABLES.characters, characterCodec, workspace.characters),
    rows(TABLES.organizations, organizationCodec, workspace.organizations),
    rows(TABLES.characterRelationships, relationshipCodec, workspace.characterRelationships, positioned),
    rows(TABLES.organizationMemberships, membershipCodec, workspace.organizationMemberships, positioned),
    rows(TABLES.sceneFamilies, sceneFamilyCodec, workspace.sceneFamilies),
    rows(TABLES.sceneLocations, sceneLocationCodec, scenes),
    rows(TABLES.propItems, propItemCodec, workspace.propItems),
    rows(TABLES.inspirationEntries, inspirationEntryCodec, workspace.inspirationEntries),
    rows(TABLES.outlineVolumes, outlineVolumeCodec, workspace.outlineVolumes, positioned),
    [TABLES.workflowDocuments, workflowDocumentRows(projectId, workspace)],
    rows(TABLES.outlineItems, outlineItemCodec, workspace.outlineItems, positioned),
    rows(TABLES.chapters, chapterCodec, workspace.chapters, positioned),
    rows(TABLES.chapterVersions, chapterVersionCodec, workspace.chapterVersions),
    rows(TABLES.chapterParallelDocuments, parallelDocumentCodec, workspace.chapterParallelDocuments),
    rows(TABLES.messages, messageCodec, workspace.messages, positioned),
    rows(TABLES.globalAssistantSessions, assistantSessionCodec, workspace.globalAssistantSessions, (row, position) => {
      row.sort_order = position
      row.active = row.id === workspace.activeGlobalAssistantSessionId ? 1 : 0
    }),
    rows(TABLES.aiRuns, aiRunCodec, workspace.aiRuns, positioned),
    rows(TABLES.plotThreads, plotThreadCodec, workspace.plotThreads, positioned),
  ])
}

// Workspaces are never changed in place, and that of one save is the base of the next.
const encoded = new WeakMap<ProjectWorkspace, { projectId: string; rows: TableRows }>()

/** The rows of one project's workspace; a row stands after those it refers to. They must not be changed. */
export function workspaceRowsOf(projectId: string, workspace: ProjectWorkspace): TableRows {
  const known = encoded.get(workspace)
  if (known?.projectId === projectId) return known.rows
  const rows = encodeWorkspace(projectId, workspace)
  encoded.set(workspace, { projectId, rows })
  return rows
}
