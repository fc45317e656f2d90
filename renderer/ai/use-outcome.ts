import { useAppStore } from '@renderer/store'
import { messagesOf } from '@renderer/store/other-work'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { isAiCanceled } from './client'

/** Waits for the work and tells how it has ended. Work that the author has stopped ends in silence. */
export function useOutcome() {
  const store = useAppStore()
  const message = useMessage()
  return async (work: Promise<unknown>, fallback: string, success?: string): Promise<boolean> => {
    const closing = messagesOf(store, store.selectedProjectId, message)
    try {
      await work
      if (success) closing.success(success)
      return true
    } catch (error) {
      if (!isAiCanceled(error)) closing.error(errorMessage(error, fallback))
      return false
    }
  }
}
