import { buildProjectAssetRelativePath } from '@main/asset-files/paths'
import {
  type CanvasAssetReference,
  type CanvasCharacterAppearance,
  MAX_ASSET_LABEL_LENGTH,
} from '@shared/canvas/asset-reference'
import { isChildsLook } from '@shared/characters/age-profile'
import type { CharacterAppearanceVariant, CharacterRecord } from '@shared/characters/types'
import { isAssetRelativePath, isCloudAssetMediaReference, isImageDataUrl, slashedPath } from '@shared/images/references'
import type { ProjectWorkspace } from '@shared/workspace/types'

/** One place of the workspace that lists a media file. */
export interface AssetCandidate {
  kind: 'image' | 'audio'
  category: NonNullable<CanvasAssetReference['category']>
  label: string
  /** As it is stored. */
  source: string
  entityId: string
  appearance?: CanvasCharacterAppearance
}

/** A card without a picture has a colour there. */
const isImageReference = (avatar: string) =>
  isAssetRelativePath(slashedPath(avatar)) || isImageDataUrl(avatar) || isCloudAssetMediaReference(avatar)

function* candidatesOfCharacter(character: CharacterRecord): Generator<AssetCandidate> {
  const { id, name, characterImages, appearanceVariants, baseAppearanceId, avatar, voiceReference } = character
  const candidate = { kind: 'image', category: 'character', entityId: id } as const

  function appearanceOf(role: CanvasCharacterAppearance['role'], appearanceName: string, appearanceId?: string) {
    const names = { characterName: name.slice(0, MAX_ASSET_LABEL_LENGTH), appearanceName }
    return id ? { characterId: id, ...names, ...(appearanceId && { appearanceId }), role } : undefined
  }
  const base = appearanceVariants.find((variant) => variant.id === baseAppearanceId)
  const baseAppearance = base ? appearanceOf('appearance', base.name, base.id) : appearanceOf('unassigned', '普通图片')

  // The list has the pictures of every look. What another look has is none of the base.
  const ofLooks = new Set(appearanceVariants.flatMap(({ images }) => images))
  for (const source of characterImages) {
    const appearance = ofLooks.has(source) ? undefined : baseAppearance
    yield { ...candidate, label: `角色 · ${name}`, source, appearance }
  }
  for (const variant of appearanceVariants) {
    const appearance = appearanceOf('appearance', variant.name || '未命名外观', variant.id)
    for (const source of variant.images) yield { ...candidate, label: `角色外观 · ${name}`, source, appearance }
  }
  if (isImageReference(avatar.trim())) {
    yield { ...candidate, label: `角色头像 · ${name}`, source: avatar, appearance: appearanceOf('avatar', '头像') }
  }
  if (voiceReference) {
    const sample = {
      ...candidate,
      kind: 'audio',
      label: `角色声音 · ${name}`,
      source: voiceReference.audioPath,
    } as const
    yield sample
    // The child that somebody was does not speak so: then the sample names the looks that do.
    const isOther = (look: CharacterAppearanceVariant) => look.id !== baseAppearanceId && isChildsLook(look)
    if (appearanceVariants.some(isOther)) {
      yield { ...sample, appearance: baseAppearance }
      for (const variant of appearanceVariants.filter((variant) => !isOther(variant)))
        yield { ...sample, appearance: appearanceOf('appearance', variant.name, variant.id) }
    }
  }
}

/** Whether a picture that was added to an episode lies where such pictures are kept. */
function isCanonicalTemporaryPath(projectId: string, chapterId: string, stored: string): boolean {
  const path = slashedPath(stored)
  const fileName = path.slice(path.lastIndexOf('/') + 1)
  const places = [{ kind: 'episode', entityId: chapterId }, { kind: 'generic' }] as const
  return places.some((place) => buildProjectAssetRelativePath({ projectId, ...place, fileName }) === path)
}

/** One after the other, and not as a list: there can be tens of thousands. */
export function* candidatesForWorkspace(projectId: string, workspace: ProjectWorkspace): Generator<AssetCandidate> {
  for (const character of workspace.characters) yield* candidatesOfCharacter(character)
  for (const { id, name, sceneImages } of workspace.sceneLocations) {
    for (const source of sceneImages) {
      yield { kind: 'image', category: 'scene', label: `场景 · ${name}`, source, entityId: id }
    }
  }
  for (const { id, name, propImages } of workspace.propItems) {
    for (const source of propImages) {
      yield { kind: 'image', category: 'prop', label: `道具 · ${name}`, source, entityId: id }
    }
  }
  for (const chapter of workspace.chapters) {
    for (const { id, name, path } of chapter.assetAssociationOverrides.temporaryImages) {
      const isCanonical = id && isCanonicalTemporaryPath(projectId, chapter.id, path)
      if (isCanonical) yield { kind: 'image', category: 'other', label: name, source: path, entityId: id }
    }
  }
}
