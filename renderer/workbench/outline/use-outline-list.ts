import { useProject } from '@renderer/store/use-project'
import { bookOf } from '@shared/chapters/book'
import type { OutlineVolume } from '@shared/outline/types'
import { computed, nextTick, type Ref, ref, shallowReactive, watch } from 'vue'
import { itemsOfVolume, linkedChapterLabel } from './outline-rules'

/** Of rows and heads that nobody has seen yet. */
export const ROW_HEIGHT = 32
const HEAD_HEIGHT = 40

/** How each work's outline was left, for the next look at it. */
const views = new Map<string, ReturnType<typeof freshView>>()
const freshView = () => ({ folded: shallowReactive(new Set<string>()), chosenId: ref('') })

function viewOf(projectId: string) {
  const view = views.get(projectId) ?? freshView()
  views.set(projectId, view)
  return view
}

/** The outline as rows: which are folded away, which is chosen, and their reordering. */
export function useOutlineList(list: Readonly<Ref<HTMLElement | null>>) {
  const { store, words } = useProject()
  const { folded, chosenId } = viewOf(store.selectedProjectId)
  const soughtVolumeId = ref('')
  const draggedId = ref('')
  const dropTargetId = ref('')

  const sections = computed(() => {
    const { chapterOf } = bookOf(store)
    const counts = store.getChapterWordCounts()
    let number = 0
    return store.outlineVolumes.map((volume) => {
      const items = itemsOfVolume(store.outlineItems, volume.id)
      const rows = items.map((item) => {
        const chapter = chapterOf(item.id)
        const chapterLabel = linkedChapterLabel(chapter, counts.get(chapter?.id ?? '') ?? 0, words.value)
        return { item, number: ++number, chapterTitle: chapter?.title ?? '', chapterLabel }
      })
      return { volume, items, rows }
    })
  })
  const shownIds = computed(() =>
    sections.value.flatMap(({ volume, items }) => (folded.has(volume.id) ? [] : items.map(({ id }) => id))),
  )
  const tabStopId = computed(() => (shownIds.value.includes(chosenId.value) ? chosenId.value : shownIds.value[0]))
  /** A row that left the page would take the keyboard or a drag along. */
  const heldIds = computed(() => [tabStopId.value, draggedId.value])
  const heldVolumeIds = computed(() => [
    soughtVolumeId.value,
    ...heldIds.value.map((itemId) => store.outlineItems.find(({ id }) => id === itemId)?.volumeId),
  ])
  const positionOf = (itemId: string) => store.outlineItems.findIndex(({ id }) => id === itemId)

  const heightOfSection = ({ volume, rows }: { volume: OutlineVolume; rows: unknown[] }) =>
    HEAD_HEIGHT + (folded.has(volume.id) ? 0 : Math.max(1, rows.length) * ROW_HEIGHT)

  function toggle(volumeId: string): void {
    if (!folded.delete(volumeId)) folded.add(volumeId)
  }

  async function reveal(itemId: string, { focus = false } = {}): Promise<void> {
    const item = store.outlineItems[positionOf(itemId)]
    if (!item) return
    folded.delete(item.volumeId)
    chosenId.value = itemId
    await nextTick()
    const row = list.value?.querySelector<HTMLElement>(`[data-item="${CSS.escape(itemId)}"]`)
    row?.scrollIntoView({ block: 'nearest' })
    if (focus) row?.focus()
  }

  async function revealVolume(volumeId: string): Promise<void> {
    soughtVolumeId.value = volumeId
    await nextTick()
    const section = list.value?.querySelector(`[data-volume="${CSS.escape(volumeId)}"]`)
    section?.scrollIntoView({ block: 'start' })
    section?.querySelector('button')?.focus({ preventScroll: true })
  }

  /** To the place of another item, or into a volume that has none. */
  function moveTo(itemId: string, targetId: string): void {
    if (store.outlineVolumes.some(({ id }) => id === targetId)) store.updateOutlineItem(itemId, { volumeId: targetId })
    else store.moveOutlineItem(itemId, targetId)
  }

  /** Past the end of its volume the item enters the next one at the near end, but passes over those that are folded. */
  function moveBy(itemId: string, step: 1 | -1): void {
    const ahead = step > 0 ? sections.value : sections.value.toReversed()
    const at = ahead.findIndex(({ items }) => items.some(({ id }) => id === itemId))
    const items = ahead[at]?.items ?? []
    const neighbour = items[items.findIndex(({ id }) => id === itemId) + step]
    const next = ahead.slice(at + 1).find((section) => section.items.length === 0 || !folded.has(section.volume.id))
    if (neighbour) moveTo(itemId, neighbour.id)
    else if (!next) return
    else if (next.items.length === 0) moveTo(itemId, next.volume.id)
    else store.moveOutlineItemIntoVolume(itemId, next.volume.id, step > 0 ? 'first' : 'last')
    void reveal(itemId, { focus: true })
  }

  function startDrag(itemId: string, { dataTransfer }: DragEvent): void {
    draggedId.value = itemId
    dataTransfer?.setData('text/plain', itemId)
  }

  function endDrag(): void {
    draggedId.value = ''
    dropTargetId.value = ''
  }

  function handleDrop(targetId: string, { dataTransfer }: DragEvent): void {
    const sourceId = draggedId.value || dataTransfer?.getData('text/plain')
    if (sourceId && sourceId !== targetId) moveTo(sourceId, targetId)
    endDrag()
  }

  /** The listeners of a volume without items. */
  const dropsInto = (volumeId: string) => ({
    dragover(event: DragEvent) {
      event.preventDefault()
      dropTargetId.value = volumeId
    },
    drop(event: DragEvent) {
      event.preventDefault()
      handleDrop(volumeId, event)
    },
  })

  function dropEdgeOf(itemId: string): 'above' | 'below' | undefined {
    if (itemId !== dropTargetId.value || !draggedId.value || itemId === draggedId.value) return undefined
    return positionOf(draggedId.value) < positionOf(itemId) ? 'below' : 'above'
  }

  watch(
    () => store.assistantFocusTarget,
    (target) => {
      if (target?.panel !== 'outline') return
      const isVolume = store.outlineVolumes.some(({ id }) => id === target.entityId)
      void (isVolume ? revealVolume(target.entityId) : reveal(target.entityId, { focus: true }))
      store.clearAssistantFocusTarget('outline', target.entityId)
    },
    { immediate: true },
  )

  return {
    sections,
    folded,
    chosenId,
    tabStopId,
    dropTargetId,
    heldIds,
    heldVolumeIds,
    heightOfSection,
    toggle,
    reveal,
    moveBy,
    startDrag,
    endDrag,
    handleDrop,
    dropsInto,
    dropEdgeOf,
  }
}
