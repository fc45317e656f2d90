import { normalizeStoredKnowledgeDocuments } from '@shared/knowledge/documents'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { normalizeCoverWorkbenchHistory } from '@shared/projects/cover-history'
import { normalizeProjectRecord } from '@shared/projects/normalize'
import type { ProjectRecord } from '@shared/projects/types'
import { normalizeStoredAppSettings } from '@shared/settings/normalize'
import { asRecord, asText, idText, isRecord, recordList, type UnknownRecord, uniqueBy } from '@shared/values'
import { DEFAULT_THEME, readChapterWordCounts, readCloudSyncGeneration } from './envelope'
import { normalizeProjectWorkspaceData, normalizeWorkspace } from './normalize'
import type { ProjectWorkspace, WorkspacePayload } from './types'

/** What a project's story consists of, in old workspace files and in exported projects alike. */
export const STORY_COLLECTIONS = [
  'worldviewEntries',
  'characters',
  'organizations',
  'characterRelationships',
  'organizationMemberships',
  'sceneFamilies',
  'sceneLocations',
  'propItems',
  'inspirationEntries',
  'outlineVolumes',
  'outlineItems',
  'chapters',
  'chapterVersions',
] satisfies (keyof ProjectWorkspace)[]

/** What stood at the top of a payload while it held one project only. */
const LEGACY_COLLECTIONS = [...STORY_COLLECTIONS, 'messages']

// Snapshots are replaced, never changed in place, so what came out of here once needs no second pass.
// A changed copy of a snapshot still shares the workspaces of all its other projects.
const normalizedPayloads = new WeakMap<object, WorkspacePayload>()
const normalizedProjects = new WeakMap<object, ProjectRecord>()
const normalizedWorkspaces = new WeakMap<object, { owner: string; workspace: ProjectWorkspace }>()

/** The top-level collections go to the selected project, or to the first when the selection names none. */
export function buildWorkspaceMapFromLegacy(
  value: unknown,
  selectedProjectId: string,
): Record<string, ProjectWorkspace> {
  const payload = asRecord(value)
  const projects = recordList(payload.projects)
  const owner = projects.find((project) => idText(project.id) === selectedProjectId) ?? projects[0]
  const collections = Object.fromEntries(LEGACY_COLLECTIONS.map((name) => [name, payload[name]]))
  return Object.fromEntries(
    projects.map((project) => [
      idText(project.id),
      normalizeProjectWorkspaceData(project === owner ? collections : undefined, { projectKind: project.projectKind }),
    ]),
  )
}

/** What came out of here before is answered as it is. */
export function normalizeWorkspaceOf(
  { id: projectId, projectKind }: Pick<ProjectRecord, 'id' | 'projectKind'>,
  stored: unknown,
): ProjectWorkspace {
  const owner = `${projectKind}:${projectId}`
  const known = isRecord(stored) ? normalizedWorkspaces.get(stored) : undefined
  if (known?.owner === owner) return known.workspace
  const workspace = normalizeProjectWorkspaceData(stored, { projectKind, projectId })
  normalizedWorkspaces.set(workspace, { owner, workspace })
  return workspace
}

function projectOf(stored: UnknownRecord): ProjectRecord {
  const project = normalizedProjects.get(stored) ?? normalizeProjectRecord(stored)
  // The unchanged projects of an abridged payload come again as they were sent.
  for (const form of [stored, project]) normalizedProjects.set(form, project)
  return project
}

type Taken = Readonly<Record<string, ProjectWorkspace>>

/** One whose project is not listed is kept, without the rules of a kind. */
function normalizeWorkspaces(
  stored: UnknownRecord,
  projects: ProjectRecord[],
  taken: Taken,
): Record<string, ProjectWorkspace> {
  const listed = new Map(projects.map((project) => [project.id, project]))
  const workspaces = Object.entries(stored).map(([projectId, workspace]) => {
    const project = listed.get(projectId)
    const normalize = () =>
      project ? normalizeWorkspaceOf(project, workspace) : normalizeWorkspace(workspace, projectId)
    return [projectId, taken[projectId] ?? normalize()]
  })
  return Object.fromEntries(workspaces)
}

/**
 * Any stored or received payload as the host holds it. The explicit deletions belong to one save request
 * and are left out: read them from the request with `readExplicitCloudDeletes`. Workspaces in `taken` stay as they are.
 */
export function normalizeWorkspacePayload(value: unknown, taken: Taken = {}): WorkspacePayload {
  const stored = asRecord(value)
  const known = normalizedPayloads.get(stored)
  if (known) return known
  // Two entries of one id are one project: there is only one workspace for them.
  const projects = uniqueBy(recordList(stored.projects).map(projectOf), ({ id }) => id)
  const selectedProjectId = idText(stored.selectedProjectId ?? projects[0]?.id)
  const workspaces = isRecord(stored.workspaces)
    ? stored.workspaces
    : buildWorkspaceMapFromLegacy({ ...stored, projects }, selectedProjectId)
  const generation = readCloudSyncGeneration(stored)
  const payload: WorkspacePayload = {
    theme: asText(stored.theme, DEFAULT_THEME),
    ...(generation !== undefined && { __cloudSyncGeneration: generation }),
    ...(Array.isArray(stored.__coldChapterIds) && { __coldChapterIds: stored.__coldChapterIds.map(String) }),
    ...(isRecord(stored.__chapterWordCounts) && { __chapterWordCounts: readChapterWordCounts(stored) }),
    selectedProjectId,
    projects,
    workspaces: normalizeWorkspaces(workspaces, projects, taken),
    knowledgeDocuments: normalizeStoredKnowledgeDocuments(stored.knowledgeDocuments),
    referenceWorks: normalizeReferenceWorks(stored.referenceWorks),
    appSettings: normalizeStoredAppSettings(stored.appSettings),
    coverWorkbenchHistory: normalizeCoverWorkbenchHistory(stored.coverWorkbenchHistory),
  }
  if (Object.keys(taken).length === 0) normalizedPayloads.set(payload, payload)
  return payload
}
