import { saveFirst } from '@renderer/archives/save-first'
import { useConfirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import {
  type FeishuPublishingBinding,
  type FeishuPublishingStatus,
  type FeishuPublishJob,
  isFeishuJobRunning,
} from '@shared/feishu/types'
import { useMessage } from 'naive-ui'
import { type Ref, ref, shallowRef, watch, watchEffect } from 'vue'
import { accepted, useAction, useRepeating } from './actions'
import { describePublish } from './texts'

const POLL_INTERVAL_MS = 2000

const RELEASES = {
  unbind: {
    title: '解除飞书绑定',
    content: '解除后不会删除飞书中的任何数据；当前项目将停止更新这份制作协作表。',
    positiveText: '解除绑定',
    done: '已解除飞书绑定，飞书中的数据保持不变',
    failed: '解除飞书绑定失败',
  },
  replace: {
    title: '更换目标 Base',
    content: '旧 Base 中的数据会完整保留，但不再接收后续更新。解除后请粘贴新的 Base 链接并重新检查。',
    positiveText: '确认更换',
    done: '旧 Base 已停止更新，请粘贴新的 Base 链接',
    failed: '更换飞书 Base 失败',
  },
}

/** The production table of one project. Another project gets another instance, which no late answer reaches. */
export function useFeishuBinding(projectId: string, isShown: Ref<boolean>) {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const binding = shallowRef<FeishuPublishingBinding | null>(null)
  const latestJob = shallowRef<FeishuPublishJob | null>(null)
  /** Why nothing can be published; empty while it can. */
  const statusLine = ref('')
  const baseUrl = ref('')
  const importUrl = ref('')
  const isLoading = ref(false)
  const polling = useRepeating(POLL_INTERVAL_MS)
  let isSeeded = false
  /** A status that was asked for before the author bound or released a Base is out of date. */
  let ownChanges = 0

  function apply(status: FeishuPublishingStatus): void {
    binding.value = status.binding
    latestJob.value = status.latestJob
    statusLine.value = status.enabled ? '' : status.message || '平台暂未开启飞书发布功能'
    const bound = status.binding?.baseUrl
    if (bound) baseUrl.value = bound
    if (bound && !isSeeded) importUrl.value ||= bound
    isSeeded = true
  }

  async function load({ quiet = false } = {}): Promise<void> {
    if (!quiet) isLoading.value = true
    const known = ownChanges
    const answer = await platformApi.getFeishuPublishingStatus({ projectId })
    const isCurrent = known === ownChanges
    if (answer.success && isCurrent) apply(answer.result)
    if (quiet) return
    isLoading.value = false
    if (answer.success || !isCurrent) return
    binding.value = latestJob.value = null
    if (isShown.value) message.error(answer.error || '读取飞书绑定状态失败')
  }

  const bind = useAction(async () => {
    if (!baseUrl.value.trim()) return message.warning('请粘贴飞书多维表格链接')
    const answer = await platformApi.bindFeishuPublishingBase({ projectId, baseUrl: baseUrl.value.trim() })
    const { result } = accepted(answer, '连接飞书制作协作表失败')
    ownChanges++
    apply(result)
    return message.success('飞书制作协作表已连接，三张资产表和字段检查通过')
  })

  async function release(how: keyof typeof RELEASES): Promise<void> {
    const { done, failed, ...question } = RELEASES[how]
    if (!binding.value || !(await confirm({ ...question, negativeText: '取消' }))) return
    const answer = await platformApi.unbindFeishuPublishingBase({ projectId })
    if (!answer.success) return void message.error(answer.error || failed)
    ownChanges++
    binding.value = latestJob.value = null
    baseUrl.value = ''
    message.success(done)
  }

  const publish = useAction(async () => {
    if (!binding.value) return message.warning('请先粘贴飞书 Base 链接并完成连接检查')
    const { characters, sceneFamilies, sceneLocations, propItems } = store.getProjectWorkspace(projectId)
    if ([characters, sceneFamilies, sceneLocations, propItems].every(({ length }) => length === 0)) {
      return message.warning('当前项目还没有可导出的角色、场景或道具图谱数据')
    }
    await saveFirst(store, '同步前保存当前项目失败')
    const stopListening = platformApi.onFeishuPublishingProgress(
      (job) => job.projectId === projectId && (latestJob.value = job),
    )
    const answer = await platformApi.publishFeishuGraphAssets({ projectId }).finally(stopListening)
    if (answer.result) latestJob.value = answer.result
    const { result, error } = accepted(answer, '同步飞书制作协作表失败')
    const { text, isPartial } = describePublish(result)
    if (isPartial) message.warning([text, error].filter(Boolean).join('。'), { duration: 8000 })
    else message.success(text)
    return load()
  })

  watch(isShown, (shown) => shown && load(), { immediate: true })
  watchEffect(() => {
    if (isShown.value && isFeishuJobRunning(latestJob.value)) polling.startUnlessRunning(() => load({ quiet: true }))
    else polling.stop()
  })

  return { binding, latestJob, statusLine, baseUrl, importUrl, isLoading, load, bind, release, publish }
}
