import { useAppStore } from '@renderer/store'
import type { Envelope } from '@shared/channels/define'
import type { ImportMode, ImportPreview, TextImportRequest } from '@shared/transfer/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { ref, shallowRef, watch } from 'vue'

interface TextImportSteps<Payload> {
  /** Lets the author pick a file, and reads it. */
  read(request: TextImportRequest): Promise<Envelope<{ result: ImportPreview<Payload> }>>
  /** None where both would do harm, and only the author knows what he means. */
  presetMode(): ImportMode | null
  /** False keeps the preview open. */
  merge(preview: ImportPreview<Payload>, mode: ImportMode): Promise<boolean>
  failureText(): string
}

/** From the file dialog over the preview to the merge. Nothing changes until the author confirms. */
export function useTextImport<Payload>(steps: TextImportSteps<Payload>) {
  const store = useAppStore()
  const message = useMessage()
  const preview = shallowRef<ImportPreview<Payload>>()
  const mode = ref<ImportMode | null>(null)
  const isReading = ref(false)
  const isConfirming = ref(false)

  async function open(): Promise<void> {
    const project = store.currentProject
    if (!project || isReading.value) return
    isReading.value = true
    try {
      const answer = await steps.read({ projectTitle: project.title, projectKind: project.projectKind })
      if (answer.canceled || project.id !== store.selectedProjectId) return
      if (!answer.success) throw new Error(answer.error)
      store.flushEditorContent()
      preview.value = answer.result
      mode.value = steps.presetMode()
    } catch (error) {
      message.error(errorMessage(error, steps.failureText()))
    } finally {
      isReading.value = false
    }
  }

  async function confirm(): Promise<void> {
    if (!preview.value || !mode.value || isConfirming.value) return
    isConfirming.value = true
    try {
      if (await steps.merge(preview.value, mode.value)) close()
    } catch (error) {
      message.error(errorMessage(error, steps.failureText()))
    } finally {
      isConfirming.value = false
    }
  }

  function close(): void {
    preview.value = undefined
  }

  watch([() => store.selectedProjectId, () => store.currentView], close)

  return { preview, mode, isReading, isConfirming, open, confirm, close }
}
