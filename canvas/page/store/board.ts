import { computed, ref, shallowRef } from 'vue'
import type { BoardContent, CanvasCard } from '../../board/card'
import type { BackendEvent, BoardState, CardOutput } from '../../board/outputs'
import { askBackend } from '../backend'
import { createBoardSaver } from './saving'

export type BoardStore = ReturnType<typeof createBoardStore>

type Change = (content: BoardContent) => BoardContent

/** The board on the page. The backend says which chapter's it is. */
export function createBoardStore() {
  const board = shallowRef<BoardState>()
  const isConnected = ref(false)
  const saver = createBoardSaver()
  /** The boards that were shown before, for what the assistant still writes to them. */
  const left = new Map<string, BoardContent>()
  const chapterId = computed(() => board.value?.scope.chapterId ?? '')
  const isEditable = computed(() => isConnected.value && board.value?.mode === 'editable')
  const cards = computed(() => board.value?.content.cards ?? [])

  /** Changes the content of the shown board, or of the one that was noted when long work began. */
  function edit(change: Change, { chapter = chapterId.value, keep }: { chapter?: string; keep?: boolean } = {}): void {
    if (board.value?.mode !== 'editable') return
    const isShown = chapter === chapterId.value
    const before = isShown ? board.value.content : left.get(chapter)
    if (!before) return
    const content = change(before)
    if (isShown) board.value = { ...board.value, content }
    else left.set(chapter, content)
    saver.note(chapter, { content, keep })
  }

  function editCard(id: string, change: (card: CanvasCard) => CanvasCard, chapter?: string): void {
    const changed = (card: CanvasCard) => (card.id === id ? { ...change(card), isUntouched: undefined } : card)
    edit((content) => ({ ...content, cards: content.cards.map(changed) }), { chapter })
  }

  /** Saves what is shown, and shows what the backend has. What is typed meanwhile stays. */
  async function load(): Promise<void> {
    await saver.flush()
    const next = await askBackend<BoardState | null>('/api/vq/board')
    if (!next) return
    const shown = board.value
    if (shown) left.set(shown.scope.chapterId, shown.content)
    const isNewer = shown?.scope.chapterId === next.scope.chapterId && saver.hasUnsaved(next.scope.chapterId)
    board.value = isNewer ? { ...next, content: shown.content } : next
  }

  function follow(event: BackendEvent): void {
    if (event.type === 'board') void load().catch(() => {})
    else if (board.value && event.chapterId === chapterId.value) {
      board.value = { ...board.value, outputs: { ...board.value.outputs, [event.cardId]: event.output } }
    }
  }

  /** Hears of every change from now on. A broken connection comes back by itself. */
  function connect(): void {
    const events = new EventSource('/api/vq/events')
    events.onopen = async () => {
      await load().catch(() => {})
      isConnected.value = events.readyState === EventSource.OPEN
    }
    events.onerror = () => (isConnected.value = false)
    events.onmessage = ({ data }) => follow(JSON.parse(data))
  }

  const outputOf = (cardId: string): CardOutput => board.value?.outputs[cardId] ?? { results: [] }

  return { board, chapterId, cards, isConnected, isEditable, saver, outputOf, edit, editCard, load, connect }
}
