import { unpublishedWarning } from '@renderer/assets/images/storing'
import type { AssetKit } from '@renderer/assets/kit'
import { requestRedraw } from '@renderer/assets/tasks/image-requests'
import { runImageTask } from '@renderer/assets/tasks/image-task'
import { createImageTaskKey, imageTaskKeyPrefix } from '@shared/assets/task-keys'
import { buildSceneStateVariantPrompt } from '@shared/scenes/edit-prompts'
import { normalizeStateInstruction, sceneStateVariantFields } from '@shared/scenes/state-variant'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref } from 'vue'

export type StateVariants = ReturnType<typeof useStateVariants>

/** This part of the task's key tells it from other work on the source's pictures. */
const WORK = 'state-variant'

/** Has the source's cover redrawn. The new scene comes with its picture, so nothing ever leaves an empty copy. */
async function createSceneStateVariant(kit: AssetKit, source: SceneLocationRecord, cover: string, instruction: string) {
  const { message } = kit
  const owner = kit.ownerOf(source.id)
  const { stateLabel } = sceneStateVariantFields(source, instruction, []).assetState
  const entry = {
    owner,
    key: createImageTaskKey(kit.kind, source.id, WORK),
    label: '生成场景状态变化',
    description: `正在以 ${source.name} 的封面图生成“${stateLabel}”状态资产`,
    failure: '状态变化资产生成失败',
    isStoppable: false,
  }
  const prompt = buildSceneStateVariantPrompt(source, instruction)

  /** The host makes the scene, whoever waits for it by then. */
  async function make() {
    const order = { imagePath: cover, prompt, newState: instruction, failure: '状态变化图片生成失败' }
    const { sceneName, stored } = await requestRedraw(kit, owner, order)
    return { sceneName, warning: unpublishedWarning({ ...stored }, `${kit.label}图片已保存到本机候选`) }
  }

  message.success('状态变化资产已开始生成，可继续处理其它内容')
  try {
    const { sceneName, warning } = await runImageTask(kit, entry, make, (made) => made.warning)
    if (warning) message.warning(warning)
    else message.success(`已创建状态变化资产“${sceneName}”`)
  } catch (error) {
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
  const isRunningFor = (sceneId: string) => store.isAiTaskRunningWithPrefix(imageTaskKeyPrefix(kit.kind, sceneId, WORK))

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
