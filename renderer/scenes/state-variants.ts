import type { AssetKit } from '@renderer/assets/kit'
import { redrawImage } from '@renderer/assets/tasks/image-requests'
import { runImageTask } from '@renderer/assets/tasks/image-task'
import { createImageTaskKey } from '@shared/assets/task-keys'
import { buildSceneStateVariantPrompt } from '@shared/scenes/edit-prompts'
import { normalizeStateInstruction, sceneStateVariantFields } from '@shared/scenes/state-variant'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref } from 'vue'
import { findScene } from './generation-input'

export type StateVariants = ReturnType<typeof useStateVariants>

/** The task is an image task of the new scene, whose card shows it; this part of its key names the source. */
const workOf = (sourceId: string) => `state-variant:${sourceId}`

/** Makes the scene, has the source's cover redrawn into it, and takes the scene back when that fails. */
async function createSceneStateVariant(kit: AssetKit, source: SceneLocationRecord, cover: string, instruction: string) {
  const { store, message } = kit
  const scenes = store.sceneLocations
  const fields = sceneStateVariantFields(source, instruction, scenes)
  const owner = kit.ownerOf(store.createSceneLocation(fields))
  const existing = scenes.find(({ id }) => id === owner.entityId)
  const entry = {
    owner,
    key: createImageTaskKey(kit.kind, owner.entityId, workOf(source.id)),
    label: '生成场景状态变化',
    description: `正在以 ${source.name} 的封面图生成“${fields.assetState.stateLabel}”状态资产`,
    failure: '状态变化资产生成失败',
    isStoppable: false,
  }
  const request = {
    imagePath: cover,
    prompt: buildSceneStateVariantPrompt(source, instruction),
    failure: '状态变化图片生成失败',
    saveFailure: '状态变化图片保存失败',
  }
  const redraw = () => redrawImage(kit, { ...owner, entityId: source.id }, request, owner)
  message.success('状态变化资产已开始生成，可继续处理其它内容')
  try {
    const { warning } = await runImageTask(kit, entry, redraw, (stored) => stored.warning)
    store.flushWorkspaceSync()
    if (warning) message.warning(warning)
    else message.success(`已创建状态变化资产“${(existing ?? fields).name}”`)
  } catch (error) {
    // The author may have given it a picture meanwhile.
    const isEmpty = !findScene(kit, owner)?.sceneImages.length
    if (isEmpty && !existing) store.deleteSceneLocationInProject(owner.projectId, owner.entityId)
    message.error(`${errorMessage(error)}，未保留空副本`)
  }
}

export function useStateVariants(kit: AssetKit) {
  const { store, message } = kit
  const visible = ref(false)
  const sourceId = ref('')
  const instruction = ref('')
  /** One at a time. */
  const isSubmitting = ref(false)
  const source = computed(() => store.sceneLocations.find(({ id }) => id === sourceId.value))
  const isRunningFor = (sceneId: string) => store.runningAiTasks.some(({ key }) => key.includes(`:${workOf(sceneId)}:`))

  function open({ id, sceneImages }: SceneLocationRecord): void {
    if (!sceneImages[0]) return void message.warning('这个场景还没有封面图，请先生成或上传场景图片')
    if (isRunningFor(id)) return void message.info('这个场景的状态变化资产正在生成')
    sourceId.value = id
    instruction.value = ''
    visible.value = true
  }

  async function submit(): Promise<void> {
    if (isSubmitting.value || !visible.value) return
    const [cover, wish] = [source.value?.sceneImages[0], normalizeStateInstruction(instruction.value)]
    if (!source.value) return void message.warning('找不到状态变化的来源场景')
    if (!cover) return void message.warning('来源场景没有封面图，无法生成状态变化资产')
    if (!wish) return void message.warning('请输入天气或场景变化状态')
    if (!kit.requireImageLine()) return
    visible.value = false
    isSubmitting.value = true
    await createSceneStateVariant(kit, source.value, cover, wish).finally(() => (isSubmitting.value = false))
  }

  return proxyRefs({ visible, source, instruction, isSubmitting, isRunningFor, open, submit })
}
