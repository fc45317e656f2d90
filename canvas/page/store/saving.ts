import { ref } from 'vue'
import type { BoardContent } from '../../board/card'
import { askBackend } from '../backend'

const PAUSE_MS = 500
const RETRY_MS = 3000

interface Edit {
  content: BoardContent
  /** Whether the state before it is to be kept as well. */
  keep?: boolean
}

/** Saves the newest content of each board shortly after an edit, and again until it is on the disk. */
export function createBoardSaver() {
  const state = ref<'saved' | 'unsaved' | 'failed'>('saved')
  const unsaved = new Map<string, Edit>()
  let saving: Promise<boolean> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let dueAt = Number.POSITIVE_INFINITY

  /** Never later than already planned: an author who writes without a pause would never be saved. */
  function saveLater(ms: number): void {
    const at = Date.now() + ms
    if (at >= dueAt) return
    clearTimeout(timer)
    timer = setTimeout(flush, ms)
    dueAt = at
  }

  async function saveAll(): Promise<boolean> {
    // What is edited meanwhile comes into the map, and so into this loop.
    for (const [chapterId, edit] of unsaved) {
      try {
        const path = `/api/vq/boards/${encodeURIComponent(chapterId)}${edit.keep ? '?keep=1' : ''}`
        await askBackend(path, { method: 'PUT', body: edit.content })
      } catch {
        state.value = 'failed'
        saveLater(RETRY_MS)
        return false
      }
      if (unsaved.get(chapterId) === edit) unsaved.delete(chapterId)
    }
    if (unsaved.size) return saveAll()
    state.value = 'saved'
    return true
  }

  /** Answers whether everything is on the disk; at once when nothing waits. */
  function flush(): Promise<boolean> {
    clearTimeout(timer)
    dueAt = Number.POSITIVE_INFINITY
    saving ??= saveAll().finally(() => (saving = undefined))
    return saving
  }

  return {
    state,
    note(chapterId: string, { content, keep }: Edit): void {
      unsaved.set(chapterId, { content, keep: keep || unsaved.get(chapterId)?.keep })
      if (state.value === 'saved') state.value = 'unsaved'
      if (!saving) saveLater(PAUSE_MS)
    },
    flush,
    /** What is not on the disk. */
    unsaved: () => [...unsaved].map(([chapterId, { content }]) => ({ chapterId, content })),
  }
}
