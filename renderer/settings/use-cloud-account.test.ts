import { startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import { waitFor } from '@tests/waits'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import { useCloudAccount } from './use-cloud-account'

const press = (text: string) =>
  [...document.querySelectorAll('button')].findLast((button) => button.textContent?.trim() === text)?.click()

test('an author who signs out while the AI works is asked first', async () => {
  const logoutDuskmere = vi.fn<PlatformApi['logoutDuskmere']>(async () => ({ success: true }))
  const { store, pinia } = await startStore(undefined, { logoutDuskmere })
  let account: ReturnType<typeof useCloudAccount> | undefined
  const page = {
    setup() {
      account = useCloudAccount()
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(page))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())

  store.registerManualTask({ key: 'draft:c1', kind: 'chapter-draft', label: 'AI 生成初稿' })
  for (const [answer, signedOut] of [
    ['取消', 0],
    ['仍要退出', 1],
  ] as const) {
    const leaving = account?.signOut()
    await waitFor(() => expect(document.body.textContent).toContain('“AI 生成初稿”正在进行'))
    press(answer)
    await leaving
    expect(logoutDuskmere).toHaveBeenCalledTimes(signedOut)
  }
})
