import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import { resultFromEvent } from '@shared/updates/check-result'
import type { ReleaseEvent } from '@shared/updates/types'
import { waitFor } from '@tests/waits'
import { NDialogProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import UpdateCheckModal from './UpdateCheckModal.vue'
import { useAppUpdate } from './use-app-update'

const FOUND: ReleaseEvent = {
  status: 'available',
  currentVersion: '1.0.0',
  latestVersion: '1.1.0',
  releaseName: '',
  releaseNotes: '更快的保存',
  releaseDate: '',
}

const shows = (text: string) => waitFor(() => expect(document.body.textContent).toContain(text))
const button = (name: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === name)
const press = (name: string) => waitFor(() => button(name)!.click())

test('an update is offered once downloaded, and asked for only after the workspace is saved', async () => {
  const saveWorkspace = vi.fn<PlatformApi['saveWorkspace']>().mockResolvedValue({ success: false, error: '磁盘已满' })
  const installUpdate = vi.fn<PlatformApi['installUpdate']>(async () => ({
    success: false,
    error: '用户数据备份失败：data',
  }))
  const checkUpdate: PlatformApi['checkUpdate'] = async () => ({ success: true, result: resultFromEvent(FOUND) })
  const { bridge, pinia } = await startStore(libraryOf(1), { checkUpdate, installUpdate, saveWorkspace })
  const app = createApp({
    setup() {
      const update = useAppUpdate()
      return () => h(NDialogProvider, () => h(UpdateCheckModal, { update, show: true }))
    },
  })
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())

  await shows('更快的保存')
  const progress = { percent: 140, transferred: 1, total: 1, bytesPerSecond: 1 }
  bridge.emit('onUpdateEvent', { status: 'downloading', currentVersion: '1.0.0', ...progress })
  await shows('100%')
  expect(button('立即重启安装')).toBeUndefined()

  bridge.emit('onUpdateEvent', { ...FOUND, status: 'downloaded' })
  await press('立即重启安装')
  await shows('磁盘已满')
  expect(installUpdate).not.toHaveBeenCalled()

  saveWorkspace.mockResolvedValue({ success: true, cloudSyncGeneration: 1 })
  await press('重试')
  await press('立即重启安装')
  await shows('用户数据备份失败：data')
})
