import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { accountResets } from '@renderer/store/account-resets'
import { buildAssistantModelOptions, resolvePinnedAssistantModel } from '@shared/assistant/models'
import { supportedLines } from '@shared/cloud/supported-lines'
import type { CloudModelEntry } from '@shared/cloud/types'
import { computed, shallowRef } from 'vue'

const lines = shallowRef<readonly CloudModelEntry[]>([])
accountResets.add(() => (lines.value = []))
let isLoading = false

/** A failure keeps the last list, and says nothing. */
async function loadModels(): Promise<void> {
  if (isLoading) return
  isLoading = true
  const answer = await platformApi.fetchDuskmereModels().catch(() => undefined)
  isLoading = false
  if (answer?.success) lines.value = supportedLines(answer.result.models)
}

/** The model of the active session, and what it can be changed to. */
export function useAssistantModel() {
  const store = useAppStore()
  const model = computed(() =>
    resolvePinnedAssistantModel(store.activeGlobalAssistantSession?.model, store.appSettings.model),
  )
  const options = computed(() => buildAssistantModelOptions(lines.value, model.value))
  const label = computed(() => {
    const chosen = lines.value.length > 0 && options.value.find(({ value }) => value === model.value)
    return chosen ? chosen.label : '会话模型'
  })
  void loadModels()
  return { model, options, label, loadModels }
}
