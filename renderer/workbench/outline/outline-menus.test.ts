import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import { withCollection } from '@shared/fusion/outline-volumes'
import { buildVolumeOutlineCollection } from '@shared/outline/collection'
import { aVolume, aWorkspace } from '@shared/testing/builders'
import { unitWordsOf } from '@shared/text/unit-words'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h, type Plugin } from 'vue'
import { volumeExpansionKey } from './outline-expansion'
import { useOutlineMenus } from './use-outline-menus'
import VolumeHead from './VolumeHead.vue'

function mountMenus(pinia: Plugin) {
  let menus: ReturnType<typeof useOutlineMenus> | undefined
  const Panel = {
    setup() {
      menus = useOutlineMenus({ editItem() {}, addBehind() {}, editVolume() {} })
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
  const order = deferred()
  void store.runTrackedAiTask({ key: volumeExpansionKey('v2'), kind: 'outline', label: '' }, () => order.promise)
  onTestFinished(() => order.resolve())
  const menus = mountMenus(pinia)
  menus.openVolumeMenu(new MouseEvent('contextmenu'), store.outlineVolumes[1]!)
  menus.handleMenuSelect(1)
  const question = () => document.querySelector('[role="dialog"]')
  await vi.waitFor(() => expect(question()?.textContent).toContain('还有内容正在生成，删除后就收不到了'))
  store.createOutlineItem({ volumeId: 'v2', title: '旧信' })
  await vi.waitFor(() => expect(question()).toBeNull())
})

test('a volume that collects its plots shows them as they are planned by now', async () => {
  const { store, pinia } = await startStore()
  const kind = 'short-drama'
  store.createFusionProject({ projectKind: kind, targetEpisodeCount: 10, targetPlatform: '', dramaMode: 'domestic' })
  const [volume] = store.outlineVolumes
  const id = store.createOutlineItem({ title: '第1集：夜宴', summary: '仇人都在席上。', volumeId: volume!.id })
  const summary = buildVolumeOutlineCollection(volume!, store.outlineItems, unitWordsOf(kind))
  store.updateOutlineVolume(volume!.id, { summary })
  store.updateFusionWorkspace(withCollection(store.fusionWorkspace!, volume!, summary))
  store.updateOutlineItem(id, { title: '第1集：灯会' })
  const head = document.createElement('div')
  const props = { volume: store.outlineVolumes[0]!, items: store.outlineItems, open: true }
  const app = createApp(() => h(VolumeHead, props)).use(pinia)
  app.mount(head)
  onTestFinished(() => app.unmount())
  expect(head.textContent).toContain('第1集：灯会')
})
