import { ASSET_KINDS } from '@shared/assets/kinds'
import type { RedrawnImage } from '@shared/assets/requests'
import { withNewScene } from '@shared/scenes/editing'
import { sceneStateVariantFields } from '@shared/scenes/state-variant'
import type { SceneLocationRecord } from '@shared/scenes/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { AssetContext } from './context'
import { announceEntity } from './rows'
import { saveEntityImage } from './save-channels'

/** Makes the scene that the picture shows: `source` in the state that the author has put into words. */
export async function storeNewState(
  context: AssetContext,
  projectId: string,
  source: SceneLocationRecord,
  state: string,
  dataUrl: string,
): Promise<Required<Pick<RedrawnImage, 'stored' | 'sceneName'>>> {
  const change = (next: (held: ProjectWorkspace) => Partial<ProjectWorkspace>) =>
    context.workspace.rewriteProject(
      projectId,
      (stored) => ({ ...stored, workspace: { ...stored.workspace, ...next(stored.workspace) } }),
      { quiet: true },
    )
  let made = { scene: source, isNew: false }
  await change((held) => {
    const { scene, lists } = withNewScene(held, sceneStateVariantFields(source, state, held.sceneLocations))
    made = { scene, isNew: lists !== undefined }
    return lists ?? {}
  })
  const { scene, isNew } = made
  try {
    const { success: _, ...stored } = await saveEntityImage(context, ASSET_KINDS.scene, {
      projectId,
      sceneId: scene.id,
      dataUrl,
    })
    await announceEntity(context.workspace, { projectId, entityType: 'scene_location', entityId: scene.id })
    return { stored, sceneName: scene.name }
  } catch (error) {
    // Nothing leaves an empty copy.
    if (isNew) {
      await change(({ sceneLocations }) => ({ sceneLocations: sceneLocations.filter(({ id }) => id !== scene.id) }))
    }
    throw error
  }
}
