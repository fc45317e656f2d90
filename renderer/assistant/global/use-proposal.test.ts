import { startStore } from '@renderer/testing/store-fixture'
import { normalizeGlobalAssistantProposal } from '@shared/assistant/proposals'
import { waitFor } from '@tests/waits'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test } from 'vitest'
import { createApp, h } from 'vue'
import { useProposal } from './use-proposal'

async function openProposal(lists: object, work: (proposal: ReturnType<typeof useProposal>) => void) {
  const { store, pinia } = await startStore()
  const id = store.createCharacter({ name: '林晚', description: '摆渡人' })
  store.updateAssistantSessionProposal({ proposal: normalizeGlobalAssistantProposal(lists) })
  store.registerManualTask({
    key: `character-image:p1:${id}:1`,
    kind: 'character',
    label: '角色图片',
    panel: 'characters',
  })
  const Page = {
    setup() {
      work(useProposal())
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Page))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  return store
}

test('whoever lets the assistant delete a character learns what is still being made for it', async () => {
  const deletion = { characterDeletes: [{ matchName: '林晚', reason: '重复' }] }
  const store = await openProposal(deletion, ({ files, applyFiles }) => void applyFiles(files.value))
  await waitFor(() => expect(document.body.textContent).toContain('“林晚”还有内容正在生成，删除后就收不到了'))
  expect(store.characters).toHaveLength(1)
})

test('what was turned down in the review is not written back with the rest', async () => {
  const characterCreates = ['船夫', '债主'].map((name) => ({ name, description: '新角色' }))
  const store = await openProposal({ characterCreates }, ({ files, decisions, applyAll }) => {
    decisions.set(files.value[0]!.id, 'rejected')
    void applyAll()
  })
  const button = () => [...document.querySelectorAll('button')].find((one) => one.textContent === '只写回其余的')
  await waitFor(() => expect(button()).toBeDefined())
  button()?.click()
  await waitFor(() => expect(store.characters.map(({ name }) => name)).toEqual(['债主', '林晚']))
  expect(store.activeGlobalAssistantSession?.proposal?.characterCreates).toMatchObject([{ name: '船夫' }])
})
