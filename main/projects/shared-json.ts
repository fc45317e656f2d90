import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { writePrivateFile } from '@main/support/atomic-file'
import { getWorkspaceFilePath } from '@main/workspace/paths'
import { isRecord, parseJson, type UnknownRecord } from '@shared/values'
import { statIfPresent, validateCleanupPaths } from './cleanup-paths'
import { legacyCanvasPath, type ProjectPlace, userDataRoot } from './places'

const OWNER_MEMBERS = ['projectId', 'localProjectId', 'project_id']
const LEGACY_CANVAS_FILES = [
  'story-workspace.json',
  'person-replacement-workspace.json',
  '.output_index.json',
  '.gen_seq_state.json',
]

export interface SharedJsonQuery extends ProjectPlace {
  protectedProjectIds?: readonly string[]
}

/** The files that hold entries of several projects. Fails on one that cannot be read safely. */
export function readSharedJsonFiles({ dataDir }: SharedJsonQuery) {
  const files = [
    getWorkspaceFilePath(dataDir),
    ...LEGACY_CANVAS_FILES.map((name) => legacyCanvasPath(dataDir, 'user', name)),
  ]
  validateCleanupPaths(userDataRoot(dataDir), files)
  return files.filter(statIfPresent).map((file) => ({ file, text: readFileSync(file, 'utf8') }))
}

/** The value without what belongs to the project; nothing when all of it does. */
function withoutProject(stored: unknown, { projectId, protectedProjectIds }: SharedJsonQuery): unknown {
  const protectedIds = new Set<unknown>(protectedProjectIds)

  function pruneRecord(record: UnknownRecord, isProjectList: boolean): UnknownRecord | undefined {
    const owners = OWNER_MEMBERS.map((member) => record[member])
    if ((isProjectList && record.id === projectId) || owners.includes(projectId)) return undefined
    if (protectedIds.has(record.id) || owners.some((owner) => typeof owner === 'string' && owner)) return record
    const members = Object.entries(record)
      .filter(([name]) => name !== projectId)
      .map(([name, member]) => [name, protectedIds.has(name) ? member : prune(member, name === 'projects')])
    return Object.fromEntries(members.filter(([, member]) => member !== undefined))
  }

  function prune(value: unknown, isProjectList: boolean): unknown {
    if (Array.isArray(value))
      return value.map((item) => prune(item, isProjectList)).filter((item) => item !== undefined)
    if (isRecord(value)) return pruneRecord(value, isProjectList)
    if (typeof value !== 'string') return value
    return value === projectId || value.replaceAll('\\', '/').includes(`/${projectId}/`) ? undefined : value
  }

  return prune(stored, false)
}

export async function cleanProjectSharedJson(query: SharedJsonQuery): Promise<void> {
  for (const { file, text } of readSharedJsonFiles(query)) {
    const stored = parseJson(text)
    if (stored === undefined) {
      // Failing here would make the project impossible to delete.
      console.warn('[project-cleanup] left a shared file alone that does not parse:', basename(file))
      continue
    }
    const pruned = JSON.stringify(withoutProject(stored, query)) ?? '{}'
    if (pruned !== JSON.stringify(stored)) await writePrivateFile(file, pruned)
  }
}
