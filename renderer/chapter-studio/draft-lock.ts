import { useMessage } from 'naive-ui'
import { computed, ref } from 'vue'
import { useUnitWords } from './use-unit-words'

const runningDrafts = ref(0)
const locked = computed(() => runningDrafts.value > 0)

/** Runs a first draft, single or batch. Until it ends, nothing else may change chapters, their order or their text. */
export async function withDraftLock<Result>(work: () => Promise<Result>): Promise<Result> {
  runningDrafts.value++
  try {
    return await work()
  } finally {
    runningDrafts.value--
  }
}

export function useDraftLock() {
  const message = useMessage()
  const words = useUnitWords()

  /** True, with a warning that names the action, while the lock holds. */
  function refuses(action: string): boolean {
    if (locked.value) message.warning(`AI 正在生成${words.value.unit}，${action}已临时锁定`)
    return locked.value
  }

  return { locked, refuses }
}
