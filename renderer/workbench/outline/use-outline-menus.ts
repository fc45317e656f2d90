import { useConfirm } from '@renderer/design/confirm'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import { type DropdownOption, useMessage } from 'naive-ui'
import { shallowReactive } from 'vue'
import { useProject } from '../use-project'

interface Editors {
  editItem(item: OutlineItem): void
  editVolume(volume: OutlineVolume): void
}

/** One menu serves all rows, of which a long book has hundreds. */
export function useOutlineMenus({ editItem, editVolume }: Editors) {
  const { store, words } = useProject()
  const message = useMessage()
  const confirm = useConfirm()
  const menu = shallowReactive({ show: false, x: 0, y: 0, options: [] as DropdownOption[] })
  let actions: Record<string, () => unknown> = {}

  async function deleteItem({ id, title }: OutlineItem): Promise<void> {
    const content = `确定要删除"${title}"吗？删除后该大纲节点将无法恢复。`
    if (!(await confirm({ title: '确认删除节点', content, positiveText: '确认删除', danger: true }))) return
    store.deleteOutlineItem(id)
    message.success('大纲节点已删除')
  }

  async function deleteVolume({ id, title }: OutlineVolume): Promise<void> {
    const { volume, unit } = words.value
    const refuse = () => void message.warning(`只能删除没有节点和${unit}的${volume}，且至少保留一个${volume}`)
    if (!store.canDeleteOutlineVolume(id)) return refuse()
    const content = `确定要删除"${title}"吗？该${volume}的摘要和流程文件将无法恢复。`
    if (!(await confirm({ title: `确认删除${volume}`, content, positiveText: '确认删除', danger: true }))) return
    if (store.deleteOutlineVolume(id)) message.success(`${volume}已删除`)
    else refuse()
  }

  function open(event: MouseEvent, noun: string, edit: () => unknown, remove: () => unknown): void {
    const button = event.type === 'click' && event.currentTarget instanceof Element ? event.currentTarget : undefined
    const { right: x = event.clientX, bottom: y = event.clientY } = button?.getBoundingClientRect() ?? {}
    const options = [
      { key: 'edit', label: `编辑${noun}` },
      { key: 'delete', label: `删除${noun}` },
    ]
    actions = { edit, delete: remove }
    Object.assign(menu, { show: true, x, y, options })
  }

  function handleMenuSelect(action: string): void {
    menu.show = false
    actions[action]?.()
  }

  return {
    menu,
    handleMenuSelect,
    deleteItem,
    openItemMenu: (event: MouseEvent, item: OutlineItem) =>
      open(
        event,
        '',
        () => editItem(item),
        () => deleteItem(item),
      ),
    openVolumeMenu: (event: MouseEvent, volume: OutlineVolume) =>
      open(
        event,
        words.value.volume,
        () => editVolume(volume),
        () => deleteVolume(volume),
      ),
  }
}
