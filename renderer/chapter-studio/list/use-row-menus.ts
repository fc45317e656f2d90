import { describeAwaited } from '@renderer/ai/awaited'
import { useDraftLock } from '@renderer/ai/locks/use-draft-lock'
import { describeOpenOrders } from '@renderer/ai/open-orders'
import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { findActiveScriptSplitRun } from '@renderer/store/split-runs'
import { useUnitWords } from '@renderer/store/use-unit-words'
import { openStoryboardConfig } from '@renderer/storyboard/dialog/opening'
import { useMakingRefusal } from '@renderer/storyboard/use-making-refusal'
import { useChapterExport } from '@renderer/transfer/use-chapter-export'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { VolumePlacement } from '@shared/outline/items'
import type { OutlineVolume } from '@shared/outline/types'
import { useMessage } from 'naive-ui'
import { afterDeletion, deleteChapters } from '../episode-item'
import { BEING_SPLIT } from './document-labels'
import type { ChapterHeading, TreeRow } from './rows'

export type MenuEntry = {
  key: string
  label: string
  disabled?: boolean
  children?: MenuEntry[]
  run?: () => unknown
}

interface RowDialogs {
  editInfo(chapter: ChapterHeading): void
  rename(document: ChapterParallelDocument): void
}

function useChapterMenu({ editInfo }: RowDialogs) {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const lock = useDraftLock()
  const words = useUnitWords()
  const exportChapter = useChapterExport()
  const refusesWhileMaking = useMakingRefusal()

  function move(chapter: ChapterHeading, placement: VolumePlacement): void {
    if (lock.refuses('调整列表位置') || !store.repositionChapter(chapter.id, placement)) return
    message.success(`已调整${words.value.unit}位置；标题、${words.value.outline}及关联内容均未修改`)
  }

  async function remove(chapter: ChapterHeading): Promise<void> {
    const action = `删除${words.value.unit}`
    const isRefused = async () => (await refusesWhileMaking([chapter.id], BEING_SPLIT)) || lock.refuses(action)
    if ((await isRefused()) || store.chapters.length < 2) return
    await confirm({
      title: `确认${action}`,
      content: `${describeAwaited(store.selectedProjectId, [chapter.id]) ?? ''}确定要删除"${chapter.title}"吗？正文、历史版本和对应分镜稿将无法恢复；本机画布仍按原 ID 隔离保留，共享资产不会删除。${afterDeletion(store, [chapter.id])}`,
      positiveText: '确认删除',
      danger: true,
      async accept() {
        if (await isRefused()) return false
        deleteChapters(store, confirm, [chapter.id])
        store.ensureCurrentShortDramaChaptersFromOutline()
        return true
      },
    })
  }

  function repositionEntry(chapter: ChapterHeading): MenuEntry {
    const siblings = store.chapters.filter(({ volumeId }) => volumeId === chapter.volumeId)
    const isLocked = lock.locked.value || siblings.length < 2
    const entry = (placement: VolumePlacement, label: string, end: 0 | -1): MenuEntry => ({
      key: `move-${placement}`,
      label,
      disabled: isLocked || siblings.at(end)?.id === chapter.id,
      run: () => move(chapter, placement),
    })
    const { volumeCounter } = words.value
    const children = [
      entry('first', `移到${volumeCounter}首`, 0),
      entry('up', '上移一位', 0),
      entry('down', '下移一位', -1),
      entry('last', `移到${volumeCounter}尾`, -1),
    ]
    return { key: 'reposition', label: '调整列表位置（不改标题）', disabled: isLocked, children }
  }

  return function chapterMenuOptions(chapter: ChapterHeading): MenuEntry[] {
    const { unit } = words.value
    const disabled = lock.locked.value
    return [
      { key: 'edit', label: `编辑${unit}信息`, disabled, run: () => editInfo(chapter) },
      { key: 'export-txt', label: '导出 TXT', run: () => exportChapter(chapter, 'TXT') },
      { key: 'export-docx', label: '导出 DOCX', run: () => exportChapter(chapter, 'DOCX') },
      repositionEntry(chapter),
      {
        key: 'delete',
        label: `删除${unit}`,
        disabled: disabled || store.chapters.length < 2,
        run: () => remove(chapter),
      },
    ]
  }
}

/** Answers the menu of a row; it is empty for a row that has none. */
export function useRowMenus(dialogs: RowDialogs): (row: TreeRow) => MenuEntry[] {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const words = useUnitWords()
  const chapterMenuOptions = useChapterMenu(dialogs)
  function confirmDeletion(action: string, { id, title }: { id: string; title: string }, losses: string) {
    const content = `${describeOpenOrders(store, [{ id, name: title }])}确定删除“${title}”吗？${losses}`
    return confirm({ title: action, content, positiveText: '确认删除', danger: true })
  }

  function parallelDocumentMenuOptions(document: ChapterParallelDocument): MenuEntry[] {
    function isFree(): boolean {
      const isHeld = findActiveScriptSplitRun(({ documentId }) => documentId === document.id)
      if (isHeld) message.warning('这个拆分稿正在重新生成，完成或取消后才能修改名称或删除。')
      return !isHeld
    }
    async function remove() {
      if (!isFree() || !(await confirmDeletion('删除拆分稿', document, '正文剧本不会受到影响。')) || !isFree()) return
      store.deleteChapterParallelDocument(document.id)
    }
    function regenerate() {
      store.selectChapterDocument(document.chapterId, document.id)
      openStoryboardConfig('split', document)
    }
    const isShortDrama = store.currentProject?.projectKind === 'short-drama'
    return [
      ...(isShortDrama ? [{ key: 'regenerate', label: '重新生成', run: regenerate }] : []),
      { key: 'rename', label: '重命名', run: () => isFree() && dialogs.rename(document) },
      { key: 'delete', label: '删除拆分稿', run: remove },
    ]
  }

  function volumeMenuOptions(volume: OutlineVolume): MenuEntry[] {
    const { volume: noun } = words.value
    const label = `删除${noun}`
    async function remove() {
      const losses = `它的流程文档也会删除，后面的${noun}沿用的会留下。已有正文和集纲不受影响。`
      if (await confirmDeletion(label, volume, losses)) store.deleteOutlineVolume(volume.id)
    }
    return store.canDeleteOutlineVolume(volume.id) ? [{ key: 'delete', label, run: remove }] : []
  }

  return (row) => {
    if (row.type === 'chapter') return chapterMenuOptions(row.chapter)
    if (row.type === 'parallel-document') return parallelDocumentMenuOptions(row.document)
    return row.type === 'volume' ? volumeMenuOptions(row.group.volume) : []
  }
}
