import { useCharacterReview } from '@renderer/characters/review/use-character-review'
import type { Question } from '@renderer/design/confirm'
import { usePropReview } from '@renderer/props/review/use-prop-review'
import { useSceneReview } from '@renderer/scenes/review/use-scene-review'
import { settle, useFakeClock } from '@renderer/store/testing'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { NEW_PROP_TARGET } from '@shared/extraction/review/prop-candidates'
import { buildAssetExtractionRecord } from '@shared/extraction/state'
import type { AssetExtractionView } from '@shared/extraction/view'
import { aFoundAppearance, aFoundCharacter, aFoundProp, aFoundScene, aReviewableView } from '@shared/testing/extraction'
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import type { AssetExtractionHandle } from '../types'
import type { Review } from './use-review'

const told = vi.hoisted((): string[] => [])
vi.mock('naive-ui', () => {
  const tell = (text: string) => told.push(text)
  return { useMessage: () => ({ success: tell, warning: tell, error: tell }) }
})
const questions = vi.hoisted((): Question[] => [])
vi.mock('@renderer/design/confirm', () => ({
  useConfirm: () => async (question: Question) => void questions.push(question),
}))
useFakeClock()

async function start<Review>(useKind: (job: AssetExtractionHandle) => Review) {
  const { store } = await startStore(libraryOf(1, 1))
  const job = {
    ...{
      run: ref<AssetExtractionView>(),
      recoveryError: ref(''),
      busy: ref(false),
      resumable: ref(false),
      progressText: ref(''),
    },
    ...{ chapters: vi.fn(), start: vi.fn(), resume: vi.fn(), pause: vi.fn(), acknowledge: vi.fn() },
    refresh: async () => {},
    ...{ backgroundJob: ref(), openTask: vi.fn() },
  }
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  return { store, job, review: scope.run(() => useKind(job))! }
}

it('keeps an edit across a publication and a change of project, and opens when the run rests', async () => {
  const { store, job, review } = await start(usePropReview)
  const view = (...names: string[]) =>
    aReviewableView('props', { props: names.map((name) => aFoundProp(name, { identityId: name })) })
  job.busy.value = true
  await review.publish(view('铜镜'))
  review.editRows('candidates', '铜镜', { type: '法器' })
  await review.publish(view('铜镜', '海图'))
  await review.publish({ ...view('玉玺'), id: 'another run' })
  expect(review.visible.value).toBe(false)

  job.busy.value = false
  await nextTick()
  expect(review.visible.value).toBe(true)
  review.editRows('candidates', '海图', { selected: false })
  store.selectProject('p2')
  await settle()
  expect([review.draft.value, review.visible.value]).toEqual([undefined, false])
  store.selectProject('p1')
  expect(review.draft.value?.candidates).toMatchObject([{ type: '法器' }, { selected: false, selectedEdited: true }])
})

it('a thing stays with the episode in which it was read, whatever number that gets before and while it is reviewed', async () => {
  const { store, review } = await start(usePropReview)
  const [id, other] = [store.chapters[0]!.id, store.createChapter()]
  const call = (present: string, next: string) => {
    for (const [chapterId, title] of [
      [id, present],
      [other, next],
    ] as const)
      store.updateChapter(chapterId, { title })
  }
  const props = [aFoundProp('铜镜', { chapterTitles: ['第2集'], firstSeenTitle: '第2集', evidence: [] })]
  call('第3集', '第2集')
  const processedChapters = [buildAssetExtractionRecord({ id, title: '第2集' })]
  await review.publish(aReviewableView('props', { props }, { processedChapters }))
  expect(review.draft.value?.candidates).toMatchObject([{ chapterTitles: ['第3集'] }])
  call('第1集', '第3集')
  await review.complete()
  const titledChapters = [{ title: '第1集', chapterId: id }]
  expect(store.propItems).toMatchObject([{ firstSeenTitle: '第1集', chapterTitles: ['第1集'], titledChapters }])
})

it('writes every tag that the author has typed, however many were found', async () => {
  const { store, review } = await start(useCharacterReview)
  store.createCharacter({ name: '老周', tags: [...'甲乙丙丁戊己庚辛'].map((label) => ({ label })) })
  const tags = [...'一二三四五六七八九']
  const characters = ['林晚', '老周'].map((name) => aFoundCharacter(name, { tags }))
  await review.publish(aReviewableView('characters', { characters }))
  for (const name of ['林晚', '老周']) review.editRows('candidates', name, { tags: ['一', '口吃'] })
  await review.complete()
  expect(store.characters.map((one) => one.tags.map(({ label }) => label).join(''))).toEqual([
    '一口吃',
    '甲乙丙丁戊己庚辛一口吃',
  ])
})

