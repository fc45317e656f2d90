import { chapterKey } from '@shared/chapters/chapter-key'
import { formatProjectWordCount } from '@shared/projects/display'
import type { ProjectRecord } from '@shared/projects/types'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'
import { aiRunCodec, assistantSessionCodec, messageCodec } from './assistant'
import { chapterCodec, chapterVersionCodec, parallelDocumentCodec } from './chapters'
import { characterCodec } from './characters'
import { type Codec, cellText, type Row } from './codec'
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
import { isOfBook, ownerColumn, TABLES, type Table, type TableRows } from './tables'

function orderedRows(rows: TableRows | undefined, table: Table): Row[] {
  const list = rows?.get(table) ?? []
  return table.order ? table.order([...list]) : list
}

function groupByProject(stored: TableRows): Map<unknown, TableRows> {
  const projects = new Map<unknown, TableRows>()
  for (const [table, rows] of stored) {
    if (!isOfBook(table)) continue
    const owner = ownerColumn(table)
    for (const row of rows) {
      let project = projects.get(row[owner])
      if (!project) projects.set(row[owner], (project = new Map()))
      const list = project.get(table)
      if (list) list.push(row)
      else project.set(table, [row])
    }
  }
  return projects
}

function decodeWorkspace(rows: TableRows | undefined): ProjectWorkspace {
  const records = <T>(table: Table, codec: Codec<T>) => orderedRows(rows, table).map(codec.fromRow)
  const sceneFamilies = records(TABLES.sceneFamilies, sceneFamilyCodec)
  const familyNames = familyNamesOf(sceneFamilies)
  const documents = orderedRows(rows, TABLES.workflowDocuments)
  const sessions = orderedRows(rows, TABLES.globalAssistantSessions)
  return {
    ...workspaceSettingsCodec.fromRow(orderedRows(rows, TABLES.workspaceSettings)[0] ?? {}),
    worldviewEntries: records(TABLES.worldviewEntries, worldviewEntryCodec),
    characters: records(TABLES.characters, characterCodec),
    organizations: records(TABLES.organizations, organizationCodec),
    characterRelationships: records(TABLES.characterRelationships, relationshipCodec),
    organizationMemberships: records(TABLES.organizationMemberships, membershipCodec),
    sceneFamilies,
    sceneLocations: records(TABLES.sceneLocations, sceneLocationCodec).map((scene) =>
      scene.identityKey ? scene : withIdentityKey(scene, familyNames.get(scene.familyId)),
    ),
    propItems: records(TABLES.propItems, propItemCodec),
    inspirationEntries: records(TABLES.inspirationEntries, inspirationEntryCodec),
    outlineVolumes: records(TABLES.outlineVolumes, outlineVolumeCodec).map((volume) => ({
      ...volume,
      workflowDocuments: documents.filter((row) => row.volume_id === volume.id).map(workflowDocumentCodec.fromRow),
    })),
    outlineItems: records(TABLES.outlineItems, outlineItemCodec),
    chapters: records(TABLES.chapters, chapterCodec),
    chapterVersions: records(TABLES.chapterVersions, chapterVersionCodec),
    chapterParallelDocuments: records(TABLES.chapterParallelDocuments, parallelDocumentCodec),
    messages: records(TABLES.messages, messageCodec),
    globalAssistantSessions: sessions.map(assistantSessionCodec.fromRow),
    activeGlobalAssistantSessionId: cellText((sessions.find((row) => row.active) ?? sessions[0])?.id),
    aiRuns: records(TABLES.aiRuns, aiRunCodec),
    // Documents from before there were volumes; the normalizer hands them to the first one instead of blank ones.
    workflowDocuments: rows?.has(TABLES.outlineVolumes) ? [] : documents.map(workflowDocumentCodec.fromRow),
    plotThreads: records(TABLES.plotThreads, plotThreadCodec),
  }
}

/** Names the chapters whose rows were read without their body. */
function coldChapterFields(chapters: Row[]): Pick<WorkspacePayload, '__coldChapterIds' | '__chapterWordCounts'> {
  const keys: string[] = []
  const counts: Record<string, number> = {}
  for (const row of chapters) {
    if (row.content !== undefined) continue
    const key = chapterKey(cellText(row.project_id), cellText(row.id))
    keys.push(key)
    counts[key] = Number(row.word_count)
  }
  return { __coldChapterIds: keys, __chapterWordCounts: counts }
}

/** The stored total lags behind chapter saves until the next whole save, which a hard stop can prevent. */
function withTotal(project: ProjectRecord, chapters: Row[] | undefined): ProjectRecord {
  if (!chapters) return project
  return {
    ...project,
    wordCount: formatProjectWordCount(chapters.reduce((sum, row) => sum + Number(row.word_count), 0)),
  }
}

/** With `books`, the rows of all others were not read. */
export function payloadFromRows(
  stored: TableRows,
  coldChapterBodies: boolean,
  books?: readonly string[],
): WorkspacePayload {
  const records = <T>(table: Table, codec: Codec<T>) => orderedRows(stored, table).map(codec.fromRow)
  const projectRows = groupByProject(stored)
  const projects = records(TABLES.projects, projectCodec).map((project) =>
    withTotal(project, projectRows.get(project.id)?.get(TABLES.chapters)),
  )
  const settingsRow = stored.get(TABLES.appSettings)?.find((row) => row.id === 1)
  const settings = appSettingsCodec.fromRow(settingsRow ?? { selected_project_id: projects[0]?.id })
  const held = books ? projects.filter(({ id }) => books.includes(id)) : projects
  const chapters = () => held.flatMap(({ id }) => projectRows.get(id)?.get(TABLES.chapters) ?? [])
  return {
    ...(coldChapterBodies && projects.length > 0 && coldChapterFields(chapters())),
    theme: settings.theme,
    selectedProjectId: projects.length > 0 ? settings.selectedProjectId : '',
    knowledgeDocuments: records(TABLES.knowledgeDocuments, knowledgeDocumentCodec),
    referenceWorks: records(TABLES.referenceWorks, referenceWorkCodec),
    projects,
    workspaces: Object.fromEntries(held.map(({ id }) => [id, decodeWorkspace(projectRows.get(id))])),
    appSettings: settings.appSettings,
    coverWorkbenchHistory: records(TABLES.coverWorkbenchHistory, coverHistoryCodec),
  }
}
