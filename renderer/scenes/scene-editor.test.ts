// Two houses have a 客厅, a 厨房 and a 门 each. However they are made, each place has a card of its own.
import { useAssetKit } from '@renderer/assets/kit'
import { pass, useFakeClock } from '@renderer/store/testing'
import { setUpInApp } from '@renderer/testing/set-up-in-app'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { ASSET_KINDS } from '@shared/assets/kinds'
import type { ExtractedScene } from '@shared/extraction/candidates'
import {
  mergeExtractedScenes,
  NEW_SCENE_TARGET,
  prepareExtractedScenes,
} from '@shared/extraction/review/scene-candidates'
import { mergeExtractedFamilies } from '@shared/extraction/review/scene-families'
import { writeReviewedScenes } from '@shared/extraction/review/scene-writes'
import { aFoundScene } from '@shared/testing/extraction'
import { expect, it } from 'vitest'
import { useSceneEditor } from './scene-editor'

useFakeClock()

const PLACES = ['林家', '周家'].flatMap((house) => ['客厅', '厨房', '门'].map((name) => ({ house, name })))
const wordsOf = ({ house, name }: (typeof PLACES)[number]) => `${house}的${name}`

async function openProject() {
  const { store, pinia } = await startStore(libraryOf(0))
  const editor = setUpInApp(pinia, () => useSceneEditor(useAssetKit(ASSET_KINDS.scene), () => undefined))
  return { store, editor }
}

type Project = Awaited<ReturnType<typeof openProject>>

function extract(store: Project['store'], found: readonly ExtractedScene[], mergeTargetId?: string): void {
  const candidates = mergeExtractedScenes(prepareExtractedScenes(found), store).map((row) => ({
    ...row,
    ...(mergeTargetId && { mergeTargetId }),
  }))
  writeReviewedScenes(
    { candidates, familyCandidates: mergeExtractedFamilies([], candidates, store.sceneFamilies) },
    {
      read: () => store,
      createFamily: store.createSceneFamily,
      updateFamily: store.updateSceneFamily,
      createScene: store.createSceneLocation,
      updateScene: store.updateSceneLocation,
    },
  )
}

async function answer(text: string): Promise<void> {
  await pass(0)
  const buttons = [...document.querySelectorAll<HTMLElement>('.n-dialog__action button')]
  buttons.findLast(({ textContent }) => textContent?.includes(text))?.click()
  await pass(0)
}

it.each<[string, (project: Project) => Promise<void>]>([
  [
    'by hand',
    async ({ editor }) => {
      for (const place of PLACES) {
        editor.create()
        Object.assign(editor.form, { name: place.name, description: wordsOf(place) })
        await editor.submit()
      }
    },
  ],
  [
    'by pictures put into blank forms',
    async ({ editor }) => {
      for (const place of PLACES) {
        editor.create()
        await editor.ensureRecordForUpload(`${place.name}.png`)
        editor.form.description = wordsOf(place)
        await editor.submit()
      }
    },
  ],
  [
    'by an extraction',
    async ({ store }) => {
      const found = PLACES.map((place) => ({
        ...aFoundScene(place.name, place.house),
        description: wordsOf(place),
      }))
      extract(store, found)
    },
  ],
])('makes six cards %s', async (_, make) => {
  const project = await openProject()
  await make(project)
  const cards = project.store.sceneLocations
  expect(cards.map(({ description }) => description).sort()).toEqual(PLACES.map(wordsOf).sort())
  expect(new Set(cards.map(({ familyId }) => familyId)).size).toBeGreaterThan(1)
})

it.each([
  ['in one reading', [['', '烧毁后']]],
  ['the ruin first', [['烧毁后'], ['']]],
  ['the ruin later', [[''], ['烧毁后']]],
  ['again', [['烧毁后'], ['', '烧毁后'], ['烧毁后', '']]],
])('keeps a place and its ruin apart, found %s and saved by the author', async (_, readings) => {
  const { store, editor } = await openProject()
  for (const states of readings) {
    extract(
      store,
      states.map((stateLabel) => ({
        ...aFoundScene('堂屋', '张家', stateLabel ? { isBaseState: false, stateLabel, baseSceneName: '堂屋' } : {}),
        description: stateLabel ? '焦黑的梁柱' : '八仙桌',
      })),
    )
    for (const { id } of store.sceneLocations) {
      editor.open(id)
      await editor.submit()
    }
  }
  const told = store.sceneLocations.map(({ assetState, description }) => [assetState.stateLabel, description])
  expect(told.sort()).toEqual([
    ['基础状态', '八仙桌'],
    ['烧毁后', '焦黑的梁柱'],
  ])
  extract(store, [aFoundScene('堂屋', '张家', { isBaseState: false, stateLabel: '翻修后', baseSceneName: '堂屋' })])
  const [restored, intact] = ['翻修后', '基础状态'].map((label) =>
    store.sceneLocations.find(({ assetState }) => assetState.stateLabel === label),
  )
  expect(restored?.assetState.baseSceneId).toBe(intact?.id)
})

it('finds a pavilion again whose house is called otherwise, and makes another where the author says so', async () => {
  const { store } = await openProject()
  const houses = () => store.sceneLocations.map(({ familyId }) => store.sceneFamilies.find(({ id }) => id === familyId))
  extract(store, [aFoundScene('听雨轩', '沈府')])
  extract(store, [aFoundScene('听雨轩', '永宁侯府')])
  expect(houses()).toMatchObject([{ name: '沈府' }])
  extract(store, [aFoundScene('听雨轩', '程府')], NEW_SCENE_TARGET)
  expect(houses()).toMatchObject([{ name: '沈府' }, { name: '程府' }])
})

it('asks before a place is made twice in one family, and writes over neither the card nor the form', async () => {
  const { store, editor } = await openProject()
  const familyId = store.createSceneFamily({ name: '林家' })
  const hall = store.createSceneLocation({ name: '客厅', familyId, description: '紫檀条案' })
  const before = store.sceneLocations
  editor.create()
  Object.assign(editor.form, { familyId, visualDescription: '水磨石地面' })

  const upload = editor.ensureRecordForUpload('客厅.png')
  await answer('返回修改')
  expect(await upload).toBeUndefined()
  expect(editor.form).toMatchObject({ name: '', description: '', visualDescription: '水磨石地面' })

  Object.assign(editor.form, { name: '客厅', description: '八仙桌' })
  const saved = editor.submit()
  await answer('打开已有场景')
  await saved
  expect([editor.id, editor.form.description]).toEqual([hall, '紫檀条案'])
  expect(store.sceneLocations).toBe(before)
})
