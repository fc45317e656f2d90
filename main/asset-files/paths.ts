import { join } from 'node:path'
import { relativeManagedPath } from '@main/support/managed-path'
import { isAssetRelativePath, slashedPath } from '@shared/images/references'
import { choice, trimmedText } from '@shared/values'

export const ASSETS_DIR_NAME = 'assets'

export const VOICE_EXTENSIONS = ['wav', 'mp3', 'ogg', 'opus', 'm4a', 'aac']

const KINDS = ['character', 'scene', 'prop', 'episode', 'visual-style', 'cover', 'cover-history', 'generic'] as const

export type ProjectAssetKind = (typeof KINDS)[number]

export const projectAssetKindOf = (value: unknown): ProjectAssetKind => choice(trimmedText(value), KINDS, 'generic')

export interface ProjectAssetPlace {
  projectId: string
  kind: ProjectAssetKind
  entityId?: string
}

/** The folder of a kind and, where it has one folder per entity, the name that stands in for a missing id. */
const FOLDERS: Partial<Record<string, [folder: string, entity?: string]>> = {
  character: ['characters', 'character'],
  scene: ['scenes', 'scene'],
  prop: ['props', 'prop'],
  episode: ['episodes', 'episode'],
  'visual-style': ['visual-style', 'reference'],
  cover: ['covers'],
  'cover-history': ['covers'],
}

/** One path segment that every file system accepts. The ids and names that the studio makes pass unchanged. */
export function sanitizeSegment(value: unknown, fallback: string): string {
  const segment = trimmedText(value)
    .replace(/[\p{Cc}<>:"/\\|?*]/gu, '-')
    .replace(/[. ]+$/, '')
  return segment || fallback
}

function cleanExtension(ext: string | undefined, fallback: string): string {
  return sanitizeSegment(trimmedText(ext).replace(/^\./, ''), fallback)
}

export function projectAssetFolder({ projectId, kind, entityId }: ProjectAssetPlace): string {
  const [folder, entity] = FOLDERS[kind] ?? ['misc']
  const path = `${ASSETS_DIR_NAME}/projects/${sanitizeSegment(projectId, 'project')}/${folder}`
  return entity ? `${path}/${sanitizeSegment(entityId, entity)}` : path
}

export function buildProjectAssetRelativePath(input: ProjectAssetPlace & { fileName?: string; ext?: string }): string {
  const fileName = sanitizeSegment(input.fileName, `${Date.now()}.${cleanExtension(input.ext, 'png')}`)
  return `${projectAssetFolder(input)}/${fileName}`
}

export function buildProjectCharacterVoiceRelativePath(input: {
  projectId: string
  characterId: string
  voiceId: string
  ext: string
}): string {
  const ext = cleanExtension(input.ext, 'wav').toLowerCase()
  if (!VOICE_EXTENSIONS.includes(ext)) throw new Error('角色声音格式不受支持')
  const folder = projectAssetFolder({ projectId: input.projectId, kind: 'character', entityId: input.characterId })
  return `${folder}/voices/${sanitizeSegment(input.voiceId, String(Date.now()))}.${ext}`
}

/** The stored form of a path. Stored paths can come from imported files, so whatever could lead elsewhere is refused. */
export function normalizeAssetRelativePath(relativePath: unknown): string {
  const path = slashedPath(relativePath)
  if (!isAssetRelativePath(path)) throw new Error('资源路径越界')
  return path
}

/** Everything that opens a stored path goes through here. */
export function assetFilePathFromRelative(dataDirectory: string, relativePath: unknown): string {
  const file = join(dataDirectory, ...normalizeAssetRelativePath(relativePath).split('/'))
  if (!relativeManagedPath(join(dataDirectory, ASSETS_DIR_NAME), file)) throw new Error('资源路径越界')
  return file
}
