import { describeAwaited } from '@renderer/ai/awaited'
import { useDraftLock } from '@renderer/ai/locks/use-draft-lock'
import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { isBeingSplit } from '@renderer/store/split-runs'
import { useUnitWords } from '@renderer/store/use-unit-words'
import { useMakingRefusal } from '@renderer/storyboard/use-making-refusal'
import { listed } from '@shared/text/listed'
import { useMessage } from 'naive-ui'
import { computed, reactive, ref } from 'vue'
import { afterDeletion, deleteChapters } from '../episode-item'
import { BEING_SPLIT } from './document-labels'
import type { ChapterHeading } from './rows'

const SOME_BEING_SPLIT = '选中的分集里有正在拆分的内容，完成或取消后才能删除。'

export function useBatchDelete() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const lock = useDraftLock()
  const words = useUnitWords()
  const refusesWhileMaking = useMakingRefusal()
  const batchMode = ref(false)
  const batchSelectedChapterIds = reactive(new Set<string>())
  const picked = computed(() => store.chapters.filter(({ id }) => batchSelectedChapterIds.has(id)))

  const warnKeepOne = () => message.warning(`至少需要保留一个${words.value.unit}`)

  function exitBatchDeleteMode(): void {
    batchMode.value = false
    batchSelectedChapterIds.clear()
  }

  function toggleBatchChapter(chapterId: string): void {
    if (batchSelectedChapterIds.delete(chapterId)) return
    if (isBeingSplit(chapterId)) message.warning(BEING_SPLIT)
    else if (picked.value.length >= store.chapters.length - 1) warnKeepOne()
    else batchSelectedChapterIds.add(chapterId)
  }

  /** When the whole project could go, the open chapter is spared. */
  function selectVisibleDeletableChapters(listed: readonly ChapterHeading[]): void {
    const deletable = listed.filter(({ id }) => !isBeingSplit(id))
    const isAll = deletable.length === store.chapters.length
    const spared = isAll ? (store.selectedChapter ?? deletable.at(-1)) : undefined
    batchSelectedChapterIds.clear()
    for (const { id } of deletable) if (id !== spared?.id) batchSelectedChapterIds.add(id)
  }

  /** A split may have begun since they were picked, or since the question was asked. */
  const refuses = (chapterIds: string[]) => refusesWhileMaking(chapterIds, SOME_BEING_SPLIT)

  async function deletePicked(chapterIds: string[]): Promise<boolean> {
    if ((await refuses(chapterIds)) || lock.refuses('批量删除')) return false
    const deleted = deleteChapters(store, confirm, chapterIds)
    if (deleted === 0) {
      warnKeepOne()
      return false
    }
    store.ensureCurrentShortDramaChaptersFromOutline()
    message.success(`已删除 ${deleted} 个${words.value.unit}，其余分镜、画布和资产关联保持原分集 ID`)
    exitBatchDeleteMode()
    return true
  }

  async function confirmBatchDelete(): Promise<void> {
    const chapters = picked.value
    if (chapters.length === 0) return
    const { unit } = words.value
    const ids = chapters.map(({ id }) => id)
    if (await refuses(ids)) return
    const titles = chapters.map(({ title }) => `“${title}”`)
    await confirm({
      title: `批量删除${unit}`,
      content: `${describeAwaited(store.selectedProjectId, ids) ?? ''}确定删除${listed(titles, `个${unit}`, 4)}吗？正文、历史版本和对应分镜稿将无法恢复；本机画布仍按原分集 ID 隔离保留，不会转移到其他分集；共享角色、场景和道具资产不会删除。${afterDeletion(store, ids)}`,
      positiveText: `删除 ${chapters.length} 个${unit}`,
      danger: true,
      accept: () => deletePicked(ids),
    })
  }

  return {
    batchMode,
    batchSelectedChapterIds,
    picked,
    exitBatchDeleteMode,
    toggleBatchChapter,
    selectVisibleDeletableChapters,
    confirmBatchDelete,
  }
}
