import { createGate } from '@shared/async/gate'
import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'
import { errorMessage, isSameValue, nowIso } from '@shared/values'
import { computed, type InjectionKey, inject, ref, watch } from 'vue'
import type { BoardContent, CanvasCard, CardReference } from '../../board/card'
import { chooseFor, openFrames, withFrame } from '../../board/choices'
import type { CardKind } from '../../board/kinds'
import { fileNameOf, newCard, presentReferences } from '../../board/new-card'
import { shownResult } from '../../board/outputs'
import { chosenPicture } from '../../board/project-pictures'
import { withAnswer, withReferences } from '../../board/reference-marks'
import { followStoryboard, inFilmOrder, storyboardOf, successorOf } from '../../board/storyboard-import'
import { askBackend } from '../backend'
import { showItemInFolder, submitTask } from '../host'
import { createBoardStore } from './board'
import { createClock } from './clock'
import { createProjectLibrary } from './library'

export type Canvas = ReturnType<typeof createCanvas>

/** All that the page can do. */
export function createCanvas() {
  const store = createBoardStore()
  const library = createProjectLibrary()
  const now = createClock(computed(() => Object.values(store.board.value?.outputs ?? {}).some(({ run }) => run)))
  const chosenId = ref('')
  const chosen = computed(() => store.cards.value.find(({ id }) => id === chosenId.value))
  /** What went wrong last, until the author has seen it. */
  const notice = ref('')
  /** The cards that wait for the host, or for the prompt assistant. */
  const busy = ref<readonly string[]>([])

  /** Runs one action of a card at a time, and shows why it failed. */
  async function act(cardId: string, action: () => Promise<unknown>): Promise<void> {
    if (busy.value.includes(cardId)) return
    busy.value = [...busy.value, cardId]
    notice.value = ''
    try {
      await action()
    } catch (error) {
      notice.value = errorMessage(error, '操作没有完成，请重试')
    } finally {
      busy.value = busy.value.filter((id) => id !== cardId)
    }
  }

  function add(kind: CardKind): void {
    const film = store.cards.value.find(({ segment }) => segment && !segment.isReplaced)
    // What is drawn for an upright film is upright, too.
    const ratio = (film && chooseFor(film, library.catalog.value).ratio) || '9:16'
    const card = newCard(kind, kind === 'audio' ? {} : { ratio })
    store.edit((content) => ({ ...content, cards: [...content.cards, card] }))
    chosenId.value = card.id
  }

  /** What the card has made was paid for, so it can be put back. That of a segment also tells the next import to leave it out. */
  function remove(card: CanvasCard): void {
    const isKept = card.segment !== undefined || store.outputOf(card.id).results.length > 0
    const change = ({ cards, removed, ...content }: BoardContent) => ({
      ...content,
      cards: cards.filter(({ id }) => id !== card.id),
      removed: isKept ? [{ ...card, removedAt: nowIso() }, ...removed] : removed,
    })
    store.edit(change, { keep: true })
  }

  /** What can be put back. Once the disk was cleaned up, that is only what came from a storyboard. */
  const removed = computed(() =>
    (store.board.value?.content.removed ?? []).filter(
      ({ id, segment }) => segment || store.outputOf(id).results.length,
    ),
  )

  function putBack({ removedAt: _removedAt, ...card }: CanvasCard): void {
    const change = ({ cards, removed, ...content }: BoardContent) => ({
      ...content,
      // Its storyboard may have gone on without it: what somebody wants back stays.
      cards: card.segment ? inFilmOrder(cards, [{ ...card, isUntouched: undefined }]) : [...cards, card],
      removed: removed.filter(({ id }) => id !== card.id),
    })
    store.edit(change)
    chosenId.value = card.id
  }

  const moves = createGate(1)
  /** What was filmed of segments that are new here, or to be ordered now, while they were another episode's. Answers how many. */
  const bringMovedClips = (chapter: string, documentId: string, storyboard: CanvasStoryboardContext) =>
    moves.run(async () => {
      const body = { chapterId: chapter, documentId, storyboard, busy: busy.value }
      const moved = await askBackend<CanvasCard[]>('/api/vq/moved-clips', { body })
      if (moved.length === 0) return 0
      store.edit((content) => ({ ...content, cards: [...content.cards, ...moved] }), { chapter, keep: true })
      await store.load()
      return moved.length
    })

  /** The cards of a storyboard show what it says by now, also on a canvas that stays open for days. */
  async function followProject(): Promise<void> {
    await library.loadAssets()
    const { content, scope } = store.board.value ?? {}
    const documentId = content && storyboardOf(content)
    if (!documentId) return
    const path = `/api/vq/storyboard-context?${new URLSearchParams({ documentId })}`
    const storyboard = await askBackend<CanvasStoryboardContext>(path)
    if (store.isEditable.value) await bringMovedClips(scope!.chapterId, documentId, storyboard)
    // The author has gone to another episode, whose cards have made other things.
    if (store.chapterId.value !== scope?.chapterId) return
    const before = chosen.value
    const outputs = store.board.value?.outputs ?? {}
    store.edit((board) => followStoryboard(board, outputs, documentId, storyboard, library.assets.value))
    chosenId.value = successorOf(before, store.cards.value)?.id ?? chosenId.value
  }

  /** What a card says of the order. What the author has left open is the model's, and so can change by itself. */
  function termsOf(cardId: string) {
    const card = store.cards.value.find(({ id }) => id === cardId)
    if (!card) return undefined
    const { modelValue, model, resolution, ratio, duration } = chooseFor(card, library.catalog.value)
    return [modelValue, model?.pricing, resolution, ratio, duration]
  }

  /** What the card asks for, and whether that still is the story. New pictures of the project go along unasked. */
  function wishOf(cardId: string) {
    const card = store.cards.value.find(({ id }) => id === cardId)
    const { isReplaced, scriptChange } = card?.segment ?? {}
    return card && [card.prompt, card.duration, card.ratio, isReplaced, scriptChange]
  }

  const generate = (cardId: string) =>
    act(cardId, async () => {
      const shown = library.catalog.value && termsOf(cardId)
      const wished = wishOf(cardId)
      await library.loadCatalog()
      if (shown && !isSameValue(termsOf(cardId), shown))
        throw new Error('模型、价格或规格刚刚有变化，还没有开始生成。请看过卡片上的设置，再点一次生成。')
      // The author may have chosen another face a moment ago, or corrected the storyboard.
      await followProject().catch(() => {})
      if (!isSameValue(wishOf(cardId), wished))
        throw new Error('这个镜头刚刚有变化，还没有开始生成。请看过卡片上现在的内容，再点一次生成。')
      const scope = store.board.value?.scope
      // The backend reads the card from the disk.
      if (!scope || !(await store.saver.flush())) throw new Error('卡片还没有保存成功，没有开始生成')
      await submitTask({ scope, nodeId: cardId })
    })

  const improvePrompt = ({ id, kind, prompt }: CanvasCard) =>
    act(id, async () => {
      const chapter = store.chapterId.value
      const noted = (card: CanvasCard) => {
        const references = presentReferences(card, library.assets.value)
        return { ...card, promptSent: prompt, promptOrder: { prompt, references } }
      }
      store.editCard(id, noted, chapter)
      const improved = await askBackend<{ prompt: string }>('/api/vq/prompt', { body: { cardId: id, kind, prompt } })
      if (!improved.prompt) throw new Error('没有得到新的提示词，请重试')
      store.editCard(id, (card) => withAnswer(card, improved.prompt, library.assets.value), chapter)
    })

  /** The canvas was closed before the answer came. What the author has typed since then stays. */
  const receivePrompt = ({ id, promptSent, promptOrder }: CanvasCard) =>
    act(id, async () => {
      const chapter = store.chapterId.value
      const body = { cardId: id, prompt: promptOrder?.prompt ?? promptSent, wasSent: true }
      const { prompt } = await askBackend<{ prompt: string }>('/api/vq/prompt', { body })
      const change = (card: CanvasCard): CanvasCard => {
        const isWanted = prompt !== '' && card.prompt === card.promptSent
        return withAnswer(card, isWanted ? prompt : '', library.assets.value)
      }
      store.editCard(id, change, chapter)
    })

  watch([store.chapterId, store.isEditable], () => {
    if (store.isEditable.value) {
      for (const card of store.cards.value) if (card.promptSent !== undefined) void receivePrompt(card)
    }
  })

  function toggleReference(reference: CardReference): void {
    if (!chosen.value) return
    store.editCard(chosen.value.id, (card) => {
      const others = card.references.filter(({ url }) => url !== reference.url)
      const isNew = others.length === card.references.length
      const next = withReferences(
        card,
        isNew ? [...others, chosenPicture(reference, card, library.assets.value)] : others,
        library.assets.value,
      )
      const isFrame = isNew && reference.kind === 'image' && openFrames({ ...next, frames: [] }, card.mode).length > 0
      return isFrame ? withFrame(next, card.mode, reference.url) : next
    })
  }

  /** By card. A board that cannot be changed keeps none. */
  const preferred = ref<Record<string, CanvasCard['preferred']>>({})
  const resultOf = (card: CanvasCard) =>
    shownResult(store.outputOf(card.id), preferred.value[card.id] ?? card.preferred)

  function prefer({ id }: CanvasCard, url: string): void {
    const choice = { url, newest: store.outputOf(id).results[0]?.url ?? '' }
    preferred.value = { ...preferred.value, [id]: choice }
    store.editCard(id, (card) => ({ ...card, preferred: choice }))
  }

  const receiveAgain = (cardId: string, url: string) =>
    act(cardId, () => askBackend('/api/vq/receive', { body: { chapterId: store.chapterId.value, cardId, url } }))

  const cancel = (cardId: string) =>
    act(cardId, () => askBackend('/api/vq/cancel', { body: { chapterId: store.chapterId.value, cardId } }))

  const download = (card: CanvasCard, url: string) =>
    act(card.id, () => {
      const name = fileNameOf(card, store.board.value?.chapterTitle)
      return askBackend('/api/vq/download', { body: { url, name } })
    })

  const downloadLeft = ({ url, label: name }: CardReference) =>
    act(url, () => askBackend('/api/vq/download', { body: { url, name } }))

  const showInFolder = (cardId: string, url: string) =>
    act(cardId, async () => {
      const { path } = await askBackend<{ path: string }>(`/api/vq/file?${new URLSearchParams({ url })}`)
      await showItemInFolder(path)
    })

  return {
    ...store,
    ...library,
    now,
    chosenId,
    chosen,
    notice,
    busy,
    add,
    remove,
    removed,
    putBack,
    bringMovedClips,
    followProject,
    generate,
    improvePrompt,
    toggleReference,
    resultOf,
    prefer,
    receiveAgain,
    cancel,
    download,
    downloadLeft,
    showInFolder,
  }
}

export const CANVAS: InjectionKey<Canvas> = Symbol('canvas')

export function useCanvas(): Canvas {
  const canvas = inject(CANVAS)
  if (!canvas) throw new Error('There is no canvas around this component')
  return canvas
}
