/*
 * Turns pointer events on a layer over an image into marks, with an undo history for each image
 * key. A press first looks for a mark under it: a hit takes hold of that mark, a miss starts a
 * stroke or places a label, depending on the tool. Moves reshape the grabbed mark or the stroke,
 * and the release adds the stroke to the history. Histories are replaced, never changed in place,
 * which is what triggers the watchers that redraw. A change of image ends what is under way but
 * keeps the marks.
 */
import { type AnnotationMark, DEFAULT_MARK_COLOR, type MarkPoint } from '@shared/images/annotations'
import { computed, onWatcherCleanup, proxyRefs, type Ref, ref, shallowReactive, shallowRef, watch } from 'vue'
import { drawMarks } from './drawing'
import { clampedPoint, draggedMark, type Grip, grabTolerance, hitTest } from './geometry'

export type AnnotationTool = AnnotationMark['tool'] | 'select'

interface History {
  marks: readonly AnnotationMark[]
  /** What undo and clear took away, the last of it at the end. */
  undone: readonly AnnotationMark[]
}

/** A pointer that draws a stroke, or that has hold of a mark. */
type Gesture = { pointer: number } & ({ grip?: undefined } | { grip: Grip; from: MarkPoint; mark: AnnotationMark })

/**
 * Shared by all images that have no history yet; `put` copies it and stores the copy.
 */
const UNTOUCHED: History = { marks: [], undone: [] }

