// The JSON entries of an archive, written and read.
import { normalizeStoredKnowledgeDocuments } from '@shared/knowledge/documents'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { normalizeProjectRecord } from '@shared/projects/normalize'
import { isPlainFileName } from '@shared/transfer/file-names'
import { asRecord, groupBy, isRecord, nowIso, uniqueBy } from '@shared/values'
import { normalizeWorkspace } from '@shared/workspace/normalize'
import { ARCHIVED_FIELDS, WORKSPACE_FIELDS } from './fields'
import { ALL_ARCHIVE_MODULES, type ProjectArchiveModule } from './modules'
import { type ArchiveRecords, EXPORTING_APP, type ProjectArchiveManifest } from './types'

export const MANIFEST_ENTRY = 'manifest.json'
export const PROJECT_ENTRY = 'project.json'
const DOCUMENTS_ENTRY = 'workspace/knowledgeDocuments.json'
const WORKS_ENTRY = 'workspace/referenceWorks.json'
const SCENES_ENTRY = 'workspace/scenes.json'

const FIELDS_BY_ENTRY = groupBy(WORKSPACE_FIELDS, (field) => `workspace/${ARCHIVED_FIELDS[field].entry}.json`)

export const RECORD_ENTRIES = [PROJECT_ENTRY, ...FIELDS_BY_ENTRY.keys(), DOCUMENTS_ENTRY, WORKS_ENTRY]

export const damagedEntry = (name: string) => new Error(`归档包内的文件已损坏：${name}`)

export function buildManifest(records: ArchiveRecords, assetCount: number, appVersion: string): ProjectArchiveManifest {
  const { project, workspace, knowledgeDocuments, referenceWorks } = records
  const counts: Partial<Record<ProjectArchiveModule, number>> = {
    project: 1,
    workflowDocuments: workspace.outlineVolumes.flatMap((volume) => volume.workflowDocuments).length,
    knowledgeDocuments: knowledgeDocuments.length,
    referenceWorks: referenceWorks.length,
    referenceNovelAssets: assetCount,
  }
  for (const field of WORKSPACE_FIELDS) {
    const [module] = ARCHIVED_FIELDS[field].modules
    if (!module || !ARCHIVED_FIELDS[field].counted) continue
    const value = workspace[field]
    counts[module] = (counts[module] ?? 0) + (Array.isArray(value) ? value.length : Number(Boolean(value)))
  }
  return {
    app: EXPORTING_APP,
    archiveVersion: '1.0',
    appVersion,
    projectId: project.id,
    projectTitle: project.title,
    exportedAt: nowIso(),
    modules: Object.fromEntries(ALL_ARCHIVE_MODULES.map((module) => [module, { count: counts[module] ?? 0 }])),
  }
}

/** The value of each entry by its name. */
export function entriesOf({ project, workspace, knowledgeDocuments, referenceWorks }: ArchiveRecords) {
  const entries = new Map<string, unknown>([[PROJECT_ENTRY, project]])
  for (const [name, fields] of FIELDS_BY_ENTRY) {
    const members = fields.map((field) => [field, workspace[field] ?? ARCHIVED_FIELDS[field].absent] as const)
    entries.set(name, members.length > 1 ? Object.fromEntries(members) : members[0]?.[1])
  }
  return entries.set(DOCUMENTS_ENTRY, knowledgeDocuments).set(WORKS_ENTRY, referenceWorks)
}

/** Something else where a list belongs would be read as an empty one, and an overwrite would empty the module. */
function readValue(name: string, value: unknown, absent: unknown): unknown {
  if (Array.isArray(absent) && !Array.isArray(value ?? absent)) throw damagedEntry(name)
  return value ?? absent
}

function membersOf(name: string, value: unknown) {
  // Before there were scene families, the entry held the scenes alone.
  if (name === SCENES_ENTRY && Array.isArray(value)) return { sceneLocations: value }
  if (!isRecord(value ?? {})) throw damagedEntry(name)
  return asRecord(value)
}

/** Normalized, but not yet by the rules of a project kind: those are the target's. */
export function recordsOf(entries: ReadonlyMap<string, unknown>): ArchiveRecords {
  const fields = [...FIELDS_BY_ENTRY].flatMap(([name, fields]) =>
    fields.map((field) => {
      const value = fields.length > 1 ? membersOf(name, entries.get(name))[field] : entries.get(name)
      return [field, readValue(name, value, ARCHIVED_FIELDS[field].absent)]
    }),
  )
  const listAt = (name: string) => readValue(name, entries.get(name), [])
  const works = normalizeReferenceWorks(listAt(WORKS_ENTRY)).filter(({ id }) => isPlainFileName(id))
  return {
    project: normalizeProjectRecord(membersOf(PROJECT_ENTRY, entries.get(PROJECT_ENTRY))),
    workspace: normalizeWorkspace(Object.fromEntries(fields)),
    knowledgeDocuments: uniqueBy(normalizeStoredKnowledgeDocuments(listAt(DOCUMENTS_ENTRY)), ({ id }) => id),
    referenceWorks: uniqueBy(works, ({ id }) => id),
  }
}
