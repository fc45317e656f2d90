import type { ProjectContent } from '@main/workspace/snapshot/project'
import type { PaletteOwner } from '@shared/ai/image-generation'
import { asRecord, isOneOf, trimmedText } from '@shared/values'
import { withPalettePicture } from '@shared/visual-style/profile-changes'
import type { AssetContext } from './context'
import { announceEntity } from './rows'
import { saveImageFile } from './save-image-file'

/** Their folder, and how their files begin. */
const PLACES = {
  scene_location: ['scene', 'scene-palette'],
  scene_family: ['scene', 'scene-family-palette'],
  visual_style_profile: ['visual-style', 'project-palette'],
} as const

const OWNER_GONE = '色卡所属的场景、族组或视觉风格已不存在，色卡未保存'

export function readPaletteOwner(value: unknown): PaletteOwner | undefined {
  const { entityType, entityId } = asRecord(value)
  const isKnown = isOneOf(entityType, ['scene_location', 'scene_family', 'visual_style_profile'])
  return isKnown ? { entityType, entityId: trimmedText(entityId) } : undefined
}

const withPalette =
  (prompt: string, imagePath: string) =>
  ({ workspace, ...stored }: ProjectContent): ProjectContent => {
    const { visualStyleProfile: profile } = workspace
    if (!profile) throw new Error(OWNER_GONE)
    const visualStyleProfile = withPalettePicture(profile, prompt, imagePath)
    return { ...stored, workspace: { ...workspace, visualStyleProfile } }
  }

export type PaletteStore = ReturnType<typeof createPaletteStore>

/** Keeps a palette with what it is for, whoever waits for it by then. */
export function createPaletteStore({ assets, lists, workspace }: Pick<AssetContext, 'assets' | 'lists' | 'workspace'>) {
  return async (projectId: string, owner: PaletteOwner, prompt: string, dataUrl: string): Promise<string> => {
    const { entityType, entityId } = owner
    const [kind, name] = PLACES[entityType]
    const held = (await workspace.readProject(projectId))?.workspace
    const isThere =
      entityType === 'visual_style_profile'
        ? held?.visualStyleProfile
        : held?.[entityType === 'scene_family' ? 'sceneFamilies' : 'sceneLocations'].some(({ id }) => id === entityId)
    // What comes too late must leave no file behind.
    if (!isThere) throw new Error(OWNER_GONE)
    const place = { projectId, kind, entityId: entityId || name, fileName: `${name}-${Date.now()}.png` }
    const path = await saveImageFile(assets, dataUrl, place)
    if (entityType === 'visual_style_profile') {
      await workspace.rewriteProject(projectId, withPalette(prompt, path), { quiet: true })
    } else {
      const entity = { projectId, entityType, entityId }
      await lists.putPaletteInFront(entity, path, prompt)
      await announceEntity(workspace, entity)
    }
    return path
  }
}
