// Where each kind of record names its files. Copies, archives, clean-ups and the cloud all ask here, so that none of them
// forgets a new field.
import type { WorkspaceAssetCandidateKind } from '@shared/cloud-sync/asset-paths'
import { isRecord, parseJson, type UnknownRecord } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { normalizeWorkspaceImagePaths } from './references'
import type { ImageEntityType } from './types'

export interface FileField {
  /** The members that lead to it. One that holds a list stands for each of its entries. */
  at: string
  /** Nothing for a picture that another field lists. */
  kind?: WorkspaceAssetCandidateKind
  /** The name that the journal of deletions has for this list of pictures. */
  collection?: string
  /** What the files are called whose pictures came inside the record. Each save looks for them: the column needs an index. */
  stem?: string
  /** Whatever holds the path is nothing without its file. */
  isWhole?: true
  /** Each file belongs to the entry that holds it, or to this id. */
  owner?: 'entry' | 'project-palette'
}

/** The cards that have pictures, and the list of a workspace that holds them. */
export const CARD_LISTS = {
  character: 'characters',
  scene_location: 'sceneLocations',
  scene_family: 'sceneFamilies',
  prop_item: 'propItems',
} as const satisfies Record<ImageEntityType, keyof ProjectWorkspace>

const style = { kind: 'visual-style-image', isWhole: true } as const
const voice = { kind: 'character-audio' } as const

/** By the type that a record has in the cloud. */
export const FILE_FIELDS = {
  project: [
    { at: 'cover', kind: 'cover' },
    { at: 'coverHistory.cover', kind: 'cover-history', owner: 'entry' },
  ],
  character: [
    { at: 'avatar', kind: 'character-avatar' },
    { at: 'characterImages', kind: 'character-image', collection: 'character_images', stem: 'character' },
    {
      at: 'appearanceVariants.images',
      kind: 'character-image',
      collection: 'character_appearance_variant_images',
      stem: 'appearance',
    },
    { at: 'appearanceVariants.drawnFrom' },
    { at: 'voiceReference.audioPath', ...voice, isWhole: true },
    { at: 'voiceReferenceHistory.audioPath', ...voice },
  ],
  scene_location: [
    { at: 'sceneImages', kind: 'scene-image', collection: 'scene_images', stem: 'scene' },
    {
      at: 'colorPaletteImages',
      kind: 'scene-image',
      collection: 'scene_color_palette_images',
      stem: 'scene-palette',
    },
  ],
  scene_family: [
    { at: 'colorPaletteImages', kind: 'scene-image' },
    { at: 'spatialBlueprint.blueprintImages', kind: 'scene-image', collection: 'scene_family_blueprint_images' },
    {
      at: 'spatialBlueprint.cleanBlueprintImages',
      kind: 'scene-image',
      collection: 'scene_family_clean_blueprint_images',
    },
  ],
  prop_item: [{ at: 'propImages', kind: 'prop-image', collection: 'prop_images', stem: 'prop' }],
  chapter_asset_association: [
    { at: 'overrides.temporaryImages.path', ...style },
    { at: 'overrides.cloudAssetRefs.localCachePath' },
    { at: 'overrides.imageOverrides.imagePath' },
  ],
  visual_style_profile: [
    { at: 'references.sourcePath', ...style, owner: 'entry' },
    { at: 'references.cleanPath', ...style, owner: 'entry' },
    { at: 'projectPalette.imagePath', ...style, owner: 'project-palette' },
    { at: 'projectPalette.earlierCards.imagePath', ...style, owner: 'project-palette' },
  ],
} as const satisfies Record<string, readonly FileField[]>

type TypeWithFiles = keyof typeof FILE_FIELDS

export const fileFieldsOf = (type: string): readonly FileField[] =>
  Object.hasOwn(FILE_FIELDS, type) ? FILE_FIELDS[type as TypeWithFiles] : []

/** Without what holds the path of a picture that another field lists. */
export const pictureFieldsOf = (type: string): readonly FileField[] =>
  fileFieldsOf(type).filter(({ kind }) => kind && kind !== 'character-audio')

/** The list whose first picture is the cover of a card. */
export const mainListOf = (type: string): string =>
  pictureFieldsOf(type).find(({ kind }) => kind?.endsWith('-image'))?.at ?? 'propImages'

/** The pictures of a character, scene or prop, or the palettes of a family. Nothing when there is no such entity. */
export function mainImagesOf(
  workspace: ProjectWorkspace,
  { entityType, entityId }: { entityType: ImageEntityType; entityId: string },
): string[] | undefined {
  const records: readonly { id: string }[] = workspace[CARD_LISTS[entityType]]
  const record = records.find(({ id }) => id === entityId)
  return record && Reflect.get(record, mainListOf(entityType))
}

const memberOf = ({ at }: FileField) => at.replace(/\..*/, '')

/** The host's column that holds the field. */
export function columnOf(field: FileField): string {
  const name = memberOf(field).replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
  return field.kind === 'character-avatar' ? name : `${name}_json`
}

export interface NamedFile {
  path: unknown
  field: FileField
  /** The record that holds the path or its list: a look of a character, say. */
  entry: UnknownRecord
  position: number
}

/** Every value that stands where a path belongs. */
export function filesNamedBy(type: string, record: unknown, fields = fileFieldsOf(type)): NamedFile[] {
  function read(value: unknown, members: readonly string[], field: FileField): NamedFile[] {
    if (Array.isArray(value)) return value.flatMap((entry) => read(entry, members, field))
    const [member, ...rest] = members
    if (!isRecord(value) || member === undefined) return []
    if (rest.length > 0) return read(value[member], rest, field)
    return [value[member]].flat().map((path, position) => ({ path, field, entry: value, position }))
  }
  return fields.flatMap((field) => read(record, field.at.split('.'), field))
}

/** The same of a row in the host's table, for its pictures. */
export function filesOfRow(type: string, row: UnknownRecord, fields = pictureFieldsOf(type)): NamedFile[] {
  const members = fields.map((field) => {
    const column = columnOf(field)
    return [memberOf(field), column.endsWith('_json') ? parseJson(row[column]) : row[column]]
  })
  return filesNamedBy(type, Object.fromEntries(members), fields)
}

/** The pictures that an author adds and deletes one by one. */
export const listedImages = (type: ImageEntityType, record: unknown): string[] =>
  normalizeWorkspaceImagePaths(
    filesNamedBy(type, record).flatMap(({ path, field }) => (field.collection ? [path] : [])),
  )

/** Answers nothing for a file that the record is to lose. */
type Change = (path: string) => string | undefined

function changedAt(value: unknown, members: readonly string[], change: Change, isWhole = false): unknown {
  if (Array.isArray(value))
    return value.map((entry) => changedAt(entry, members, change, isWhole)).filter((entry) => entry !== undefined)
  const [member, ...rest] = members
  if (member === undefined) return typeof value === 'string' ? change(value) : value
  if (!isRecord(value) || value[member] === undefined) return value
  const changed = changedAt(value[member], rest, change, isWhole)
  if (changed !== undefined) return { ...value, [member]: changed }
  if (rest.length > 0) return { ...value, [member]: null }
  return isWhole ? undefined : { ...value, [member]: '' }
}

/** The record with other paths. The order of its members, by which it is hashed, stays. */
export function withChangedFiles<T>(type: string, record: T, change: Change, fields = fileFieldsOf(type)): T {
  return fields.reduce<unknown>((held, { at, isWhole }) => changedAt(held, at.split('.'), change, isWhole), record) as T
}
