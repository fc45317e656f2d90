import { useUnitWords } from '@renderer/store/use-unit-words'
import { useMessage } from 'naive-ui'
import { useFirstDraftLock } from './first-draft'

/** The first-draft lock as the page's controls meet it. */
export function useDraftLock() {
  const message = useMessage()
  const words = useUnitWords()
  const locked = useFirstDraftLock()

  /** True, with a warning that names the action, while the lock holds. */
  function refuses(action: string): boolean {
    if (locked.value) message.warning(`AI 正在生成${words.value.unit}，${action}已临时锁定`)
    return locked.value
  }

  return { locked, refuses }
}
