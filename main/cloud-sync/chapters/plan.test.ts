import { expect, it } from 'vitest'
import { toDeletedEntity, toEntity } from '../entities/model'
import { buildCanonicalChapterPublicationPlan } from './plan'

const chapter = (entityId: string, title: string, content = '<p>雾</p>') =>
  toEntity({ projectId: 'p1', entityType: 'chapter', entityId, payload: { title, content } })

function plan(local: ReturnType<typeof chapter>[], remote = local, fields = {}) {
  return buildCanonicalChapterPublicationPlan({
    projectId: 'p1',
    cloudProjectId: 'cloud-1',
    projectKind: 'short-drama',
    localChapters: local,
    remoteEntities: remote,
    remoteOrder: remote.map(({ entityId }) => entityId),
    baseRevision: 3,
    ...fields,
  })
}

const [one, two, three] = [chapter('c1', '第1集'), chapter('c2', '第2集'), chapter('c3', '第3集')]
const titled = (...titles: string[]) => titles.map((title, index) => chapter(`c${index}`, title))

it('sends what differs, deletions last', () => {
  const edited = chapter('c1', '第1集', '<p>雨</p>')
  const gone = toDeletedEntity({ projectId: 'p1', entityType: 'chapter', entityId: 'c9' })
  const { entities, summary } = plan([edited, two], [three, gone, one])
  expect(summary.changes).toEqual([
    { chapterId: 'c1', title: '第1集', action: 'update' },
    { chapterId: 'c2', title: '第2集', action: 'create' },
    { chapterId: 'c3', title: '第3集', action: 'delete' },
  ])
  expect(entities.map(({ deleted }) => deleted)).toEqual([false, false, true])
  expect(summary).toMatchObject({ canPublish: true, remoteChapterCount: 2, unchangedCount: 0, orderChanged: false })
})

it('the confirmation holds for this book and this cloud alone', () => {
  const { planHash } = plan([one, two]).summary
  expect(plan([one, two], undefined, { baseRevision: 9 }).summary.planHash).toBe(planHash)
  const others = [plan([two, one], [one, two]), plan([one, two], [one]), plan([one, chapter('c2', '第2集', '雨')])]
  expect(new Set([planHash, ...others.map(({ summary }) => summary.planHash)]).size).toBe(4)
  expect(others[0]!.summary).toMatchObject({ orderChanged: true, changes: [] })
})

it.each([
  ['no chapter', [], [one], ['本机没有任何章节，已阻止清空团队正式正文'], []],
  [
    'an empty one',
    [one, chapter('c2', '第2集', '<p>&nbsp;</p>')],
    [one, two],
    ['“第2集”正文为空，不能覆盖团队正式稿'],
    [],
  ],
  ['one that is only planned so far', [one, chapter('c3', '第2集', '')], [one], [], []],
  [
    'one that is as empty in the cloud',
    [one, chapter('c2', '第2集：夜', '')],
    [one, chapter('c2', '第2集', '<p></p>')],
    [],
    [],
  ],
  [
    'ids that stand for two',
    [one, chapter('c1', '第2集'), chapter(' ', '第3集')],
    [],
    ['本机存在重复或无效的章节 ID：c1', '本机存在重复或无效的章节 ID：空章节 ID'],
    [],
  ],
  [
    'an episode twice',
    titled('第1集', '第2集：甲', '第2集：乙'),
    [],
    ['本机有 2 个“第2集”，请先处理重复集数：第2集：甲、第2集：乙', '分集编号应连续为第1集至第3集；当前缺少：3'],
    [],
  ],
  ['an episode that begins late', titled('第2集', '第3集'), [], ['分集编号应连续为第1集至第2集；当前缺少：1'], []],
  [
    'a title without a number',
    titled('第1集', '番外'),
    [],
    [],
    ['本机只有 1/2 个标题能识别集数，发布后请人工确认目录顺序'],
  ],
])('%s', (_, local, remote, messages, warnings) => {
  const { summary } = plan(local, remote)
  expect(summary.blockingIssues.map(({ message }) => message)).toEqual(messages)
  expect(summary).toMatchObject({ canPublish: messages.length === 0, warnings })
})

it('a chapter that a teammate has added, too, is told of before there are two', () => {
  const local = [one, chapter('c5', '第5章：旧信'), chapter('mine', '第5章：旧信'), chapter('new', '第6章：灯下')]
  expect(plan(local, local.slice(0, 2), { projectKind: 'novel' }).summary).toMatchObject({
    canPublish: true,
    warnings: ['团队版已有“第5章：旧信”，发布后会有同名的两章'],
  })
})

it("a teammate's broken markup holds up nobody", () => {
  const broken = ['<', '<p', '<li', '<br ', '<style>', '</p'].map((part) => part.repeat(200_000))
  const chapters = broken.map((text, index) => chapter(`c${index}`, `第${index + 1}集`, `<p>${text}</p>`))
  expect(plan(chapters).summary).toMatchObject({ canPublish: true, unchangedCount: 6 })
  expect(plan([chapter('c1', '第1集', '<style>p { }</style><p>&nbsp;</p>')], [one]).summary.canPublish).toBe(false)
})
