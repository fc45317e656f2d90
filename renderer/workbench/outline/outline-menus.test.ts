import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { aChapter, anOutlineItem, aPayload, aVolume, aWorkspace } from '@shared/testing/builders'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h, type Plugin } from 'vue'
import { useOutlineMenus } from './use-outline-menus'

function mountMenus(pinia: Plugin) {
  let menus: ReturnType<typeof useOutlineMenus> | undefined
  const Panel = {
    setup() {
      menus = useOutlineMenus({ editItem() {}, editVolume() {} })
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Panel))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  return menus!
}

test('a volume is not deleted with more than its question has counted', async () => {
  const library = libraryOf(0)
  library.workspaces.p1 = aWorkspace({ outlineVolumes: [aVolume({ id: 'v1' }), aVolume({ id: 'v2' })] })
  const { store, pinia } = await startStore(library)
  const menus = mountMenus(pinia)
  menus.openVolumeMenu(new MouseEvent('contextmenu'), store.outlineVolumes[1]!)
  menus.handleMenuSelect(1)
  const question = () => document.querySelector('[role="dialog"]')
  await vi.waitFor(() => expect(question()).toBeTruthy())
  store.createOutlineItem({ volumeId: 'v2', title: '旧信' })
  await vi.waitFor(() => expect(question()).toBeNull())
})

test('an item without a chapter asks for the written one that bears its number', async () => {
  const outlineItems = [anOutlineItem({ title: '第2章：夜航', summary: '计划' })]
  const chapters = [
    aChapter({ id: 'c1', title: '第1章' }),
    aChapter({ id: 'c2', title: '第2章：雾港', content: '<p>雾</p>' }),
  ]
  const { store, pinia } = await startStore(aPayload({ chapters, outlineItems }))
  const menus = mountMenus(pinia)
  const press = async (text: string) => {
    const asked = menus.writeItem(store.outlineItems[0]!)
    await vi.waitFor(() => expect(document.body.textContent).toContain('“第2章：雾港”已经写好，是这个节点的章节吗？'))
    const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.includes(text))
    button?.click()
    await asked
    await vi.waitFor(() => expect(document.querySelector('[role="dialog"]')).toBeNull())
  }
  await press('就是这一章')
  expect([store.selectedChapterId, store.chapters.map(({ outlineItemId }) => outlineItemId)]).toEqual([
    'c2',
    ['', 'o1'],
  ])
  store.updateChapter('c2', { outlineItemId: '' })
  await press('另建一章')
  expect(store.chapters.map(({ title, outlineItemId }) => [title, outlineItemId])).toEqual([
    ['第1章', ''],
    ['第2章：雾港', ''],
    ['第2章：夜航', 'o1'],
  ])
})
