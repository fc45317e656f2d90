import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { computed, ref, shallowRef } from 'vue'
import type { BoardContent, CanvasCard } from '../../board/card'
import type { BackendEvent, BoardState, CardOutput } from '../../board/outputs'
import { askBackend } from '../backend'
import { createBoardSaver } from './saving'

export type BoardStore = ReturnType<typeof createBoardStore>

type OutputEvent = Extract<BackendEvent, { type: 'output' }>
type Change = (content: BoardContent) => BoardContent

/** The board on the page. The backend says which chapter's it is. */
export function createBoardStore() {
  const board = shallowRef<BoardState>()
  const isConnected = ref(false)
  /** How often the host has told of the project, which can have other assets each time. */
  const tidings = ref(0)
  const saver = createBoardSaver()
  /** Only this page writes contents, so what it has of a board is never older than what the backend sends. */
  const contents = new Map<string, BoardContent>()
  const chapterId = computed(() => board.value?.scope.chapterId ?? '')
  const isEditable = computed(() => isConnected.value && board.value?.mode === 'editable')
  const cards = computed(() => board.value?.content.cards ?? [])

  /** Changes the content of the shown board, or of the one that was noted when long work began. */
  function edit(change: Change, { chapter = chapterId.value, keep }: { chapter?: string; keep?: boolean } = {}): void {
    const before = contents.get(chapter)
    if (!before || board.value?.mode !== 'editable') return
    const content = change(before)
    if (content === before) return
    contents.set(chapter, content)
    if (chapter === chapterId.value) board.value = { ...board.value, content }
    saver.note(chapter, { content, keep })
  }

  function editCard(id: string, change: (card: CanvasCard) => CanvasCard, chapter?: string): void {
    const changed = (card: CanvasCard) => (card.id === id ? { ...change(card), isUntouched: undefined } : card)
    edit((content) => ({ ...content, cards: content.cards.map(changed) }), { chapter })
  }

  const loads = createKeyedSerialQueue()
  /** What was heard while the backend's answer was on its way. It is newer than that answer. */
  let heard: OutputEvent[] | undefined

  function applyOutput({ chapterId: chapter, cardId, output }: OutputEvent): void {
    if (!board.value || chapter !== chapterId.value) return
    board.value = { ...board.value, outputs: { ...board.value.outputs, [cardId]: output } }
  }

  /** Saves what is shown, and shows the board that the host has opened last. */
  const load = () =>
    loads.run('board', async () => {
      await saver.flush()
      const meanwhile: OutputEvent[] = (heard = [])
      const next = await askBackend<BoardState | null>('/api/vq/board').finally(() => (heard = undefined))
      if (!next) return
      const content = contents.get(next.scope.chapterId) ?? next.content
      contents.set(next.scope.chapterId, content)
      board.value = { ...next, content }
      meanwhile.forEach(applyOutput)
    })

  function follow(event: BackendEvent): void {
    if (event.type === 'board') {
      tidings.value++
      return void load().catch(() => {})
    }
    heard?.push(event)
    applyOutput(event)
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

  return { board, chapterId, cards, isConnected, isEditable, tidings, saver, outputOf, edit, editCard, load, connect }
}