/** `layer` lies exactly over the image. The marks of every image key stay until the editor goes. */
export function useAnnotation(
  layer: Readonly<Ref<HTMLElement | null>>,
  canvas: Readonly<Ref<HTMLCanvasElement | null>>,
  imageKey: () => string,
) {
  // Only the entries of the map are tracked, not the arrays inside, so a change has to go through
  // `put` to be seen.
  const histories = shallowReactive(new Map<string, History>())
  const history = computed(() => histories.get(imageKey()) ?? UNTOUCHED)
  const marks = computed(() => history.value.marks)
  const tool = ref<AnnotationTool>('pen')
  const color = ref(DEFAULT_MARK_COLOR)
  const label = ref('')
  /** Where the label that is being typed will stand. */
  const textPosition = shallowRef<MarkPoint>()
  const stroke = shallowRef<readonly MarkPoint[]>([])
  const selectedIndex = ref<number>()
  let gesture: Gesture | undefined

  const put = (next: Partial<History>) => histories.set(imageKey(), { ...history.value, ...next })
  // A new mark empties the undone list, so redo cannot bring older marks back on top of it.
  const add = (mark: AnnotationMark) => put({ marks: [...marks.value, mark], undone: [] })
  // The stroke as a mark, while it is still being drawn. It is painted from here and becomes the
  // finished mark on release.
  const drawn = computed((): AnnotationMark | undefined =>
    tool.value === 'select' || stroke.value.length === 0
      ? undefined
      : { tool: tool.value, points: [...stroke.value], color: color.value },
  )

  // With a box that starts at 200 and is 400 wide, a pointer at 300 gives 0.25. A pointer outside
  // lands on the edge, and a layer without size gives nothing.
  function pointOf({ clientX, clientY }: PointerEvent): MarkPoint | undefined {
    const box = layer.value?.getBoundingClientRect()
    return box?.width && box.height
      ? clampedPoint((clientX - box.left) / box.width, (clientY - box.top) / box.height)
      : undefined
  }

  function endGesture(): void {
    // The capture goes first, as the pointer's id is lost with the gesture.
    if (gesture && layer.value?.hasPointerCapture(gesture.pointer)) layer.value.releasePointerCapture(gesture.pointer)
    gesture = undefined
    stroke.value = []
  }

  function own(next: Gesture): void {
    gesture = next
    // With the capture, moves and the release still arrive when the pointer leaves the layer.
    layer.value?.setPointerCapture(next.pointer)
  }

  function startDrawing(event: PointerEvent): void {
    // A second finger is ignored while a gesture runs, and a mouse counts only with its main
    // button.
    if (gesture || (event.pointerType === 'mouse' && event.button !== 0)) return
    const at = pointOf(event)
    if (!at || !layer.value) return
    // The search comes before the tool is considered, so a press on a mark grabs it even with the
    // pen or the text tool.
    const grip = hitTest(marks.value, at, grabTolerance(layer.value.clientWidth, layer.value.clientHeight))
    const mark = grip && marks.value[grip.index]
    // A miss clears the selection.
    selectedIndex.value = grip?.index
    if (grip && mark) {
      event.preventDefault()
      event.stopPropagation()
      // The mark is kept as it lay at the press. Each move is worked out from it, so squeezing
      // against an edge is undone when the pointer comes back.
      own({ pointer: event.pointerId, grip, from: at, mark })
    } else if (tool.value === 'text') {
      event.preventDefault()
      textPosition.value = at
    } else if (tool.value !== 'select') {
      own({ pointer: event.pointerId })
      stroke.value = [at]
    }
  }

  function continueDrawing(event: PointerEvent): void {
    const at = gesture?.pointer === event.pointerId && pointOf(event)
    if (!gesture || !at) return
    if (gesture.grip) {
      const { grip, from, mark } = gesture
      // Moving a mark leaves the undone list alone, so redo still works afterwards.
      put({ marks: marks.value.with(grip.index, draggedMark(mark, grip, from, at)) })
    } else stroke.value = tool.value === 'pen' ? [...stroke.value, at] : [...stroke.value.slice(0, 1), at]
  }

  function finishDrawing(event: PointerEvent): void {
    if (gesture?.pointer !== event.pointerId) return
    const isClick = !gesture.grip && tool.value === 'pen' && stroke.value.length === 1
    // A click with the pen is a dot, not a line between two equal points.
    if (!isClick) continueDrawing(event)
    // Has to be read before `endGesture`, which empties the stroke that `drawn` is made from.
    const mark = gesture.grip ? undefined : drawn.value
    endGesture()
    if (mark) add(mark)
  }

  // A stroke is discarded. A grabbed mark stays where the last move put it, because moves are
  // stored as they happen.
  function cancelDrawing({ pointerId }: PointerEvent): void {
    if (gesture?.pointer === pointerId) endGesture()
  }

  function addText(): void {
    const text = label.value.trim()
    // After a blank label the position stays, so the author can go on typing.
    if (!text || !textPosition.value) return
    add({ tool: 'text', points: [textPosition.value], color: color.value, text })
    forgetText()
  }

  function forgetText(): void {
    label.value = ''
    textPosition.value = undefined
  }

  function undo(): void {
    const last = marks.value.at(-1)
    if (!last) return
    // The selection is an index and could otherwise point at the mark that is being removed.
    selectedIndex.value = undefined
    put({ marks: marks.value.slice(0, -1), undone: [...history.value.undone, last] })
  }

  function redo(): void {
    const last = history.value.undone.at(-1)
    if (last) put({ marks: [...marks.value, last], undone: history.value.undone.slice(0, -1) })
  }

  function clearMarks(): void {
    if (marks.value.length === 0) return
    selectedIndex.value = undefined
    // The marks keep their order, so after clearing A, B and C the first redo returns C.
    put({ marks: [], undone: [...history.value.undone, ...marks.value] })
  }

  function setTool(next: AnnotationTool): void {
    // Ends first, because `drawn` takes its kind from the current tool: half a pen stroke would
    // otherwise turn into an arrow.
    endGesture()
    tool.value = next
    selectedIndex.value = undefined
    if (next !== 'text') textPosition.value = undefined
  }

  // Marks and colour are left as they are.
  function reset(): void {
    setTool('pen')
    forgetText()
  }

  let frame = 0
  function redraw(): void {
    // Several changes before the next frame lead to one drawing, which reads the values as they
    // are by then.
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      if (!canvas.value || !layer.value) return
      const selected = selectedIndex.value === undefined ? undefined : marks.value[selectedIndex.value]
      // The unfinished stroke comes last and so lies on top.
      drawMarks(canvas.value, layer.value, drawn.value ? [...marks.value, drawn.value] : marks.value, selected)
    })
  }

  watch(
    layer,
    (element) => {
      if (!element) return
      const sizes = new ResizeObserver(redraw)
      // The observer also reports once when it starts, which gives a new layer its first drawing.
      sizes.observe(element)
      onWatcherCleanup(() => sizes.disconnect())
    },
    { flush: 'post', immediate: true },
  )
  watch([marks, drawn, selectedIndex], redraw)
  // An index or a label position from the old image would mean nothing on the new one.
  watch(imageKey, () => {
    endGesture()
    selectedIndex.value = undefined
    forgetText()
  })

  // Callers read and set values such as `label` directly, without `.value`.
  return proxyRefs({
    ...{ marks, tool, color, label, textPosition },
    canRedo: computed(() => history.value.undone.length > 0),
    ...{ startDrawing, continueDrawing, finishDrawing, cancelDrawing, addText },
    ...{ undo, redo, clearMarks, setTool, reset },
  })
}
