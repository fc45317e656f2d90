import { groupVolumePrefix } from '@shared/fusion/outline-volumes'
import { slashedPath } from '@shared/images/references'
import { asText, isRecord, recordList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'

/** From old id to new id. */
export type EntityIdMap = ReadonlyMap<string, string>

export type CollectionWithIds = {
  [Field in keyof ProjectWorkspace]: ProjectWorkspace[Field] extends { id: string }[] ? Field : never
}[keyof ProjectWorkspace]

/**
 * The id prefix per collection. Rows are keyed by id across all projects, so a copy that kept an id would take the
 * original's row: the type makes sure that no collection is missed.
 */
export const ENTITY_COLLECTIONS: Readonly<Record<CollectionWithIds, string>> = {
  worldviewEntries: 'world',
  characters: 'character',
  organizations: 'org',
  characterRelationships: 'relationship',
  organizationMemberships: 'membership',
  sceneFamilies: 'scene-family',
  sceneLocations: 'scene',
  propItems: 'prop',
  inspirationEntries: 'inspiration',
  outlineVolumes: 'volume',
  outlineItems: 'outline',
  chapters: 'chapter',
  chapterVersions: 'version',
  chapterParallelDocuments: 'parallel',
  globalAssistantSessions: 'global-assistant-session',
  messages: 'msg',
  aiRuns: 'ai-run',
  plotThreads: 'thread',
}

const ID_FIELD = /^(?:id|sceneRef|sourceSceneRefs)$|Ids?$/
const ASSET_KEY = /^((?:character|scene|prop):)(.+)$/
const LEDGER_FIELDS = ['characters', 'scenes', 'props']

/** The asset folders that hold one folder per entity, named by its id. */
export const ENTITY_FOLDERS = ['characters', 'scenes', 'props', 'episodes']

/** Whether an id can name a folder as it stands. */
export const isFolderName = (id: string) => /^[A-Za-z\d][\w-]{0,255}$/.test(id)

export function createWorkspaceEntityIdMap(
  workspace: Partial<ProjectWorkspace>,
  createId: (prefix: string) => string,
): Map<string, string> {
  const idMap = new Map<string, string>()
  const add = (records: unknown, prefix: string) => {
    for (const record of recordList(records)) {
      const id = asText(record.id)
      if (id && !idMap.has(id)) idMap.set(id, createId(groupVolumePrefix(id) ?? prefix))
    }
  }
  for (const [collection, prefix] of Object.entries(ENTITY_COLLECTIONS)) add(Reflect.get(workspace, collection), prefix)
  // `messages` holds those of the active session only.
  for (const session of recordList(workspace.globalAssistantSessions))
    add(session.messages, ENTITY_COLLECTIONS.messages)
  return idMap
}

/** A copy of any structure in which every id and every reference to one is the new id. */
export function remapWorkspaceEntityIds<T>(structure: T, idMap: EntityIdMap): T {
  const newId = (id: string) => idMap.get(id) ?? id

  function remapText(text: string, field: string): string {
    if (field === 'assetKey') return text.replace(ASSET_KEY, (_, kind: string, id: string) => kind + newId(id))
    return ID_FIELD.test(field) ? newId(text) : text
  }

  function remap(value: unknown, field: string, parentField: string): unknown {
    if (typeof value === 'string') return remapText(value, field)
    if (Array.isArray(value)) return value.map((entry) => remap(entry, field, parentField))
    if (!isRecord(value)) return value
    const isLedger = parentField === 'assetExtractionState' && LEDGER_FIELDS.includes(field)
    // What a proposal knows of the records that it may mean.
    const isKeyedById = isLedger || field === 'known'
    return Object.fromEntries(
      Object.entries(value).map(([key, entry]) => [isKeyedById ? newId(key) : key, remap(entry, key, field)]),
    )
  }

  return remap(structure, '', '') as T
}

/** The project in whose folder a stored path lies; nothing for any other text. */
export function assetFolderOwner(path: string): string | undefined {
  return /^assets\/projects\/([^/]+)\//.exec(slashedPath(path))?.[1]
}

/** Moves a path of the source project into the target's folder; any other text comes back as it was given. */
export function remapCopiedProjectAssetPath(
  path: string,
  sourceProjectId: string,
  targetProjectId: string,
  idMap?: EntityIdMap,
): string {
  const [root, projects, projectId, ...rest] = slashedPath(path).split('/')
  if (root !== 'assets' || projects !== 'projects' || projectId !== sourceProjectId) return path
  const [folder = '', entityId] = rest
  if (entityId && ENTITY_FOLDERS.includes(folder)) rest[1] = idMap?.get(entityId) ?? entityId
  return [root, projects, targetProjectId, ...rest].join('/')
}

/** Stored paths of files that were copied under another name, each with the path of its copy. */
export type RenamedAssets = [from: string, to: string][]

export type MovePath = (path: string) => string

/** Where each of the source's files lies after the host has copied them. */
export function assetPathMove(
  sourceProjectId: string,
  targetProjectId: string,
  { idMap, renamed }: { idMap?: EntityIdMap; renamed?: RenamedAssets },
): MovePath {
  const copies = new Map(renamed)
  return (path) =>
    copies.get(slashedPath(path)) ?? remapCopiedProjectAssetPath(path, sourceProjectId, targetProjectId, idMap)
}

/** The name for a copy whose own is taken by another file. */
export const withContentMark = (name: string, sha256: string) =>
  name.replace(/(\.[^./]*)?$/, `-${sha256.slice(0, 16)}$1`)

const withoutContentMark = (name: string) => name.replace(/-[\da-f]{16}(\.[^./]*)?$/, '$1')

/** A borrowed file and its copy differ in whose folders they lie in, and maybe in the mark. */
function placeInAnyFolder(path: string): string {
  const [folder = '', entityId, ...rest] = slashedPath(path).split('/').slice(3)
  return [folder, ...(ENTITY_FOLDERS.includes(folder) ? [] : [entityId]), ...rest].join('/')
}

export function isCopyOf(copy: string, borrowed: string): boolean {
  const [place, wanted] = [placeInAnyFolder(copy), placeInAnyFolder(borrowed)]
  return place === wanted || withoutContentMark(place) === wanted
}
