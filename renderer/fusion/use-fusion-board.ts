// Held once for the interface: results of a generation also reach the steps back when the page was left meanwhile.
import { useAppStore } from '@renderer/store'
import { accountResets } from '@renderer/store/account-resets'
import type { ChapterRecord } from '@shared/chapters/types'
import type { BoardChange } from '@shared/fusion/board'
import { writtenBefore } from '@shared/fusion/formal-outline'
import { takeFromProject } from '@shared/fusion/from-project'
import type { FusionEpisodeSlot, FusionWorkspaceState } from '@shared/fusion/types'
import { isSameValue } from '@shared/values'
import { defineStore } from 'pinia'
import { computed, shallowReactive } from 'vue'

const MAX_STEPS = 30

interface BoardUpdate {
  /** Whether the author can take the change back. */
  history?: boolean
  persist?: boolean
  projectId?: string
  /** All that one order brings, piece by piece, is taken back in one step. */
  order?: object
}

interface Steps {
  past: readonly FusionWorkspaceState[]
  future: readonly FusionWorkspaceState[]
  /** The one that has made the last step. */
  order?: object
}

const NO_STEPS: Steps = { past: [], future: [] }

/** What exists in the project itself cannot be undone on the board. */
function withFormalLinks(episode: FusionEpisodeSlot, present: FusionEpisodeSlot): FusionEpisodeSlot {
  const { outlineItemId, chapterId, appliedAt, written } = present
  const linked = { ...episode, outlineItemId, chapterId, written }
  if (appliedAt && episode.draft?.generatedAt === present.draft?.generatedAt) return { ...linked, appliedAt }
  // Another outline comes back. It is the project's only if none has been written there since.
  if (isSameValue(written, writtenBefore(episode))) return linked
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
  /** By project, its earlier and undone boards. They share all records that did not change. */
  const steps = shallowReactive(new Map<string, Steps>())
  const stepsOf = (projectId: string) => steps.get(projectId) ?? NO_STEPS
  const shown = computed(() => stepsOf(store.selectedProjectId))
  accountResets.add(() => steps.clear())

  /**
   * A change without history also runs on the steps back: it reads what it needs from the board that it is given, and brings
   * the same whenever it runs. Answers whether it has changed the present one.
   */
  function updateState(
    change: BoardChange,
    { history = true, persist = true, projectId = store.selectedProjectId, order }: BoardUpdate = {},
  ): boolean {
    const present = store.getProjectWorkspace(projectId).fusionWorkspace
    const changed = present && change(present)
    if (!changed || (history && changed === present)) return false
    const { past, future, ...last } = stepsOf(projectId)
    if (!history) steps.set(projectId, { past: past.map(change), future: future.map(change), ...last })
    else if (!order || order !== last.order)
      steps.set(projectId, { past: [...past, present].slice(-MAX_STEPS), future: [], order })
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

  /** Answers the order that has made the step, if none was taken back since. */
  function undo(): object | undefined {
    const { past, future, order } = shown.value
    const earlier = past.at(-1)
    if (!board.value || !earlier) return undefined
    steps.set(store.selectedProjectId, { past: past.slice(0, -1), future: [...future, board.value] })
    store.updateFusionWorkspace(restored(earlier, board.value))
    return order
  }

  function redo(): void {
    const { past, future } = shown.value
    const later = future.at(-1)
    if (!board.value || !later) return
    steps.set(store.selectedProjectId, { past: [...past, board.value], future: future.slice(0, -1) })
    store.updateFusionWorkspace(restored(later, board.value))
  }

  return {
    board,
    updateState,
    takeOver,
    undo,
    redo,
    canUndo: computed(() => shown.value.past.length > 0),
    canRedo: computed(() => shown.value.future.length > 0),
  }
})
