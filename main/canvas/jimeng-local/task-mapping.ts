// What a request of the canvas means for the author's own Jimeng account, and where the canvas finds the results.
import { basename, dirname, resolve, sep } from 'node:path'
import { STATIC_VIDEO_MODELS } from '@main/jimeng/sidecar/model-tables'
import { readLimited } from '@main/support/download'
import { relativeManagedPath } from '@main/support/managed-path'
import { CLOUD_IDENTIFIER } from '@shared/canvas/errors/node-error'
import { normalizeCanvasMediaRefs } from '@shared/canvas/media-references'
import type { JimengTaskOutput, JimengTaskOwner } from '@shared/jimeng/tasks'
import { finiteNumber, scalarText, trimmedText, type UnknownRecord } from '@shared/values'

const MAX_BODY_BYTES = 2 * 1024 * 1024
const MAX_REFERENCES = 10
const OWN_MODEL = 'jimeng-local/'
const DEFAULT_IMAGE_MODEL = 'jimeng-local/image-5.0-lite'
const DEFAULT_SECONDS = 5

/** In the order in which a name is searched for them. */
const IMAGE_MODELS = [
  ['5.0', DEFAULT_IMAGE_MODEL],
  ['4.7', 'jimeng-local/image-4.7'],
  ['4.6', 'jimeng-local/image-4.6'],
  ['4.5', 'jimeng-local/image-4.5'],
  ['4.1', 'jimeng-local/image-4.1'],
  ['4.0', 'jimeng-local/image-4.0'],
] as const

/** The names and keys by which a canvas may call a video model, in lower case. */
export const CANVAS_VIDEO_MODEL_MAP: ReadonlyMap<string, string> = new Map(
  STATIC_VIDEO_MODELS.flatMap(({ id, name, modelReqKey }) => [
    [name.toLowerCase(), id],
    [modelReqKey.toLowerCase(), id],
  ]),
)

const OWNER_FIELDS = {
  projectId: ['projectId', 'project_id'],
  chapterId: ['chapterId', 'chapter_id', 'episodeId'],
  nodeId: ['nodeId', 'node_id'],
  targetClipId: ['targetClipId', 'target_clip_id', 'clipId'],
}

/** A picture or a sound goes by its address, so a request is never large. */
export const readBody = (request: AsyncIterable<Uint8Array>, maxBytes = MAX_BODY_BYTES) =>
  readLimited(request, maxBytes, () => new Error('BODY_TOO_LARGE'))

const modelNameOf = ({ model, modelVersion }: UnknownRecord) =>
  (trimmedText(model) || trimmedText(modelVersion)).toLowerCase()

export function resolveCanvasImageModel(parameters: UnknownRecord): string {
  const name = modelNameOf(parameters)
  const [, known] = IMAGE_MODELS.find(([version]) => name.includes(version)) ?? []
  return known ?? (name.startsWith(OWN_MODEL) ? name : DEFAULT_IMAGE_MODEL)
}

export function resolveCanvasImageReferences(parameters: UnknownRecord, canvasOrigin: string): string[] {
  const { images, inputUrls, referenceImagePaths, inputUrlsBySlot } = parameters
  const lists = [images, inputUrls, referenceImagePaths, inputUrlsBySlot]
  const references = new Set(lists.flatMap((list) => normalizeCanvasMediaRefs(list, canvasOrigin)))
  if (references.size) return [...references].slice(0, MAX_REFERENCES)
  const { reference_image_path, referenceImagePath, image } = parameters
  return normalizeCanvasMediaRefs([reference_image_path || referenceImagePath || image], canvasOrigin)
}

export function resolveCanvasVideoModel(parameters: UnknownRecord): string {
  const name = modelNameOf(parameters)
  const model = CANVAS_VIDEO_MODEL_MAP.get(name) ?? (name.startsWith(OWN_MODEL) ? name : undefined)
  if (model) return model
  throw new Error(`JIMENG_LOCAL_UNSUPPORTED_VIDEO_MODEL:${name || 'empty'}`)
}

/** In whole seconds. */
export function resolveCanvasVideoDuration(parameters: UnknownRecord): number {
  const { duration, videoDuration, durationSec, seconds, video_duration } = parameters
  const given = [duration, videoDuration, durationSec, seconds, video_duration].map(finiteNumber)
  return Math.max(1, Math.round(given.find((value) => value !== undefined && value > 0) ?? DEFAULT_SECONDS))
}

export function resolveTaskIdentity(parameters: UnknownRecord): Omit<JimengTaskOwner, 'canvasOutputRoot'> {
  const owner = Object.entries(OWNER_FIELDS).flatMap(([name, fields]) => {
    const id = fields.map((field) => scalarText(parameters[field])).find(Boolean)
    return id ? [[name, id]] : []
  })
  return Object.fromEntries(owner)
}

/** Whether the folder is the one of this chapter, which the canvas serves under both ids. */
function isScoped(root: string, { projectId = '', chapterId = '' }: JimengTaskOwner): boolean {
  const areSafe = [projectId, chapterId].every((id) => CLOUD_IDENTIFIER.test(id))
  return areSafe && basename(root) === chapterId && basename(dirname(root)) === projectId
}

/** The files of a task by the paths under which the canvas backend serves them; by an address where there is no file. */
export function normalizeCanvasTaskOutputs(
  outputs: readonly JimengTaskOutput[],
  canvasOutputRoot: string | undefined,
  scope: JimengTaskOwner,
): JimengTaskOutput[] {
  return outputs.flatMap(({ localPath, url, mimeType }): JimengTaskOutput[] => {
    if (localPath && canvasOutputRoot) {
      const root = resolve(canvasOutputRoot)
      const path = relativeManagedPath(root, resolve(localPath))
      const folders = isScoped(root, scope) ? [scope.projectId, scope.chapterId] : []
      if (path) return [{ localPath: ['output', ...folders, ...path.split(sep)].join('/'), mimeType }]
    }
    return url ? [{ url, mimeType }] : []
  })
}
