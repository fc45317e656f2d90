import { errorMessage } from '@shared/values'
import { shallowReactive } from 'vue'

/** One value that is read again and again. What an earlier read answers late is dropped. */
export function useLatest<Value>() {
  let generation = 0
  const latest = shallowReactive({
    value: undefined as Value | undefined,
    isLoading: false,
    error: '',
    clear(): void {
      generation++
      Object.assign(latest, { value: undefined, isLoading: false, error: '' })
    },
    /** The value that is shown stays until the new one has come. */
    async load(read: () => Promise<Value>): Promise<void> {
      const reading = ++generation
      latest.isLoading = true
      const outcome = await read().then(
        (value) => ({ value, error: '' }),
        (error) => ({ error: errorMessage(error, '长文操作失败') }),
      )
      if (reading === generation) Object.assign(latest, outcome, { isLoading: false })
    },
  })
  return latest
}
