import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { isAiCanceled } from './client'

/** Waits for the work and tells how it has ended. Work that the author has stopped ends in silence. */
export function useOutcome() {
  const message = useMessage()
  return async (work: Promise<unknown>, fallback: string, success?: string): Promise<boolean> => {
    try {
      await work
      if (success) message.success(success)
      return true
    } catch (error) {
      if (!isAiCanceled(error)) message.error(errorMessage(error, fallback))
      return false
    }
  }
}
