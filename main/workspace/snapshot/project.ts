// One project is read and written as a library that holds nothing else.
import { chapterKey } from '@shared/chapters/chapter-key'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import type { ProjectRecord } from '@shared/projects/types'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'
import { TABLES, type Table } from '../rows/tables'
import type { ReadOptions } from './read'

/** What is left out unless it is asked for. */
export interface ProjectParts {
  /** The `content` of its chapters. */
  bodies?: boolean
  /** The knowledge documents that are filed under it. */
  documents?: boolean
  /** The versions of its chapters. What is written without them leaves them as they are. */
  versions?: boolean
}

export interface ProjectContent {
  project: ProjectRecord
  workspace: ProjectWorkspace
  knowledgeDocuments: KnowledgeDocument[]
}

export interface ProjectSnapshot extends ProjectContent {
  /** By chapter id, the character counts of the chapters that came without their body. */
  coldWordCounts: Record<string, number>
}

const LIBRARY_TABLES: Table[] = [TABLES.appSettings, TABLES.referenceWorks, TABLES.coverWorkbenchHistory]

export function projectReadOptions(projectId: string, { bodies, documents, versions }: ProjectParts = {}): ReadOptions {
  function isWanted(table: Table): boolean | undefined {
    if (table === TABLES.chapterVersions) return versions
    return table === TABLES.knowledgeDocuments ? documents : !LIBRARY_TABLES.includes(table)
  }
  return { projectId, coldChapterBodies: !bodies, tables: Object.values(TABLES).filter(isWanted) }
}

/** Normalized. */
export function projectOf(snapshot: WorkspacePayload, projectId: string): ProjectSnapshot | undefined {
  const { projects, workspaces, knowledgeDocuments, __chapterWordCounts = {} } = normalizeWorkspacePayload(snapshot)
  const project = projects.find(({ id }) => id === projectId)
  const workspace = workspaces[projectId]
  if (!project || !workspace) return undefined
  const counts = workspace.chapters.flatMap(({ id }) => {
    const count = __chapterWordCounts[chapterKey(projectId, id)]
    return count === undefined ? [] : [[id, count] as const]
  })
  return {
    project,
    workspace,
    knowledgeDocuments: knowledgeDocuments.filter((document) => document.projectId === projectId),
    coldWordCounts: Object.fromEntries(counts),
  }
}

export function withProject(snapshot: WorkspacePayload, content: ProjectContent): WorkspacePayload {
  const { project, workspace, knowledgeDocuments } = content
  return { ...snapshot, projects: [project], workspaces: { [project.id]: workspace }, knowledgeDocuments }
}
