import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { aProject } from '@shared/testing/builders'
import { waitFor, waitUntil } from '@tests/waits'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h, nextTick, shallowRef } from 'vue'
import ProjectEditModal from './ProjectEditModal.vue'

test('a cover that arrives while the form is open stays', async () => {
  const { pinia } = await startStore(libraryOf(1, 1))
  const project = shallowRef(aProject({ cover: 'old.png' }))
  const onSubmit = vi.fn()
  const form = () => h(ProjectEditModal, { show: true, project: project.value, onSubmit })
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, form)))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())

  const title = await waitUntil(() => document.querySelector<HTMLInputElement>('input[placeholder="作品的名字"]'))
  title.value = '夜航'
  title.dispatchEvent(new Event('input'))
  project.value = { ...project.value, cover: 'new.png' }
  await nextTick()
  document.querySelector('form')?.dispatchEvent(new Event('submit'))
  await waitFor(() => expect(onSubmit).toHaveBeenCalled())
  expect(onSubmit.mock.lastCall).toMatchObject(['p1', { title: '夜航', cover: 'new.png' }])
})
