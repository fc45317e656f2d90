import { startStore } from '@renderer/testing/store-fixture'
import { normalizeGlobalAssistantProposal } from '@shared/assistant/proposals'
import { waitFor } from '@tests/waits'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test } from 'vitest'
import { createApp, h } from 'vue'
import { useProposal } from './use-proposal'

test('whoever lets the assistant delete a character learns what is still being made for it', async () => {
  const { store, pinia } = await startStore()
  const id = store.createCharacter({ name: '林晚', description: '摆渡人' })
  const deletion = { characterDeletes: [{ matchName: '林晚', reason: '重复' }] }
  store.updateAssistantSessionProposal({ proposal: normalizeGlobalAssistantProposal(deletion) })
  store.registerManualTask({
    key: `character-image:p1:${id}:1`,
    kind: 'character',
    label: '角色图片',
    panel: 'characters',
  })
  const Page = {
    setup() {
      const { files, applyFiles } = useProposal()
      void applyFiles(files.value)
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Page))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  await waitFor(() => expect(document.body.textContent).toContain('“林晚”还有内容正在生成，删除后就收不到了'))
  expect(store.characters).toHaveLength(1)
})
