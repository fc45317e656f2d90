import { ref } from 'vue'
import type { BoardContent } from '../../board/card'
import { askBackend } from '../backend'

const PAUSE_MS = 500
const RETRY_MS = 3000

interface Unsaved {
  chapterId: string
  content: BoardContent
  /** Whether the state before it is to be kept as well. */
  keep?: boolean
}

export type BoardSaver = ReturnType<typeof createBoardSaver>

/** Saves the newest content of a board shortly after an edit, and again until it is on the disk. */
export function createBoardSaver() {
  const state = ref<'saved' | 'unsaved' | 'failed'>('saved')
  let unsaved: Unsaved | undefined
  let saving: Promise<boolean> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function saveLater(ms: number): void {
    clearTimeout(timer)
    timer = setTimeout(flush, ms)
  }

  async function saveAll(): Promise<boolean> {
    while (unsaved) {
      const sent = unsaved
      const path = `/api/vq/boards/${encodeURIComponent(sent.chapterId)}${sent.keep ? '?keep=1' : ''}`
      try {
        await askBackend(path, { method: 'PUT', body: sent.content })
      } catch {
        state.value = 'failed'
        saveLater(RETRY_MS)
        return false
      }
      if (unsaved === sent) unsaved = undefined
    }
    state.value = 'saved'
    return true
  }

  /** Answers whether everything is on the disk; at once when nothing waits. */
  function flush(): Promise<boolean> {
    clearTimeout(timer)
    saving ??= saveAll().finally(() => (saving = undefined))
    return saving
  }

  return {
    state,
    hasUnsaved: (chapterId: string) => unsaved?.chapterId === chapterId,
    note(edit: Unsaved): void {
      unsaved = { ...edit, keep: edit.keep || unsaved?.keep }
      if (state.value === 'saved') state.value = 'unsaved'
      if (!saving) saveLater(PAUSE_MS)
    },
    flush,
  }
}
