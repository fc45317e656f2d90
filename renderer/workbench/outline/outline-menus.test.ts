import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { aVolume, aWorkspace } from '@shared/testing/builders'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h, type Plugin } from 'vue'
import { useOutlineMenus } from './use-outline-menus'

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
  const menus = mountMenus(pinia)
  menus.openVolumeMenu(new MouseEvent('contextmenu'), store.outlineVolumes[1]!)
  menus.handleMenuSelect(1)
  const question = () => document.querySelector('[role="dialog"]')
  await vi.waitFor(() => expect(question()).toBeTruthy())
  store.createOutlineItem({ volumeId: 'v2', title: '旧信' })
  await vi.waitFor(() => expect(question()).toBeNull())
})