it('writes characters and their looks once, however often the review is completed', async () => {
  const { store, job, review } = await start(useCharacterReview)
  store.createCharacter({ name: '老周', appearanceDescription: '花白胡子', characterImages: ['assets/zhou.png'] })
  const characters = [aFoundCharacter('林晚', { aliases: ['晚晚'] }), aFoundCharacter('苏晴'), aFoundCharacter('老周')]
  const appearances = [
    aFoundAppearance('晚晚', '夜行衣'),
    aFoundAppearance('林晚', '常服', { kind: 'base' }),
    aFoundAppearance('老周', '蓑衣'),
    aFoundAppearance('路人', '斗笠'),
  ]
  await review.publish(aReviewableView('characters', { characters, appearances }))
  review.editRows('candidates', '林晚', { name: '林晚秋' })
  job.acknowledge.mockRejectedValueOnce(new Error('提取结果已变化'))
  await review.complete()
  await review.complete()

  expect(told.slice(-2)).toEqual([
    '图谱或审核状态保存失败，候选已保留，请重试保存',
    '已处理 3 个角色候选，写入 3 个形象，1 个形象找不到所属角色，未写入；完成 1 个正文检查',
  ])
  expect(store.characters).toMatchObject([
    {
      name: '林晚秋',
      tags: [{ label: '别名：林晚' }, { label: '别名：晚晚' }],
      appearanceDescription: '清瘦，身着常服',
      appearanceVariants: [
        { name: '常服', isBase: true },
        { name: '夜行衣', evidence: [{ chapterId: 'c1' }] },
      ],
    },
    { name: '苏晴', appearanceVariants: [] },
    { appearanceVariants: [{ isBase: true, stableTraits: '花白胡子', images: ['assets/zhou.png'] }, { name: '蓑衣' }] },
  ])
  expect(review.draft.value).toBeUndefined()
})

it('links derived scenes to their base within the family, and finds all again in the next run', async () => {
  const { store, job, review } = await start(useSceneReview)
  const derived = { isBaseState: false, baseSceneName: '张家院子' }
  const scenes = [
    aFoundScene('新宅', '张家', { ...derived, stateLabel: '重建后', inheritedFromSceneName: '废园' }),
    aFoundScene('废园', '张家', { ...derived, stateLabel: '火灾后废墟', changedElements: ['焦黑的梁柱'] }),
    aFoundScene('张家院子', '张家'),
    aFoundScene('张家院子-夜晚', '张家', { ...derived, stateLabel: '夜晚' }),
    aFoundScene('塌楼', '李家', { ...derived, stateLabel: '灾后废墟' }),
  ]
  await review.publish(aReviewableView('scenes', { scenes }))
  expect(review.draft.value?.candidates[1]?.assetState.forbiddenFutureElements).toEqual(['焦黑的梁柱'])
  review.editRows('familyCandidates', '李家', { selected: false })
  job.acknowledge.mockRejectedValueOnce(new Error('提取结果已变化'))
  await review.complete()
  await review.complete()

  const idOf = (name: string) => store.sceneLocations.find((scene) => scene.name === name)?.id
  expect(store.sceneFamilies).toMatchObject([{ name: '张家', baseSceneId: idOf('张家院子') }, { name: '李家' }])
  expect(store.sceneLocations).toMatchObject([
    { name: '张家院子' },
    { name: '塌楼', assetState: { isBaseState: true } },
    { name: '废园', assetState: { isBaseState: false, baseSceneId: idOf('张家院子') } },
    { name: '新宅', assetState: { baseSceneId: idOf('张家院子'), inheritedFromSceneId: idOf('废园') } },
  ])

  await review.publish(aReviewableView('scenes', { scenes }, { id: 'run-2' }))
  const candidates = review.draft.value?.candidates ?? []
  expect(candidates.map(({ mergeTargetId }) => mergeTargetId)).toEqual(candidates.map(({ name }) => idOf(name)))
})

it('a review that was finished in another browser is not written once more unasked', async () => {
  const { store, job, review } = await start(usePropReview)
  const view = aReviewableView('props', { props: [aFoundProp('铜镜')] })
  await review.publish(view)
  job.run.value = { ...view, status: 'completed', reviewPending: false }
  await review.complete()
  expect([questions.length, store.propItems, review.isCompleting.value]).toEqual([1, [], false])
  await questions[0]?.acceptOther?.()
  expect(review.draft.value).toBeUndefined()
})

