import { saveFirst } from '@renderer/archives/save-first'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { type FeishuAssetImportProgress, firstImportProgress } from '@shared/feishu/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { onScopeDispose, type Ref, ref, shallowRef } from 'vue'
import { accepted, useAction } from './actions'
import { describeImport } from './texts'

export function useFeishuImport(projectId: string, sourceUrl: Ref<string>) {
  const store = useAppStore()
  const message = useMessage()
  const progress = shallowRef<FeishuAssetImportProgress | null>(null)
  /** The rows and files that the last import could not take. */
  const detail = ref('')

  // Also of an import that was started before the panel was last left.
  onScopeDispose(
    platformApi.onFeishuAssetImportProgress((report) => report.projectId === projectId && (progress.value = report)),
  )

  const start = useAction(async () => {
    if (!sourceUrl.value.trim()) return message.warning('请先填写飞书资产来源链接')
    const first = (progress.value = firstImportProgress(projectId))
    detail.value = ''
    try {
      await saveFirst(store, '同步前保存当前项目失败')
      // The host's sync event brings the result, without disturbing text that is being typed.
      const answer = await platformApi.importFeishuAssets({ projectId, sourceUrl: sourceUrl.value.trim() })
      const outcome = describeImport(accepted(answer, '同步飞书资产失败').summary)
      detail.value = outcome.detail
      return message[outcome.isPartial ? 'warning' : 'success'](outcome.text, { duration: 8000 })
    } catch (error) {
      if (progress.value === first)
        progress.value = { ...first, phase: 'failed', status: 'failed', message: errorMessage(error) }
      throw error
    }
  })

  return { progress, detail, start }
}
