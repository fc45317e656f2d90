import { resolveFusionGroup } from '@shared/fusion/board'
import {
  addSingleSource,
  addStagedSource,
  draggedBlock,
  dropOnGroup,
  type FusionDrag,
  moveBetweenEpisodes,
  placeAdaptationCard,
  placeTenBlock,
} from '@shared/fusion/placement'
import { type FusionSourceAsset, resolveFusionSourceRange, sourceSnapshot } from '@shared/fusion/source-assets'
import type { FusionSourceSnapshot } from '@shared/fusion/types'
import { fusionWords } from '@shared/fusion/words'
import { onScopeDispose, reactive, shallowRef } from 'vue'
import { useFusionBoard } from './use-fusion-board'

type DragMessages = Record<'info' | 'warning', (text: string) => unknown>
export type FusionDragging = ReturnType<typeof useFusionDrag>

/**
 * Blocks are dragged with the mouse, or taken up with Ctrl C and laid down with Ctrl V on the place that has the keyboard.
 * `usableAssets` answers the selected works whose blocks of ten have all their single nodes.
 */
export function useFusionDrag(usableAssets: () => readonly FusionSourceAsset[], messages: DragMessages) {
  const studio = useFusionBoard()
  const dragged = shallowRef<FusionDrag>()
  /** The place under the pointer: "staging", the id of a group, or the number of an episode. */
  const target = shallowRef<string | number>()

  function start(drag: FusionDrag, event?: DragEvent): void {
    dragged.value = drag
    event?.dataTransfer?.setData('text/plain', 'block' in drag ? drag.block.label : drag.blockId)
  }

  function clear(): void {
    dragged.value = undefined
    target.value = undefined
  }

  const giveUp = ({ key }: KeyboardEvent) => key === 'Escape' && clear()
  addEventListener('keydown', giveUp)
  onScopeDispose(() => removeEventListener('keydown', giveUp))

  /** Only what is dragged here may drop here. */
  function hover(place: string | number, event: DragEvent): void {
    if (!dragged.value) return
    event.preventDefault()
    target.value = place
  }

  function leave(place: string | number): void {
    if (target.value === place) target.value = undefined
  }

  function take(event: Event): FusionDrag | undefined {
    event.preventDefault()
    const drag = dragged.value
    clear()
    return drag
  }

  function dropOnStaging(event: Event): void {
    const drag = take(event)
    const block = drag && studio.board && draggedBlock(studio.board, drag)
    if (!block) return
    if (!studio.updateState((board) => addStagedSource(board, block))) messages.info('该剧情块已在待选区。')
  }

  function dropOnGroupHead(groupId: string, event: Event): void {
    const drag = take(event)
    if (drag) studio.updateState((board) => dropOnGroup(board, groupId, drag))
  }

  function placeTen(block: FusionSourceSnapshot, targetStart: number): void {
    const asset = usableAssets().find(({ work }) => work.id === block.referenceWorkId)
    if (!asset || !studio.board || !resolveFusionGroup(studio.board, targetStart)) return
    const singles = asset.single.filter((document) => {
      const { start } = resolveFusionSourceRange(document)
      return start >= block.startUnit && start <= block.endUnit
    })
    const { targetEpisodeCount, projectKind } = studio.board
    if (targetStart + singles.length - 1 > targetEpisodeCount) {
      const { unit } = fusionWords(projectKind)
      messages.warning(`该十${block.unitLabel}块会超出目标总${unit}数，请换一个更靠前的位置。`)
      return
    }
    const blocks = singles.map((document) => sourceSnapshot(document, asset.work))
    studio.updateState((board) => placeTenBlock(board, block, blocks, targetStart))
  }

  function dropOnEpisode(episodeNumber: number, event: Event): void {
    const drag = take(event)
    if (!drag) return
    if (!('block' in drag)) {
      studio.updateState((board) => moveBetweenEpisodes(board, drag, episodeNumber))
      return
    }
    const { block } = drag
    if (block.cardId) studio.updateState((board) => placeAdaptationCard(board, block, episodeNumber))
    else if (block.granularity === 'ten') placeTen(block, episodeNumber)
    else studio.updateState((board) => addSingleSource(board, episodeNumber, block))
  }

  return reactive({ dragged, target, start, clear, hover, leave, dropOnStaging, dropOnGroupHead, dropOnEpisode })
}