/** As a long-text job reports them, which tells its own apart whatever they are called. */
const ofJob = { longTextIdentityId: 'e1', longTextEvidenceIds: [] }
type Store = Awaited<ReturnType<typeof startStore>>['store']

it.each<[AssetExtractionView, (job: AssetExtractionHandle) => Review, (store: Store) => unknown, keyof Store]>([
  [
    aReviewableView('characters', { characters: [{ ...aFoundCharacter('苏晴'), ...ofJob }] }),
    useCharacterReview,
    (store) => store.createCharacter({ name: '苏晴' }),
    'characters',
  ],
  [
    aReviewableView('scenes', { scenes: [{ ...aFoundScene('张家院子', '张家'), ...ofJob }] }),
    useSceneReview,
    (store) => store.createSceneLocation({ name: '张家院子' }),
    'sceneLocations',
  ],
  [
    aReviewableView('props', { props: [{ ...aFoundProp('铜镜'), ...ofJob }] }),
    usePropReview,
    (store) => store.createPropItem({ name: '铜镜' }),
    'propItems',
  ],
])('fills a card that was made while the review waited: %#', async (view, useKind, make, list) => {
  const { store, review } = await start(useKind)
  await review.publish(view)
  make(store)
  await review.complete()
  expect(store[list]).toHaveLength(1)
})

it('leaves out a known card that was deleted while the review waited, until the author takes it in again', async () => {
  const { store, review } = await start(usePropReview)
  const id = store.createPropItem({ name: '青霜剑' })
  const startedAt = new Date().toISOString()
  await review.publish(aReviewableView('props', { props: [aFoundProp('青霜剑')] }, { startedAt }))
  review.close()
  await nextTick()
  store.deletePropItem(id)
  review.open()
  await nextTick()
  review.editRows('candidates', undefined, { selected: true })
  const [row] = review.draft.value?.candidates ?? []
  expect(row).toMatchObject({ selected: false, wasDeleted: true })
  review.editRows('candidates', row?.key, { selected: true })
  await review.complete()
  expect(store.propItems).toMatchObject([{ name: '青霜剑' }])
})

it('makes a second card where the author has asked for one', async () => {
  const { store, review } = await start(usePropReview)
  await review.publish(aReviewableView('props', { props: [{ ...aFoundProp('铜镜'), ...ofJob }] }))
  review.editRows('candidates', 'e1', { mergeTargetId: NEW_PROP_TARGET })
  store.createPropItem({ name: '铜镜' })
  await review.complete()
  expect(store.propItems).toHaveLength(2)
})

it.each<[(job: AssetExtractionHandle) => Review, (tags: string[], snippet: string) => AssetExtractionView, string]>([
  [
    useCharacterReview,
    (tags, snippet) => {
      const evidence = [{ chapterTitle: '第2章', snippet }]
      const appearances = [aFoundAppearance('苏晴', '夜行衣', { evidence })]
      return aReviewableView('characters', { characters: [aFoundCharacter('苏晴', { tags, evidence })], appearances })
    },
    '认出 1 个已有角色：苏晴，没有新内容；完成 1 个正文检查',
  ],
  [
    useSceneReview,
    (tags, snippet) => {
      const found = { tags, evidence: [{ chapterTitle: '第2章', snippet }] }
      return aReviewableView('scenes', { scenes: [{ ...aFoundScene('张家院子', '张家'), ...found }] })
    },
    '认出 1 个已有场景：张家院子，没有新内容；完成 1 个正文检查',
  ],
  [
    usePropReview,
    (tags, snippet) =>
      aReviewableView('props', {
        props: [aFoundProp('青霜剑', { tags, evidence: [{ chapterTitle: '第2章', snippet }] })],
      }),
    '认出 1 个已有道具：青霜剑，没有新内容；完成 1 个正文检查',
  ],
])('asks only where a card is new or gains something: %#', async (useKind, found, known) => {
  const { review } = await start(useKind)
  const publish = async (id: string, tags: string[], snippet: string) => {
    await review.publish({ ...found(tags, snippet), id })
    await settle()
    return review.visible.value
  }
  expect(await publish('run-1', ['旧识'], '初见。')).toBe(true)
  await review.complete()
  expect(await publish('run-2', ['旧识'], '又见。')).toBe(false)
  expect([told.at(-1), review.draft.value]).toEqual([known, undefined])
  expect(await publish('run-3', ['重要'], '三见。')).toBe(true)
})
