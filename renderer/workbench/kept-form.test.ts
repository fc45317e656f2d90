import { startStore } from '@renderer/testing/store-fixture'
import { expect, it } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { followRecord } from './cards/follow-record'
import { useKeptForm } from './kept-form'

it('what was typed is there again on return, follows what others wrote meanwhile, and is over once it is stored', async () => {
  const { store } = await startStore()
  const record = () => store.projects.find(({ id }) => id === 'p1')!
  const formOf = ({ title, genre }: ReturnType<typeof record>) => ({ title, genre })
  function open() {
    const scope = effectScope()
    const panel = scope.run(() => {
      const kept = useKeptForm('作品', () => formOf(record()))
      return { ...kept, ...followRecord(kept.form, record, formOf, kept.begunWith) }
    })!
    return { ...panel, leave: () => scope.stop() }
  }
  const first = open()
  first.form.value.title = '我写的'
  await nextTick()
  first.leave()

  store.updateProject('p1', { title: '队友写的', genre: '悬疑' })
  const second = open()
  expect([second.form.value, second.isTyped.value]).toEqual([{ title: '我写的', genre: '悬疑' }, true])
  let question = ''
  await second.mayReplace(async ({ content }) => Boolean((question = String(content))))
  expect(question).toContain('队友写的')
  store.updateProject('p1', { title: '我写的' })
  await nextTick()
  second.leave()

  store.updateProject('p1', { title: '新的' })
  expect(open().form.value.title).toBe('新的')
})
