import { type ReadingPlace, readingPlaceOf, returnToPlace } from '@renderer/design/scrolling'
import { useAppStore } from '@renderer/store'
import { createKeptList } from '@renderer/store/kept-list'
import { getEditorSelectionText } from '@shared/text/editor-selection'
import { asText, finiteNumber } from '@shared/values'
import type { Editor } from '@tiptap/core'
import { type EditorState, Selection } from '@tiptap/pm/state'
import { nextTick, onScopeDispose, type Ref, watch } from 'vue'
import { type DocumentKey, parseDocumentKey } from '../editor/document-key'

type TextPlace = ReadingPlace & { caret: number }

const KEEP_AFTER_MS = 1000
const MAX_PLACES = 200
const QUOTED_LENGTH = 20

const keptPlaces = createKeptList('plotvane:text-places', ({ id, block, offset, caret }) => ({
  id: asText(id),
  block: finiteNumber(block) ?? 0,
  offset: finiteNumber(offset) ?? 0,
  caret: finiteNumber(caret) ?? 0,
}))

const MOVING_KEY = /^(?:Arrow|Home|Page)/

/** What was just read from a record has its cursor before the first word. */
const isFresh = ({ doc, selection }: EditorState) => selection.eq(Selection.atStart(doc))

/** Where the author was in each text, also after a restart. */
export function useTextPlaces(
  editor: Editor,
  area: Readonly<Ref<HTMLElement | null>>,
  openKey: () => DocumentKey | undefined,
) {
  const { view } = editor
  const places = new Map<string, TextPlace>(keptPlaces.list().map(({ id, ...place }) => [id, place]))
  /** What happens before a text is in its place tells nothing. */
  let placed: DocumentKey | undefined
  let isCaretSeen = false
  /** Where the cursor came by itself, as the author's own place was out of view. */
  let given: Selection | undefined
  /** The author may have gone before the first word himself. */
  let hasMoved = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function keep(): void {
    clearTimeout(timer)
    timer = undefined
    const place = placed && places.get(placed)
    if (!placed || !place) return
    keptPlaces.keep({ ...place, id: placed })
    for (const { id } of keptPlaces.list().slice(MAX_PLACES)) keptPlaces.forget(id)
  }

  function remember(): void {
    const key = openKey()
    const frame = area.value
    // The page may be hidden.
    const place = key && key === placed && frame?.clientHeight && readingPlaceOf(frame, view)
    if (!place) return
    places.set(key, { ...place, caret: editor.state.selection.head })
    isCaretSeen = !distanceOfCaret(frame)
    timer ??= setTimeout(keep, KEEP_AFTER_MS)
  }

  function setCaret(position: number): void {
    const { doc, tr } = editor.state
    view.dispatch(tr.setSelection(Selection.near(doc.resolve(Math.min(position, doc.content.size)), -1)))
  }

  /** How far the cursor, or another place, is from the middle of the window, unless it is in view. */
  function distanceOfCaret(frame: HTMLElement, position = editor.state.selection.head): number {
    const { top, bottom } = view.coordsAtPos(position)
    const box = frame.getBoundingClientRect()
    return top >= box.top && bottom <= box.bottom ? 0 : (top + bottom - box.top - box.bottom) / 2
  }

  /** For a text that has just come on the page. */
  function restore(isSet = false): void {
    const key = openKey()
    const frame = area.value
    if (!frame) return
    // A text that arrives while the page itself does is shown a moment later.
    if (key && !isSet && !view.dom.offsetHeight) return void nextTick(() => restore(true))
    if (timer) keep()
    const place = key && places.get(key)
    hasMoved = false
    const isArriving = !placed && !place
    placed = key ?? placed
    const isNew = isFresh(editor.state)
    if (place && isNew) setCaret(place.caret)
    returnToPlace(frame, view, place)
    if (!key || !isNew) return
    if (place) {
      const first = view.dom.children[place.block]
      if (!first || !distanceOfCaret(frame)) return
      setCaret(view.posAtDOM(first, 0))
      given = editor.state.selection
    } else if (isArriving && parseDocumentKey(key).type === 'main') {
      // Most texts are opened to be read. With this one the author arrives, to go on.
      setCaret(editor.state.doc.content.size)
      frame.scrollTop += distanceOfCaret(frame)
    }
  }

  async function showChange<Answer>(change: () => Promise<Answer>): Promise<Answer> {
    const { doc } = editor.state
    const key = openKey()
    const answer = await change()
    await nextTick()
    const start = key === openKey() ? doc.content.findDiffStart(editor.state.doc.content) : null
    if (area.value && start !== null) area.value.scrollTop += distanceOfCaret(area.value, start)
    return answer
  }

  /** A text that goes on from the last line belongs behind that, unless the author sees his cursor elsewhere. */
  function insertionMode(isContinuation: boolean): 'append' | 'cursor' {
    const isAtOwnStart = hasMoved && !isContinuation
    const isOwn = (isAtOwnStart || !isFresh(editor.state)) && !given?.eq(editor.state.selection)
    return isOwn && !(isContinuation && area.value && distanceOfCaret(area.value)) ? 'cursor' : 'append'
  }

  /** What a continuation follows: none at the end. */
  function wordsBeforeInsertion(): string {
    const { doc, selection } = editor.state
    const behind = getEditorSelectionText(doc, selection.to, doc.content.size)
    if (!behind.trim() || insertionMode(true) === 'append') return ''
    return getEditorSelectionText(doc, 0, selection.to).replaceAll('\n', '').slice(-QUOTED_LENGTH)
  }

  // A larger type, or a narrower page, has fewer words above the fold.
  watch(area, (frame, _, onCleanup) => {
    if (!frame) return
    const resizes = new ResizeObserver(() => {
      if (isCaretSeen) frame.scrollTop += distanceOfCaret(frame)
    })
    resizes.observe(frame)
    onCleanup(() => resizes.disconnect())
  })
  for (const event of ['update', 'selectionUpdate'] as const) editor.on(event, remember)
  view.dom.addEventListener('pointerdown', () => (hasMoved = true))
  view.dom.addEventListener('keydown', ({ key }) => (hasMoved ||= MOVING_KEY.test(key)))
  // By itself the editor only scrolls while it has the keyboard.
  editor.on('transaction', ({ transaction }) => {
    const frame = area.value
    if (transaction.scrolledIntoView && frame && !view.hasFocus()) frame.scrollTop += distanceOfCaret(frame)
  })
  onScopeDispose(keep)
  // A window that closes gives no time.
  onScopeDispose(useAppStore().registerEditorFlush(() => timer && keep()))
  return { remember, restore: () => restore(), showChange, insertionMode, wordsBeforeInsertion }
}
