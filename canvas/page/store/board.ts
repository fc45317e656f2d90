import { computed, ref, shallowRef } from 'vue'
import type { BoardContent, CanvasCard } from '../../board/card'
import type { BackendEvent, BoardState, CardOutput } from '../../board/outputs'
import { askBackend } from '../backend'
import { createBoardSaver } from './saving'

export type BoardStore = ReturnType<typeof createBoardStore>

/** The board on the page. The backend says which chapter's it is. */
export function createBoardStore() {
  const board = shallowRef<BoardState>()
  const isConnected = ref(false)
  const saver = createBoardSaver()
  const isEditable = computed(() => board.value?.mode === 'editable')
  const cards = computed(() => board.value?.content.cards ?? [])

  /** Changes the content. `keep` has the state before it kept as well. */
  function edit(change: (content: BoardContent) => BoardContent, keep?: boolean): void {
    if (!board.value || !isEditable.value) return
    const content = change(board.value.content)
    board.value = { ...board.value, content }
    saver.note({ chapterId: board.value.scope.chapterId, content, keep })
  }

  function editCard(id: string, changes: Partial<CanvasCard>): void {
    edit((content) => ({
      ...content,
      cards: content.cards.map((card) => (card.id === id ? { ...card, ...changes, isUntouched: undefined } : card)),
    }))
  }

  /** Saves what is shown, and shows what the backend has. What is typed meanwhile stays. */
  async function load(): Promise<void> {
    await saver.flush()
    const next = await askBackend<BoardState | null>('/api/vq/board')
    if (!next) return
    const { scope, content } = board.value ?? {}
    const isNewer = content && scope?.chapterId === next.scope.chapterId && saver.hasUnsaved(scope.chapterId)
    board.value = isNewer ? { ...next, content } : next
  }

  function applyOutput(chapterId: string, cardId: string, output: CardOutput): void {
    if (!board.value || board.value.scope.chapterId !== chapterId) return
    board.value = { ...board.value, outputs: { ...board.value.outputs, [cardId]: output } }
  }

  /** Follows the backend from now on. A broken connection comes back by itself. */
  function connect(): void {
    const events = new EventSource('/api/vq/events')
    const reload = () => load().catch(() => (isConnected.value = false))
    events.onopen = () => {
      isConnected.value = true
      void reload()
    }
    events.onerror = () => (isConnected.value = false)
    events.onmessage = ({ data }) => {
      const event: BackendEvent = JSON.parse(data)
      if (event.type === 'board') void reload()
      else applyOutput(event.chapterId, event.cardId, event.output)
    }
  }

  return { board, cards, isConnected, isEditable, saver, edit, editCard, load, connect }
}
