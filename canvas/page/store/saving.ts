import { createGate } from '@shared/async/gate'
import { createTimer } from '@shared/async/timer'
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
  const unsaved = new Map<string, BoardContent>()
  /** The boards whose state on the disk is to be kept before it is written over. */
  const toKeep = new Set<string>()
  const turns = createGate(1)
  const timer = createTimer(flush)

  async function saveAll(): Promise<boolean> {
    for (const [chapterId, content] of [...unsaved]) {
      const keep = toKeep.delete(chapterId)
      try {
        const path = `/api/vq/boards/${encodeURIComponent(chapterId)}${keep ? '?keep=1' : ''}`
        await askBackend(path, { method: 'PUT', body: content })
      } catch {
        if (keep) toKeep.add(chapterId)
        state.value = 'failed'
        timer.startWithin(RETRY_MS)
        return false
      }
      if (unsaved.get(chapterId) === content) unsaved.delete(chapterId)
    }
    state.value = unsaved.size ? 'unsaved' : 'saved'
    return true
  }

  /**
   * Answers whether all that was edited until now is on the disk; at once when nothing waits. What is edited meanwhile
   * waits for the timer: an answer of the assistant goes on for minutes.
   */
  function flush(): Promise<boolean> {
    timer.cancel()
    return turns.run(saveAll)
  }

  return {
    state,
    note(chapterId: string, { content, keep }: Edit): void {
      unsaved.set(chapterId, content)
      if (keep) toKeep.add(chapterId)
      if (state.value === 'saved') state.value = 'unsaved'
      timer.startWithin(PAUSE_MS)
    },
    flush,
    /** What is not on the disk. */
    unsaved: () => [...unsaved].map(([chapterId, content]) => ({ chapterId, content })),
  }
}
