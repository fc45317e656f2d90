// Held once for the interface: results of a generation also reach the steps back when the page was left meanwhile.
import { useAppStore } from '@renderer/store'
import type { ChapterRecord } from '@shared/chapters/types'
import type { BoardChange } from '@shared/fusion/board'
import { takeFromProject } from '@shared/fusion/from-project'
import type { FusionEpisodeSlot, FusionWorkspaceState } from '@shared/fusion/types'
import { isSameValue } from '@shared/values'
import { defineStore } from 'pinia'
import { computed, shallowRef, watch } from 'vue'

const MAX_STEPS = 30

interface BoardUpdate {
  /** Whether the author can take the change back. */
  history?: boolean
  persist?: boolean
  projectId?: string
}

/** What exists in the project itself cannot be undone on the board. */
function withFormalLinks(episode: FusionEpisodeSlot, present: FusionEpisodeSlot): FusionEpisodeSlot {
  const { outlineItemId, chapterId, appliedAt, written } = present
  const linked = { ...episode, outlineItemId, chapterId, written }
  if (episode.draft?.generatedAt === present.draft?.generatedAt) return { ...linked, appliedAt }
  // Another outline comes back. It is the project's only if none has been applied since.
  const isSame = appliedAt === episode.appliedAt || (written && isSameValue(written, episode.written))
  if (!appliedAt || isSame) return linked
  return { ...linked, appliedAt: '', draft: episode.draft && { ...episode.draft, status: 'candidate' } }
}

function restored(board: FusionWorkspaceState, present: FusionWorkspaceState): FusionWorkspaceState {
  const slots = new Map(present.episodes.map((slot) => [slot.episodeNumber, slot]))
  const episodes = board.episodes.map((episode) =>
    withFormalLinks(episode, slots.get(episode.episodeNumber) ?? episode),
  )
  const collections = new Map(present.groups.map(({ id, writtenCollection }) => [id, writtenCollection]))
  const groups = board.groups.map((group) => ({ ...group, writtenCollection: collections.get(group.id) }))
  return { ...board, groups, episodes }
}

export const useFusionBoard = defineStore('fusion-board', () => {
  const store = useAppStore()
  const board = computed(() => store.fusionWorkspace)
  /** Earlier and undone boards of the open project. They share all records that did not change. */
  const past = shallowRef<readonly FusionWorkspaceState[]>([])
  const future = shallowRef<readonly FusionWorkspaceState[]>([])

  function forget(): void {
    past.value = []
    future.value = []
  }
  watch(() => store.selectedProjectId, forget, { flush: 'sync' })

  /**
   * A change without history also runs on the steps back: it reads what it needs from the board that it is given. Answers
   * whether it has changed the present one.
   */
  function updateState(
    change: BoardChange,
    { history = true, persist = true, projectId = store.selectedProjectId }: BoardUpdate = {},
  ): boolean {
    const present = store.getProjectWorkspace(projectId).fusionWorkspace
    const changed = present && change(present)
    if (!changed || (history && changed === present)) return false
    if (projectId === store.selectedProjectId) {
      if (history) {
        past.value = [...past.value, present].slice(-MAX_STEPS)
        future.value = []
      } else {
        past.value = past.value.map(change)
        future.value = future.value.map(change)
      }
    }
    store.updateFusionWorkspace(changed, { persist, isEdit: history, projectId })
    return changed !== present
  }

  /** Notes what the project has by now in the place of episodes. */
  function takeOver(projectId = store.selectedProjectId): void {
    const { fusionWorkspace: present, outlineItems, chapters } = store.getProjectWorkspace(projectId)
    const counts = store.getChapterWordCounts(projectId)
    const isWritten = ({ id }: ChapterRecord) => (counts.get(id) ?? 0) > 0
    const take: BoardChange = (held) => takeFromProject(held, { outlineItems, chapters, isWritten })
    if (present && take(present) !== present) updateState(take, { history: false, projectId })
  }

  function undo(): void {
    const earlier = past.value.at(-1)
    if (!board.value || !earlier) return
    past.value = past.value.slice(0, -1)
    future.value = [...future.value, board.value]
    store.updateFusionWorkspace(restored(earlier, board.value))
  }

  function redo(): void {
    const later = future.value.at(-1)
    if (!board.value || !later) return
    future.value = future.value.slice(0, -1)
    past.value = [...past.value, board.value]
    store.updateFusionWorkspace(restored(later, board.value))
  }

  return {
    board,
    updateState,
    takeOver,
    undo,
    redo,
    canUndo: computed(() => past.value.length > 0),
    canRedo: computed(() => future.value.length > 0),
  }
})
