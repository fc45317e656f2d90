import type { AssetKit } from '@renderer/assets/kit'
import type { AiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { generateImage } from '@renderer/assets/tasks/image-requests'
import { type ImageTask, runImageTask, tellImageFailure } from '@renderer/assets/tasks/image-task'
import { formatSceneImageGenerationError } from '@renderer/store/images/scene-image-error'
import type { GeneratedAssetImages } from '@shared/assets/requests'
import { isMwMidjourneyImageModel } from '@shared/images/models'
import { type SceneArtContext, sceneArtGenerationContext } from '@shared/scenes/art-context'
import {
  baseSceneOf,
  SCENE_ROUTE_LABELS,
  type SceneReferenceSource,
  sceneReferenceSource,
  withSceneContinuity,
} from '@shared/scenes/continuity'
import { type SceneImageMode, validateSceneNineGridModel } from '@shared/scenes/image-modes'
import { buildSceneImagePromptFromVisual } from '@shared/scenes/image-prompt'
import { isReferenceOnlyStyleMode } from '@shared/scenes/reference-only'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { errorMessage, finiteNumber, trimmedText } from '@shared/values'
import { captureSceneGenerationInput, type GenerationInput } from './generation-input'
import { lacksNameOrDescription, type SceneEditor } from './scene-editor'
import { buildSceneFormPayload } from './scene-form'

export interface SceneImageOrder {
  /** As the prompt is to see it. */
  scene: SceneLocationRecord
  mode: SceneImageMode
  art: SceneArtContext
  input: GenerationInput
  /** In place of the cover of the base scene. */
  baseImagePath?: string
  /** What the author sees in the form. */
  form?: unknown
  /** Set in a batch. */
  parent?: AiTaskCancellation
}

type SceneGenerationOutcome = GeneratedAssetImages & { referenceSource: SceneReferenceSource }

function requestOf({ scene, mode, art, input }: SceneImageOrder, base: { image?: string } | undefined) {
  const { settings } = input
  const requireNineGrid = mode === 'nine-grid'
  validateSceneNineGridModel(settings.imageModel, requireNineGrid)
  const prompt = buildSceneImagePromptFromVisual(scene.visualDescription, mode, scene, art, input)
  return {
    ...withSceneContinuity({ prompt, mode, scene }, input, base),
    settings,
    negativePrompt: isMwMidjourneyImageModel(settings.imageModel) ? '' : art.sceneNegativePrompt,
    referenceOnlyStyle: isReferenceOnlyStyleMode(input.family),
    requireNineGrid,
    renderMode: input.profile?.renderMode,
  }
}

/** One picture or one board of a scene, as a task of its own. Throws. */
export function generateSceneImage(kit: AssetKit, order: SceneImageOrder): Promise<SceneGenerationOutcome> {
  const { scene, mode, input, form, parent } = order
  const baseScene = baseSceneOf(scene, kit.store.getProjectWorkspace(input.projectId).sceneLocations)
  // The picture that a batch has made of the base may have been deleted since.
  const made = baseScene?.sceneImages.find((image) => image === order.baseImagePath)
  const base = baseScene && { image: made ?? baseScene.sceneImages[0] }
  const referenceSource = sceneReferenceSource(input, base?.image)
  const [single, failure] = parent
    ? ['普通场景图', '场景图片生成失败']
    : ['无人物场景图', '场景图片生成失败，请检查图片模型配置']

  async function request(task: ImageTask) {
    try {
      return { ...(await generateImage(kit, task, requestOf(order, base))), referenceSource }
    } catch (cause) {
      if (!task.token.canceled) console.warn('[scenes] scene image generation failed:', errorMessage(cause))
      const referenceOnlyStyle = referenceSource === 'style-reference'
      throw new Error(formatSceneImageGenerationError(cause, failure, { referenceOnlyStyle }), { cause })
    }
  }

  const owner = kit.ownerOf(scene.id, input.projectId)
  const description = `正在为 ${scene.name || '当前场景'} 生成${mode === 'single' ? single : SCENE_ROUTE_LABELS[referenceSource]}`
  const entry = { owner, label: 'AI 生成场景图', description, order: form, isPortrait: true, failure, parent }
  return runImageTask(kit, entry, request)
}

function formatSceneGenerationSuccessMessage(
  mode: SceneImageMode,
  { referenceSource, providerTrace: trace }: SceneGenerationOutcome,
): string {
  if (mode === 'single') return '场景图片已生成并保存'
  const done = `${SCENE_ROUTE_LABELS[referenceSource]}已生成并保存`
  if (referenceSource === 'base-scene') return done
  const model = trimmedText(trace?.model) || trimmedText(trace?.imageModel) || '默认生图模型'
  return `${done}（${model}，参考图 ${finiteNumber(trace?.referenceCount) ?? 0} 张）`
}

/** The picture shows what the form says, saved or not. */
export async function handleGenerateSceneImage(kit: AssetKit, editor: SceneEditor, mode: SceneImageMode) {
  const { store, message } = kit
  const { form } = editor
  const family = store.sceneFamilies.find(({ id }) => id === form.familyId)
  if (!isReferenceOnlyStyleMode(family) && !form.visualDescription.trim())
    return void message.warning('请先填写或生成场景视觉描述')
  if (!editor.record && lacksNameOrDescription(form))
    return void message.warning('请先填写场景名称和说明，再生成可保存的场景图片')
  if (!kit.requireImageLine()) return
  if (!(await editor.ensureRecord('已先创建场景草稿，图片会生成后自动保存'))) return
  // The host accepts references only from the family in which the scene is stored.
  if (editor.record?.familyId !== form.familyId && !(await editor.save())) return
  if (!editor.record) return

  const payload = buildSceneFormPayload(form, editor.id)
  const scene = { ...editor.record, ...payload, familyId: editor.record.familyId }
  const input = captureSceneGenerationInput(kit, scene)
  try {
    const art = sceneArtGenerationContext(scene, input)
    const outcome = await generateSceneImage(kit, { scene, mode, input, art, form: payload })
    if (outcome.warning) message.warning(outcome.warning)
    else message.success(formatSceneGenerationSuccessMessage(mode, outcome))
  } catch (error) {
    tellImageFailure(kit, error)
  }
}
