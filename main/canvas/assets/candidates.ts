import { buildProjectAssetRelativePath } from '@main/asset-files/paths'
import {
  type CanvasAssetReference,
  type CanvasCharacterAppearance,
  MAX_ASSET_LABEL_LENGTH,
} from '@shared/canvas/asset-reference'
import type { CharacterRecord } from '@shared/characters/types'
import { isAssetRelativePath, isCloudAssetMediaReference, isImageDataUrl, slashedPath } from '@shared/images/references'
import { trimmedText } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'

/** One place of the workspace that lists a media file. */
export interface AssetCandidate {
  kind: 'image' | 'audio'
  category: NonNullable<CanvasAssetReference['category']>
  label: string
  /** As it is stored; empty for none. */
  source: string
  entityId: string
  appearance?: CanvasCharacterAppearance
}

/** A card without a picture has a colour there. */
const isImageReference = (avatar: string) =>
  isAssetRelativePath(slashedPath(avatar)) || isImageDataUrl(avatar) || isCloudAssetMediaReference(avatar)

function candidatesOfCharacter(character: CharacterRecord): AssetCandidate[] {
  const { id, name, characterImages, appearanceVariants, baseAppearanceId, avatar, voiceReference } = character
  const candidate = { kind: 'image', category: 'character', entityId: id } as const

  function appearanceOf(role: CanvasCharacterAppearance['role'], appearanceName: string, appearanceId?: string) {
    const names = { characterName: name.slice(0, MAX_ASSET_LABEL_LENGTH), appearanceName }
    return id ? { characterId: id, ...names, ...(appearanceId && { appearanceId }), role } : undefined
  }
  const base = appearanceVariants.find((variant) => variant.id === baseAppearanceId)
  const baseAppearance = base ? appearanceOf('appearance', base.name, base.id) : appearanceOf('unassigned', '普通图片')

  return [
    ...characterImages.map((source) => ({
      ...candidate,
      label: `角色 · ${name}`,
      source,
      appearance: baseAppearance,
    })),
    ...appearanceVariants.flatMap((variant) =>
      variant.images.map((source) => ({
        ...candidate,
        label: `角色外观 · ${name}`,
        source,
        appearance: appearanceOf('appearance', variant.name || '未命名外观', variant.id),
      })),
    ),
    {
      ...candidate,
      label: `角色头像 · ${name}`,
      source: isImageReference(avatar.trim()) ? avatar : '',
      appearance: appearanceOf('avatar', '头像'),
    },
    { ...candidate, kind: 'audio', label: `角色声音 · ${name}`, source: voiceReference?.audioPath ?? '' },
  ]
}

/** A picture that was added to an episode, when it lies where such pictures are kept; else nothing. */
function canonicalTemporaryAssetPath(projectId: string, chapterId: string, stored: string): string {
  const path = slashedPath(stored)
  const fileName = path.slice(path.lastIndexOf('/') + 1)
  const places = [{ kind: 'episode', entityId: chapterId }, { kind: 'generic' }] as const
  return places.some((place) => buildProjectAssetRelativePath({ projectId, ...place, fileName }) === path) ? path : ''
}

export function candidatesForWorkspace(projectId: string, workspace: ProjectWorkspace): AssetCandidate[] {
  const { characters, sceneLocations, propItems, chapters } = workspace
  const candidates: AssetCandidate[] = [
    ...characters.flatMap(candidatesOfCharacter),
    ...sceneLocations.flatMap(({ id, name, sceneImages }) =>
      sceneImages.map(
        (source) => ({ kind: 'image', category: 'scene', label: `场景 · ${name}`, source, entityId: id }) as const,
      ),
    ),
    ...propItems.flatMap(({ id, name, propImages }) =>
      propImages.map(
        (source) => ({ kind: 'image', category: 'prop', label: `道具 · ${name}`, source, entityId: id }) as const,
      ),
    ),
    ...chapters.flatMap((chapter) =>
      chapter.assetAssociationOverrides.temporaryImages.map(({ id, name, path }) => {
        const source = id && canonicalTemporaryAssetPath(projectId, chapter.id, path)
        return { kind: 'image', category: 'other', label: name, source, entityId: id } as const
      }),
    ),
  ]
  return candidates
    .map((candidate) => ({ ...candidate, source: trimmedText(candidate.source) }))
    .filter(({ source }) => source)
}
