import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { mapPlace, mapRange, mapRanges, type TextRange } from './ranges'
import type { ReviewRange } from './review-anchors'

type EvidenceRange = TextRange & { id: string }

interface ReviewMarks {
  ranges: ReviewRange[]
  activeId?: string
  evidence?: EvidenceRange
}

interface ReviewState extends ReviewMarks {
  decorations: DecorationSet
  /** By finding id, where each has stood: its own text, what has replaced that, or nothing after a deletion. */
  places: ReadonlyMap<string, TextRange>
}

export type ReviewMessage =
  | { type: 'set'; ranges: ReviewRange[]; activeId?: string }
  | { type: 'active'; activeId?: string }
  | { type: 'diagnostic'; evidence: EvidenceRange }
  | { type: 'clear-diagnostic' }
  | { type: 'clear' }

export const ChapterReviewPluginKey = new PluginKey<ReviewState>('chapterReview')

const NO_REVIEW: ReviewState = { ranges: [], decorations: DecorationSet.empty, places: new Map() }

export const reviewStateOf = (state: EditorState): ReviewState => ChapterReviewPluginKey.getState(state) ?? NO_REVIEW

function insertionWidget({ id, replacementText }: ReviewRange): HTMLElement {
  const element = document.createElement('span')
  element.className = 'chapter-review-insertion'
  element.contentEditable = 'false'
  element.dataset.reviewFindingId = id
  element.textContent = replacementText
  return element
}

/** With an active finding only its suggestion is drawn, else all of them. */
function draw(doc: Node, { ranges, activeId, evidence }: ReviewMarks): DecorationSet {
  const marks: Decoration[] = []
  for (const range of ranges) {
    const { id, from, to, replacementText } = range
    if (activeId && id !== activeId) continue
    marks.push(Decoration.inline(from, to, { class: 'chapter-review-deletion', 'data-review-finding-id': id }, { id }))
    const options = { id, side: -1, key: `${id}:${replacementText}`, ignoreSelection: true }
    if (replacementText) marks.push(Decoration.widget(to, () => insertionWidget(range), options))
  }
  if (evidence) {
    const attributes = { class: 'chapter-review-diagnostic-evidence', 'data-review-evidence-id': evidence.id }
    marks.push(Decoration.inline(evidence.from, evidence.to, attributes))
  }
  return DecorationSet.create(doc, marks)
}

function followEdit(held: ReviewState, { doc, mapping }: Transaction): ReviewState {
  const ranges = mapRanges(held.ranges, mapping)
  const moved = held.decorations.map(mapping, doc)
  const isOrphan = ({ id }: { id?: string }) => !!id && !ranges.some((range) => range.id === id)
  return {
    ...held,
    ranges,
    evidence: mapRange(held.evidence, mapping),
    decorations: ranges.length < held.ranges.length ? moved.remove(moved.find(0, undefined, isOrphan)) : moved,
    places: new Map([...held.places].map(([id, place]) => [id, mapPlace(place, mapping)])),
  }
}

function receive(held: ReviewState, message: ReviewMessage): ReviewState {
  switch (message.type) {
    case 'set':
      return {
        ...held,
        ranges: message.ranges,
        activeId: message.activeId,
        places: new Map([...held.places, ...message.ranges.map((range) => [range.id, range] as const)]),
      }
    case 'active':
      return { ...held, activeId: message.activeId, evidence: undefined }
    case 'diagnostic':
      return { ...held, activeId: undefined, evidence: message.evidence }
    case 'clear-diagnostic':
      return { ...held, evidence: undefined }
    case 'clear':
      return { ...NO_REVIEW, places: held.places }
  }
}

function nextReviewState(transaction: Transaction, held: ReviewState): ReviewState {
  const followed = transaction.docChanged ? followEdit(held, transaction) : held
  const message: ReviewMessage | undefined = transaction.getMeta(ChapterReviewPluginKey)
  if (!message) return followed
  const next = receive(followed, message)
  return { ...next, decorations: draw(transaction.doc, next) }
}

export const ChapterReviewExtension = Extension.create({
  name: 'chapterReview',
  addProseMirrorPlugins: () => [
    new Plugin<ReviewState>({
      key: ChapterReviewPluginKey,
      state: { init: () => NO_REVIEW, apply: nextReviewState },
      props: { decorations: (state) => reviewStateOf(state).decorations },
    }),
  ],
})
