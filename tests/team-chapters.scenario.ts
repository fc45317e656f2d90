import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import type { Studio } from './harness'
import {
  chooseFromMore,
  expectText,
  openChapter,
  readyToWrite,
  storedBody,
  typeAtEnd,
  untilSaved,
} from './harness/chapter-studio'
import { button, shown } from './harness/home'
import { aDrama, startReview } from './harness/review'
import { openTeam, publishEpisodes, shareWork } from './harness/team'

const workspace = () =>
  aPayload(
    {
      chapters: [
        aChapter({ id: 'c1', title: '第1集：雾起', content: '<p>雾</p>', humanizedContent: '起雾了' }),
        aChapter({ id: 'c2', title: '第2集：夜航', content: '<p>夜</p>' }),
      ],
    },
    { projects: [aDrama()] },
  )

/** What is saved when the team's text arrives is a draft. What is still being typed simply goes on from it. */
async function write(studio: Studio, text: string): Promise<void> {
  await typeAtEnd(studio, text)
  await untilSaved(studio)
}

const syncNow = (studio: Studio) => studio.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId: 'p1' })

async function resolveConflict({ page }: Studio, choice: string, outcome: string): Promise<void> {
  await button(page, '正文有版本冲突，点此处理').click()
  await button(page, choice).click()
  await shown(page, outcome)
}

it('a team publishes its episodes, and settles what two have written', async () => {
  const { addStudio } = await openTeam()
  const a = await addStudio({ workspace: workspace() })
  const b = await addStudio()
  await shareWork(a, [b])
  for (const studio of [a, b]) {
    await studio.reload()
    await openChapter(studio, 'c1')
  }

  // Both write the first episode, and A publishes.
  await write(b, '，乙')
  await write(a, '，甲')
  await publishEpisodes(a.page)
  await syncNow(b)
  await expectText(b, '雾，乙')
  await startReview(b, '剧本医生')
  await shown(b.page, '团队正式正文存在版本冲突，请先处理冲突后再继续')
  await resolveConflict(b, '保留副本，采用团队云', '已保留冲突副本并采用团队云正文')
  await expectText(b, '雾，甲')
  expect(b.query('SELECT title, content FROM chapter_versions')).toEqual([
    { title: '第1集：雾起（冲突副本）', content: '<p>雾，乙</p>' },
  ])
  // The de-AI text is of what A had before.
  await chooseFromMore(b, '全本导出')
  await b.page.getByText('第1集的去 AI 版早于现在的正文').waitFor()
  await b.page.keyboard.press('Escape')

  // The other way round.
  await write(a, '。')
  await write(b, '！')
  await publishEpisodes(a.page)
  await syncNow(b)
  await resolveConflict(b, '以本机正文为准', '已将本机正文更新为团队正式版')
  await syncNow(a)
  await expectText(a, '雾，甲！')
  expect(storedBody(a, 'c1')).toBe('<p>雾，甲！</p>')

  // A new episode goes by itself.
  await a.page.getByText('新增分集', { exact: true }).click()
  await readyToWrite(a)
  await a.page.keyboard.type('港')
  await button(a.page, '首次正文上传').click()
  await shown(a.page, '当前章节已完成首次正文上传')
  await syncNow(b)
  expect(b.query('SELECT content FROM chapters ORDER BY sort_order').at(-1)).toEqual({ content: '<p>港</p>' })

  // Whoever may not write the team's text is told so before anything is sent.
  const session = await b.call('refreshDuskmereMe', undefined)
  const userId = (session.success && session.result?.user.id) || ''
  await a.call('teamProductionMemberUpdate', { projectId: 'p1', userId, role: 'member' })
  await button(b.page, '更新全部团队版').click()
  await shown(b.page, '当前为团队正式正文，仅项目经理或组长可编辑')
  expect([...a.pageErrors, ...b.pageErrors]).toEqual([])
})
