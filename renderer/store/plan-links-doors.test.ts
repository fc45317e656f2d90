import { buildReviewFiles, writeBack } from '@renderer/assistant/global/review-files'
import { applyEpisodeToFormal } from '@renderer/fusion/project/outlines'
import { startStore } from '@renderer/testing/store-fixture'
import { normalizeGlobalAssistantProposal } from '@shared/assistant/proposals'
import { plannedRange } from '@shared/chapters/outline-summary'
import { changeEpisode } from '@shared/fusion/board'
import { aBoard, aDraft } from '@shared/fusion/testing'
import { aChapter, anOutlineItem, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { normalizeLookupKey } from '@shared/text/unit-titles'
import { readOutline } from '@shared/transfer/outline-units'
import { buildChapterTextImportPayload, buildOutlineTextImportPayload } from '@shared/transfer/payloads'
import { parseTextUnits } from '@shared/transfer/units'
import { groupBy } from '@shared/values'
import { expect, test } from 'vitest'

type Store = Awaited<ReturnType<typeof startStore>>['store']

const NAMES = ['归航', '雾港', '账本', '来信', '夜渡', '旧伞', '灯塔', '盐场']

/** Answers the same numbers for the same seed. */
function createDice(seed: number) {
  let state = seed
  return (sides: number) => {
    state = (state * 48_271) % 2_147_483_647
    return state % sides
  }
}

type Dice = ReturnType<typeof createDice>

/** Mostly the same name for the same number, as in a plan and its text. */
const titleOf = (dice: Dice, number: number, unit: string) =>
  `第${number}${unit}：${NAMES[(number + (dice(4) === 0 ? 1 : 0)) % NAMES.length]}`

function tellFile(dice: Dice, unit: string): string {
  const first = 1 + dice(3)
  const units = Array.from({ length: 2 + dice(4) }, (_, at) => {
    const title = titleOf(dice, first + at, unit)
    return `${title}\n${title.slice(4)}那天下着雨，第${first + at}次他没有回头。`
  })
  return [...(dice(3) === 0 ? ['第二卷：盐'] : []), ...units].join('\n\n')
}

const DOORS: Record<string, (store: Store, dice: Dice, unit: string) => unknown> = {
  text(store, dice, unit) {
    const kind = store.currentProject!.projectKind
    const read = parseTextUnits(tellFile(dice, unit), kind)
    const payload = buildChapterTextImportPayload({ projectKind: kind, projectTitle: '' }, '正文.txt', read)
    return store.importModuleData('chapters', payload, dice(4) === 0 ? 'copy' : 'overwrite')
  },
  plan(store, dice, unit) {
    const kind = store.currentProject!.projectKind
    const read = readOutline(tellFile(dice, unit), kind)
    const payload = buildOutlineTextImportPayload({ projectKind: kind, projectTitle: '' }, '大纲.txt', read)
    return store.importModuleData('outline', payload, dice(4) === 0 ? 'copy' : 'overwrite')
  },
  archive(store, dice, unit) {
    const chapter = aChapter({
      id: `a${dice(99)}`,
      title: titleOf(dice, 1 + dice(8), unit),
      outlineItemId: 'x',
    })
    return store.importModuleData('chapterRecords', { chapters: [chapter], chapterVersions: [] }, 'copy')
  },
  writeBack(store, dice, unit) {
    const create = { title: titleOf(dice, 1 + dice(8), unit), summary: '新的剧情' }
    const proposal = normalizeGlobalAssistantProposal({ outlineCreates: [create] })
    writeBack(store, buildReviewFiles(store, proposal, {}), {})
  },
  fusion(store, dice, unit) {
    const number = 1 + dice(8)
    const draft = aDraft({ title: titleOf(dice, number, unit), summary: '新的剧情' })
    const board = { ...aBoard(20), projectKind: store.currentProject!.projectKind }
    const planned = changeEpisode(board, number, (slot) => ({ ...slot, draft }))
    applyEpisodeToFormal(store, planned, number, { warn() {}, keeps: false })
  },
  item: (store, dice, unit) =>
    store.createOutlineItem({
      volumeId: store.outlineVolumes[dice(store.outlineVolumes.length)]!.id,
      title: dice(4) === 0 ? `第${1 + dice(3)}-${5 + dice(3)}${unit}：合写` : titleOf(dice, 1 + dice(8), unit),
    }),
  chapter: (store, dice) => store.createChapter(store.outlineVolumes[dice(store.outlineVolumes.length)]!.id),
  chapterOfItem(store, dice) {
    const item = store.outlineItems[dice(store.outlineItems.length)]
    if (item) store.createChapterFromOutlineItem(item)
  },
  renumber(store, dice, unit) {
    const from = dice(store.outlineItems.length + 1)
    for (const [at, { id, title }] of store.outlineItems.slice(from).entries())
      if (!title.includes('-'))
        store.updateOutlineItem(id, { title: `第${from + at + 1 + dice(2)}${unit}：${title.split('：').at(-1)}` })
  },
  moveItem(store, dice) {
    const [a, b] = [0, 0].map(() => store.outlineItems[dice(store.outlineItems.length)]?.id ?? '')
    if (a !== b) store.moveOutlineItem(a!, b!)
  },
  moveChapter(store, dice) {
    const [a, b] = [0, 0].map(() => store.chapters[dice(store.chapters.length)]?.id ?? '')
    if (a !== b) store.moveChapter(a!, b!)
  },
  rename: (store, dice) =>
    store.updateChapter(store.chapters[dice(store.chapters.length)]!.id, { title: NAMES[dice(8)]! }),
  dropItem(store, dice) {
    const item = store.outlineItems[dice(store.outlineItems.length)]
    return item && store.deleteOutlineItem(item.id)
  },
  dropChapter: (store, dice) => store.deleteChapter(store.chapters[dice(store.chapters.length)]!.id),
}

/** What was tied and still stands, by chapter; a range gives way to a finer item. */
function tiesOf({ chapters, outlineItems }: Store): [string, string][] {
  const items = new Map(outlineItems.map((item) => [item.id, item]))
  return chapters.flatMap(({ id, outlineItemId }) => {
    const item = items.get(outlineItemId)
    return item && !plannedRange(item) ? [[id, item.id]] : []
  })
}

/** Chapters and items without each other that have one title, alone in their volume. */
function freeNamesakes({ chapters, outlineItems }: Store): string[][] {
  const items = new Set(outlineItems.map(({ id }) => id))
  const told = new Set(chapters.map(({ outlineItemId }) => outlineItemId))
  const keyOf = ({ volumeId, title }: { volumeId: string; title: string }) => volumeId + normalizeLookupKey(title)
  const free = [
    chapters.filter(({ outlineItemId }) => !items.has(outlineItemId)),
    outlineItems.filter(({ id }) => !told.has(id)),
  ]
  const [ofText, ofPlan] = free.map((units) =>
    groupBy<{ id: string; volumeId: string; title: string }, string>(units, keyOf),
  )
  return [...ofText!].flatMap(([key, [chapter, ...others]]) => {
    const [item, ...more] = ofPlan!.get(key) ?? []
    return chapter && item && others.length + more.length === 0 ? [[chapter.id, item.id]] : []
  })
}

test.each([
  ['novel', '章'],
  ['short-drama', '集'],
] as const)(
  'whatever door they come through, chapters of a %s and their items stay together',
  async (projectKind, unit) => {
    for (let seed = 1; seed <= 12; seed++) {
      const dice = createDice(seed * 7919)
      const outlineVolumes = [aVolume({ id: 'v1', title: '第一卷：潮' }), aVolume({ id: 'v2', title: '第二卷：盐' })]
      const outlineItems = [anOutlineItem({ id: 'o1', title: `第1${unit}：归航` })]
      const chapters = [
        aChapter({ id: 'c1', title: `第1${unit}：归航`, outlineItemId: 'o1', content: '<p>他回来了。</p>' }),
      ]
      const { store } = await startStore(
        aPayload({ chapters, outlineItems, outlineVolumes }, { projects: [aProject({ projectKind })] }),
      )
      const trail: string[] = []
      for (let step = 0; step < 14; step++) {
        const [before, units] = [tiesOf(store), new Set([...store.chapters, ...store.outlineItems].map(({ id }) => id))]
        const names = Object.keys(DOORS)
        const door = names[dice(names.length)]!
        trail.push(door)
        await DOORS[door]!(store, dice, unit)
        const [chapterIds, itemIds] = [store.chapters, store.outlineItems].map(
          (all) => new Set(all.map(({ id }) => id)),
        )
        const staying = before.filter(([chapter, item]) => chapterIds!.has(chapter) && itemIds!.has(item))
        const now = new Map(store.chapters.map(({ id, outlineItemId }) => [id, outlineItemId]))
        const place = `seed ${seed}: ${trail.join(', ')}`
        expect(
          staying.map(([chapter]) => [chapter, now.get(chapter)]),
          place,
        ).toEqual(staying)
        const left = freeNamesakes(store).filter((pair) => pair.some((id) => !units.has(id)))
        expect(left, place).toEqual([])
      }
    }
  },
)
