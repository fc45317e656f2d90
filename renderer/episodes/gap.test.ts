import { openEpisodeAssetGap, useEpisodeAssetGap } from '@renderer/extraction/gap'
import type { AppStore } from '@renderer/store'
import { pass, useFakeClock } from '@renderer/store/testing'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { expect, it, onTestFinished } from 'vitest'
import { effectScope } from 'vue'

useFakeClock()

async function openEpisode() {
  const { store } = await startStore(libraryOf(2))
  store.selectChapter('p1-c2')
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const take = (panel: 'characters' | 'scenes') => scope.run(() => useEpisodeAssetGap(() => panel))!.active
  const open = (name = ' 林晚 ') =>
    openEpisodeAssetGap({ projectId: 'p1', chapterId: 'p1-c2', kind: 'character', name })
  return { store, open, take }
}

it('leads to the panel of the kind, which alone takes the request, and back to the episode', async () => {
  const { store, open, take } = await openEpisode()
  const [characters, scenes] = [take('characters'), take('scenes')]
  expect(open()).toBe(true)
  await pass(60_000)
  expect([store.activePanel, characters.value?.name, scenes.value]).toEqual(['characters', '林晚', undefined])

  const replaced = characters.value
  expect(open('周屿')).toBe(true)
  await pass(0)
  replaced?.returnToSource()
  expect([store.currentView, characters.value?.name]).toEqual(['workbench', '周屿'])
  characters.value?.returnToSource()
  expect([store.activePanel, characters.value]).toEqual(['characters', undefined])
})

it.each<[string, (store: AppStore) => unknown]>([
  ['another panel', (store) => store.setPanel('scenes')],
  ['another view', (store) => store.backToProjects()],
  ['another episode', (store) => store.focusChapter('p1-c1')],
  ['a deleted episode', (store) => store.deleteChapter('p1-c2')],
])('drops the request at once after %s', async (_, leave) => {
  const { store, open, take } = await openEpisode()
  const characters = take('characters')
  open()
  await pass(0)
  leave(store)
  expect(characters.value).toBeUndefined()
})

it.each([
  [29_000, '林晚'],
  [30_000, undefined],
])('offers a request that waited %i ms as %s', async (waited, name) => {
  const { open, take } = await openEpisode()
  open()
  await pass(waited)
  const late = take('characters')
  await pass(0)
  expect(late.value?.name).toBe(name)
})

it('refuses names that nobody can look for, and other views', async () => {
  const { store, open } = await openEpisode()
  expect([open(' '), open('长'.repeat(121)), store.currentView]).toEqual([false, false, 'chapter-studio'])
  store.backToProjects('p1')
  expect(open()).toBe(false)
})
