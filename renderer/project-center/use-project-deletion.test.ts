import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import { waitFor } from '@tests/waits'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import { useProjectDeletion } from './use-project-deletion'

const shows = (text: string) => waitFor(() => expect(document.body.textContent).toContain(text))
const confirmButton = () => [...document.querySelectorAll('button')].find((button) => button.textContent === '确认删除')

test('a failed deletion keeps the work and the question, and the next try can succeed', async () => {
  const deleteLocalProject = vi
    .fn<PlatformApi['deleteLocalProject']>()
    .mockResolvedValueOnce({ success: false, error: 'EBUSY: resource busy' })
    .mockResolvedValueOnce({ success: true, pendingSessionCleanup: true })
  const { store, pinia } = await startStore(libraryOf(1, 1), { deleteLocalProject })
  let answer: Promise<boolean> | undefined
  const Page = {
    setup() {
      answer = useProjectDeletion()(store.projects[0]!)
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Page))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())

  await shows('确定要删除“p1”吗？')
  confirmButton()?.click()
  await shows('部分文件仍被占用')
  expect(store.projects).toHaveLength(2)

  confirmButton()?.click()
  await shows('已删除项目并清理本机资产，会话文件将在下次启动时自动清理')
  expect(await answer).toBe(true)
  expect(store.projects.map(({ id }) => id)).toEqual(['p2'])
})
