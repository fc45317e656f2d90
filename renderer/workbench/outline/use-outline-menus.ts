import { describeAwaited } from '@renderer/ai/awaited'
import { useDraftLock } from '@renderer/ai/locks/use-draft-lock'
import { describeOpenOrders } from '@renderer/ai/open-orders'
import { useConfirm } from '@renderer/design/confirm'
import { useProject } from '@renderer/store/use-project'
import { useMakingRefusal } from '@renderer/storyboard/use-making-refusal'
import { bookOf } from '@shared/chapters/book'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import { type DropdownOption, useMessage } from 'naive-ui'
import { shallowReactive } from 'vue'
import type { MenuEntry } from '../cards/card'
import { describeMoved } from './moved-episodes'
import { itemsOfVolume } from './outline-rules'

interface Editors {
  editItem(item: OutlineItem): void
  addBehind(item: OutlineItem): void
  editVolume(volume: OutlineVolume): void
}

/** One menu serves all rows, of which a long book has hundreds. */
export function useOutlineMenus({ editItem, addBehind, editVolume }: Editors) {
  const { store, kind, words } = useProject()
  const message = useMessage()
  const confirm = useConfirm()
  const lock = useDraftLock()
  const refusesWhileMaking = useMakingRefusal()
  const menu = shallowReactive({ show: false, x: 0, y: 0, options: [] as DropdownOption[] })
  let entries: MenuEntry[] = []

  async function deleteItem(item: OutlineItem): Promise<void> {
    const { going, staying } = await store.episodesWithout(item)
    const ids = going.map(({ id }) => id)
    const isRefused = async () =>
      ids.length > 0 &&
      (lock.refuses('删除大纲节点') || (await refusesWhileMaking(ids, '本集正在生成内容，完成或取消后才能删除。')))
    if (await isRefused()) return
    const stays = staying.map(({ title }) => `“${title}”`).join('、')
    const chapters = kind.value === 'novel' ? bookOf(store).tellersOf(item.id) : []
    await confirm({
      title: '确认删除节点',
      content: [
        (ids.length > 0 && describeAwaited(store.selectedProjectId, ids)) || '',
        `确定要删除"${item.title}"吗？删除后该大纲节点将无法恢复。`,
        ids.length > 0 && '它的空白分集会一起删除。',
        !stays && describeMoved(store.episodesMovedWithout([item])),
        stays && `分集${stays}会保留；不需要时，请在章节列表中删除。`,
        chapters.some(({ id }) => store.getChapterWordCount(id) === 0) &&
          '它的空白章节会留下，等待新的剧情；不需要时，请在章节列表中删除。',
      ]
        .filter(Boolean)
        .join(''),
      positiveText: '确认删除',
      danger: true,
      async accept() {
        if (await isRefused()) return false
        await store.deleteOutlineItem(item.id)
        message.success('大纲节点已删除')
        return true
      },
    })
  }

  async function deleteVolume({ id, title }: OutlineVolume): Promise<void> {
    const { volume, unit } = words.value
    const refuse = () => void message.warning(`只能删除没有已写${unit}的${volume}，且至少保留一个${volume}`)
    const { going, staying } = await store.chaptersOfVolume(id)
    if (staying.length > 0 || store.outlineVolumes.length < 2) return refuse()
    const ids = going.map((chapter) => chapter.id)
    const items = itemsOfVolume(store.outlineItems, id).length
    const isRefused = async () =>
      ids.length > 0 &&
      (lock.refuses(`删除${volume}`) || (await refusesWhileMaking(ids, `${unit}正在生成内容，完成或取消后才能删除。`)))
    if (await isRefused()) return
    const goesAlong = [items > 0 && `${items} 个大纲节点`, ids.length > 0 && `${ids.length} 个空白${unit}`]
    await confirm({
      title: `确认删除${volume}`,
      content: [
        (ids.length > 0 && describeAwaited(store.selectedProjectId, ids)) || '',
        describeOpenOrders(store, [{ id, name: title }]),
        `确定要删除"${title}"吗？`,
        goesAlong.some(Boolean) && `其中的 ${goesAlong.filter(Boolean).join('和 ')}会一起删除。`,
        `该${volume}的摘要和流程文件将无法恢复，后面的${volume}沿用的文件会留下。`,
        describeMoved(store.episodesMovedWithout(itemsOfVolume(store.outlineItems, id))),
      ]
        .filter(Boolean)
        .join(''),
      positiveText: '确认删除',
      danger: true,
      // The AI can add some meanwhile, which nobody would have counted.
      holds: () => itemsOfVolume(store.outlineItems, id).length <= items,
      async accept() {
        if (await isRefused()) return false
        if (await store.deleteVolumeWithOutline(id)) message.success(`${volume}已删除`)
        else refuse()
        return true
      },
    })
  }

  const chapterOf = ({ id }: OutlineItem) => bookOf(store).chapterOf(id)

  /** Opens the chapter written from the item, which is made first when there is none. */
  function writeItem(item: OutlineItem): void {
    const chapter = chapterOf(item)
    if (chapter) store.selectChapter(chapter.id)
    else store.createChapterFromOutlineItem(item)
  }

  function open(event: MouseEvent, offered: MenuEntry[]): void {
    const button = event.type === 'click' && event.currentTarget instanceof Element ? event.currentTarget : undefined
    const { right: x = event.clientX, bottom: y = event.clientY } = button?.getBoundingClientRect() ?? {}
    entries = offered
    Object.assign(menu, { show: true, x, y, options: offered.map(({ label }, key) => ({ key, label })) })
  }

  function openItemMenu(event: MouseEvent, item: OutlineItem): void {
    open(event, [
      { label: '编辑', run: () => editItem(item) },
      { label: `${chapterOf(item) ? '打开' : '创建'}${words.value.unit}`, run: () => writeItem(item) },
      // In a drama the number in the title is the place.
      ...(kind.value === 'novel' ? [{ label: '在后面新增节点', run: () => addBehind(item) }] : []),
      { label: '删除', run: () => deleteItem(item) },
    ])
  }

  function openVolumeMenu(event: MouseEvent, volume: OutlineVolume): void {
    open(event, [
      { label: `编辑${words.value.volume}`, run: () => editVolume(volume) },
      { label: `删除${words.value.volume}`, run: () => deleteVolume(volume) },
    ])
  }

  function handleMenuSelect(index: number): void {
    menu.show = false
    entries[index]?.run()
  }

  return { menu, handleMenuSelect, deleteItem, writeItem, openItemMenu, openVolumeMenu }
}
