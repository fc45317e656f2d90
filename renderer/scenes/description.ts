// The AI writes the text from which a scene's pictures are drawn.
import { type AiAnswer, type AiRequest, isAiCanceled, requestAi } from '@renderer/ai/client'
import { requestTrackedAi } from '@renderer/ai/tracked'
import type { AssetKit } from '@renderer/assets/kit'
import type { AiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { runImageTask } from '@renderer/assets/tasks/image-task'
import type { ImageOwner } from '@renderer/store/images/image-lists'
import { type SceneArtContext, sceneArtGenerationContext } from '@shared/scenes/art-context'
import { normalizeSceneAssetStateForPrompt } from '@shared/scenes/asset-state'
import { SCENE_GRAPH_AUTO_SKILL_ID } from '@shared/scenes/auto-description'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs } from 'vue'
import { captureSceneGenerationInput, findScene, type GenerationInput } from './generation-input'
import { lacksNameOrDescription, type SceneEditor } from './scene-editor'

export type SceneDescriptions = ReturnType<typeof useSceneDescriptions>

const LABEL = 'AI 生成场景视觉'

const taskKeyOf = (sceneId: string) => `scene-visual-description:${sceneId}`

function descriptionRequest(
  scene: SceneLocationRecord,
  art: SceneArtContext,
  input: GenerationInput,
  requirement?: string,
): AiRequest<'scene-visual-description'> {
  const { projectId, projectTitle, projectGenre, worldviewTitles, worldviewEntries, autoMode, settings } = input
  return {
    task: 'scene-visual-description',
    settings,
    context: {
      ...art,
      ...{ projectId, projectTitle, projectGenre, worldviewTitles, worldviewEntries },
      ...(autoMode && { forcedSkillIds: [SCENE_GRAPH_AUTO_SKILL_ID] }),
      sceneGraphAutoMode: autoMode,
      sceneName: scene.name,
      sceneType: scene.type,
      sceneDescription: scene.description,
      sceneFamily: input.family,
      sceneFamilyRole: scene.familyRole,
      sceneAssetState: normalizeSceneAssetStateForPrompt(scene.assetState),
      sceneTags: scene.tags,
      chapterTitles: scene.chapterTitles,
      currentVisualDescription: scene.visualDescription,
      userSceneVisualRequirement: requirement,
      evidence: scene.evidence.length > 0 ? scene.evidence : scene.sourceRefs,
    },
  }
}

export function useSceneDescriptions(kit: AssetKit, editor: SceneEditor) {
  const { store, message } = kit
  const isBeingWritten = (sceneId: string) => store.isAiTaskRunning(taskKeyOf(sceneId))

  function keep(owner: ImageOwner, { result }: AiAnswer<{ visualDescription: string }>): void {
    const visualDescription = result.visualDescription.trim()
    if (!visualDescription) throw new Error('AI 未返回有效场景视觉描述')
    if (result.truncated) throw new Error('AI 的回答没有写完，已保留原来的视觉描述')
    if (!findScene(kit, owner)) throw new Error('场景已不存在，视觉描述未保存')
    store.updateSceneLocationInProject(owner.projectId, owner.entityId, { visualDescription })
    if (editor.shows(owner)) editor.form.visualDescription = visualDescription
  }

  /** The form is saved first. */
  async function generateForEditor(): Promise<void> {
    if (isBeingWritten(editor.id)) return
    if (lacksNameOrDescription(editor.form)) return void message.warning('请先填写场景名称和说明，再生成视觉描述')
    const owner = editor.save()
    const scene = findScene(kit, owner)
    if (!scene) return
    const requirement = editor.form.visualGenerationRequirement
    const input = captureSceneGenerationInput(kit, scene)
    const art = sceneArtGenerationContext({ ...scene, description: `${scene.description}\n${requirement}` }, input)
    const description = `正在为 ${scene.name} 生成无人物表演空间`
    const task = { key: taskKeyOf(scene.id), kind: 'other', label: LABEL, description, panel: kit.panel }
    const failureText = 'AI 生成场景视觉失败，请检查模型配置'
    try {
      keep(owner, await requestTrackedAi(task, { ...descriptionRequest(scene, art, input, requirement), failureText }))
      store.flushWorkspaceSync()
      message.success('场景视觉描述已生成并保存')
    } catch (error) {
      if (!isAiCanceled(error)) message.error(errorMessage(error, failureText))
    }
  }

  /** One step of a batch. Throws. */
  async function generateVisualForScene(
    scene: SceneLocationRecord,
    art: SceneArtContext,
    input: GenerationInput,
    parent: AiTaskCancellation,
  ): Promise<void> {
    if (isBeingWritten(scene.id)) throw new Error(`${scene.name}正在生成视觉描述`)
    const owner = kit.ownerOf(scene.id, input.projectId)
    const description = `正在为 ${scene.name}生成无人物表演空间`
    const entry = { owner, key: taskKeyOf(scene.id), taskKind: 'other', label: LABEL, description, parent }
    await runImageTask(kit, { ...entry, failure: 'AI 生成场景视觉失败' }, async ({ key, token, failure }) => {
      const request = { ...descriptionRequest(scene, art, input), failureText: failure }
      const answer = await requestAi(request, { clientTaskId: key })
      token.throwIfCanceled()
      keep(owner, answer)
    })
  }

  function clear(ids: string[]): number {
    if (ids.includes(editor.id)) editor.form.visualDescription = ''
    return store.clearSceneDescriptions(ids)
  }

  return proxyRefs({
    isBeingWritten,
    isEditorBusy: computed(() => isBeingWritten(editor.id)),
    generateForEditor,
    generateVisualForScene,
    clear,
  })
}
