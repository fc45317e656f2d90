import { rememberingDeletions } from '@shared/extraction/deletions'
import { omitSupersededSceneFamilies } from '@shared/scenes/automatic-family'
import { resolveFamilyBaseScene } from '@shared/scenes/batch-plan'
import {
  familiesFollowing,
  newSceneFamily,
  type SceneFamilyFields,
  type SceneLocationFields,
  updatedSceneFamily,
  withNewScene,
  withOwnScene,
  withUpdatedScene,
} from '@shared/scenes/editing'
import type { SceneFamilyRecord } from '@shared/scenes/types'
import { nowIso, trimmedText, uniqueId } from '@shared/values'
import type { StoreCore } from '../core'
import { removeById, updateById } from '../core/lists'
import type { ImageUnread } from '../images/unread'
import { type AssetWriteOptions, writeAssets } from './writing'

export function createSceneFamilies(core: StoreCore, unread: ImageUnread) {
  const { selectedProjectId } = core.state

  /** Answers the id of the new family, or of the one that has the given id already. */
  function createSceneFamily(fields: SceneFamilyFields = {}, projectId = selectedProjectId.value): string {
    const id = trimmedText(fields.id) || uniqueId('scene-family')
    const { sceneFamilies } = core.workspaces.getProjectWorkspace(projectId)
    if (sceneFamilies.some((family) => family.id === id)) return id
    const family = newSceneFamily(fields, id, sceneFamilies.length)
    core.changeProject(projectId, (held) => ({ ...held, sceneFamilies: [...sceneFamilies, family] }))
    return id
  }

  function updateSceneFamilyInProject(
    projectId: string,
    id: string,
    fields: SceneFamilyFields,
    options?: AssetWriteOptions,
  ): void {
    const update = (family: SceneFamilyRecord) => updatedSceneFamily(family, fields)
    writeAssets(
      core,
      projectId,
      (held) => ({ ...held, sceneFamilies: updateById(held.sceneFamilies, id, update) }),
      options,
    )
  }

  /** Its scenes go with it. */
  function deleteSceneFamily(familyId: string): void {
    const projectId = selectedProjectId.value
    const { sceneLocations } = core.workspaces.getProjectWorkspace(projectId)
    core.persistence.queueExplicitCloudDelete(projectId, 'scene_family', familyId)
    unread.clearWorkspaceImageUnread(projectId, 'scene_family', familyId)
    for (const { id } of sceneLocations.filter((scene) => scene.familyId === familyId)) {
      core.persistence.queueExplicitCloudDelete(projectId, 'scene_location', id)
      unread.clearWorkspaceImageUnread(projectId, 'scene_location', id)
    }
    core.changeProject(projectId, (held) =>
      rememberingDeletions(held, {
        ...held,
        sceneFamilies: removeById(held.sceneFamilies, familyId),
        sceneLocations: sceneLocations.filter((scene) => scene.familyId !== familyId),
      }),
    )
  }

  return {
    createSceneFamily,
    updateSceneFamily: (id: string, fields: SceneFamilyFields, options?: AssetWriteOptions) =>
      updateSceneFamilyInProject(selectedProjectId.value, id, fields, options),
    updateSceneFamilyInProject,
    deleteSceneFamily,
  }
}

export function createSceneLocations(core: StoreCore, unread: ImageUnread) {
  const { selectedProjectId } = core.state
  const scenesOf = (projectId: string) => core.workspaces.getProjectWorkspace(projectId).sceneLocations

  /** For the author, who says himself which card is another place. */
  function createOwnScene(fields: SceneLocationFields): string {
    const { scene, lists } = withOwnScene(core.workspaces.getProjectWorkspace(selectedProjectId.value), fields)
    core.changeProject(selectedProjectId.value, (held) => ({ ...held, ...lists }))
    return scene.id
  }

  /** May answer a scene that exists: the one that is the same place in the same state, or has the given id. */
  function createSceneLocation(fields: SceneLocationFields = {}, projectId = selectedProjectId.value): string {
    const { scene, lists } = withNewScene(core.workspaces.getProjectWorkspace(projectId), fields)
    if (lists) core.changeProject(projectId, (held) => ({ ...held, ...lists }))
    return scene.id
  }

  function updateSceneLocationInProject(
    projectId: string,
    id: string,
    fields: SceneLocationFields,
    options?: AssetWriteOptions,
  ): void {
    const workspace = core.workspaces.getProjectWorkspace(projectId)
    const { sceneLocations: before } = workspace
    const sceneFamilies = familiesFollowing(workspace, id, fields)
    const sceneLocations = withUpdatedScene(before, id, fields, sceneFamilies)
    // A scene that moves leaves no empty family behind that was made for it alone, after its name and description.
    const moved = before.map((scene, position) => ({ ...scene, familyId: sceneLocations[position]?.familyId }))
    const families = omitSupersededSceneFamilies(sceneFamilies, moved)
    for (const family of sceneFamilies)
      if (!families.includes(family)) core.persistence.queueExplicitCloudDelete(projectId, 'scene_family', family.id)
    writeAssets(core, projectId, (held) => ({ ...held, sceneLocations, sceneFamilies: families }), options)
  }

  /** Answers how many of the scenes there are. */
  function clearSceneDescriptions(sceneIds: readonly string[]): number {
    const chosen = new Set(sceneIds)
    const scenes = scenesOf(selectedProjectId.value)
    const count = scenes.filter(({ id }) => chosen.has(id)).length
    const cleared = { visualDescription: '', updatedAt: nowIso() }
    const sceneLocations = scenes.map((scene) => (chosen.has(scene.id) ? { ...scene, ...cleared } : scene))
    if (count > 0) core.changeProject(selectedProjectId.value, (held) => ({ ...held, sceneLocations }))
    return count
  }

  /** Its family stays, with another base if there is one, and so does whatever else names the scene. */
  function deleteSceneLocationInProject(projectId: string, id: string): void {
    if (!projectId || !id) return
    core.persistence.queueExplicitCloudDelete(projectId, 'scene_location', id)
    unread.clearWorkspaceImageUnread(projectId, 'scene_location', id)
    core.changeProject(projectId, (held) => {
      const sceneLocations = removeById(held.sceneLocations, id)
      const sceneFamilies = held.sceneFamilies.map((family) => {
        const base = family.baseSceneId === id && resolveFamilyBaseScene(family, sceneLocations)
        return base ? { ...family, baseSceneId: base.id, updatedAt: nowIso() } : family
      })
      return rememberingDeletions(held, { ...held, sceneLocations, sceneFamilies })
    })
  }

  return {
    createOwnScene,
    createSceneLocation,
    updateSceneLocation: (id: string, fields: SceneLocationFields, options?: AssetWriteOptions) =>
      updateSceneLocationInProject(selectedProjectId.value, id, fields, options),
    updateSceneLocationInProject,
    clearSceneDescriptions,
    setSceneGraphAutoMode: (sceneGraphAutoModeEnabled: boolean) =>
      void core.changeProject(selectedProjectId.value, (held) => ({ ...held, sceneGraphAutoModeEnabled })),
    deleteSceneLocation: (id: string) => deleteSceneLocationInProject(selectedProjectId.value, id),
    deleteSceneLocationInProject,
    getSceneImagesInProject: (projectId: string, id: string): string[] =>
      scenesOf(projectId).find((scene) => scene.id === id)?.sceneImages ?? [],
  }
}
