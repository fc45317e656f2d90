// The AI writes the text from which a scene's pictures are drawn.
import type { AssetKit } from '@renderer/assets/kit'
import type { AiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { useDescriptionTask } from '@renderer/assets/tasks/description-task'
import { changeRecord } from '@renderer/store/change-record'
import { type SceneArtContext, sceneArtGenerationContext } from '@shared/scenes/art-context'
import { normalizeSceneAssetStateForPrompt } from '@shared/scenes/asset-state'
import { PLAIN_DESCRIPTION_LENGTH, SCENE_GRAPH_AUTO_SKILL_ID } from '@shared/scenes/auto-description'
import { sceneTime } from '@shared/scenes/fact-text'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { computed, proxyRefs } from 'vue'
import { captureSceneGenerationInput, findScene, type GenerationInput } from './generation-input'
import { lacksNameOrDescription, type SceneEditor } from './scene-editor'

export type SceneDescriptions = ReturnType<typeof useSceneDescriptions>

export function orderOf(
  kit: Pick<AssetKit, 'ownerOf'>,
  scene: SceneLocationRecord,
  art: SceneArtContext,
  input: GenerationInput,
  requirement?: string,
) {
  const { projectId, projectTitle, projectGenre, knowledgeDocuments, autoMode, settings } = input
  const { worldviewTitles, worldviewEntries } = input
  return {
    owner: kit.ownerOf(scene.id, projectId),
    name: scene.name,
    settings,
    context: {
      ...art,
      ...{ projectId, projectTitle, projectGenre, knowledgeDocuments, worldviewTitles, worldviewEntries },
      ...(autoMode && { forcedSkillIds: [SCENE_GRAPH_AUTO_SKILL_ID] }),
      sceneGraphAutoMode: autoMode,
      sceneName: scene.name,
      sceneType: scene.type,
      sceneDescription: scene.description,
      sceneFamily: input.family,
      sceneFamilyRole: scene.familyRole,
      sceneAssetState: { ...normalizeSceneAssetStateForPrompt(scene.assetState), timeState: sceneTime(scene) },
      sceneFacts: scene.sceneFacts,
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
  const { writeForEditor, writeAsStep, ...state } = useDescriptionTask(kit, editor, {
    task: 'scene-visual-description',
    taskKind: 'other',
    label: 'AI 生成场景视觉',
    noun: '视觉描述',
    subject: '无人物表演空间',
    success: '场景视觉描述已生成并保存',
    empty: 'AI 未返回有效场景视觉描述',
    cut: 'AI 的回答没有写完，视觉描述没有改动',
    textOf: (result) => result.visualDescription,
    length: PLAIN_DESCRIPTION_LENGTH,
    typed: computed({
      get: () => editor.form.visualDescription,
      set: (text) => (editor.form.visualDescription = text),
    }),
    stored: (owner) => findScene(kit, owner)?.visualDescription,
    keep: ({ projectId, entityId: id }, { base, own }) =>
      changeRecord(
        store,
        { projectId, list: 'sceneLocations', id },
        { base: { visualDescription: base }, own: { visualDescription: own } },
        { late: 'yields' },
      ),
  })

  /** The form is saved first. */
  async function generateForEditor(): Promise<void> {
    if (state.isRunning.value) return
    if (lacksNameOrDescription(editor.form)) return void message.warning('请先填写场景名称和说明，再生成视觉描述')
    const owner = await editor.save()
    const scene = owner && findScene(kit, owner)
    if (!scene) return
    const requirement = editor.form.visualGenerationRequirement
    const asked = { ...scene, description: `${scene.description}\n${requirement}` }
    const input = captureSceneGenerationInput(kit, asked)
    const art = sceneArtGenerationContext(asked, input)
    await writeForEditor(orderOf(kit, scene, art, input, requirement))
  }

  /** One step of a batch. Throws. */
  const generateVisualForScene = (
    scene: SceneLocationRecord,
    art: SceneArtContext,
    input: GenerationInput,
    parent: AiTaskCancellation,
  ) => writeAsStep(orderOf(kit, scene, art, input), scene.visualDescription, parent)

  function clear(ids: string[]): number {
    if (ids.includes(editor.id)) editor.form.visualDescription = ''
    return store.clearSceneDescriptions(ids)
  }

  return proxyRefs({ ...state, generateForEditor, generateVisualForScene, clear })
}
