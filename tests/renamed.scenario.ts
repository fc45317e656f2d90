import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { sourceFieldsOf } from '@shared/chapters/source-mark'
import { aChapter, aCharacter, aParallelDocument, aPayload, aProject } from '@shared/testing/builders'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { openChapter } from './harness/chapter-studio'
import { button } from './harness/home'

const SCENES = [
  ['沈念', '这份合同，我不会签', '把钢笔放回笔筒', '你父亲签过了', '推过来一只牛皮纸信封'],
  ['顾霆深', '谁让你动她的东西', '一脚踢开书房的门', '沈念，钥匙是老太太给的', '窗外的雨越下越大'],
  ['沈念', '孩子是你的，信不信由你', '撕掉化验单', '三年前你怎么不说', '电梯门慢慢合上'],
  ['沈念', '我替他坐过牢，他欠我的', '摘下戒指放在碑前', '墓园八点关门', '一只黑猫从石阶上跑过'],
]
const ADDED = ['采茶女', '今年的新茶出来了', '背着竹篓下山', '先给我留二两', '山谷里响起歌声']
const linesOf = ([who, one, act, other, last]: string[], number: number) => [
  `${number}-1 老宅 日 内`,
  `${who}（${act}）：${one}。`,
  `管家：${other}。`,
  `△${who}没有回头，${last}。`,
]

test('a revised script in which both leads have other names costs only the clips that say an old one', async () => {
  const chapters = SCENES.map((scene, at) =>
    aChapter({
      id: `c${at + 1}`,
      title: `第${at + 1}集：导入正文`,
      content: linesOf(scene, at + 1)
        .map((line) => `<p>${line}</p>`)
        .join(''),
    }),
  )
  const studio = await openStudio({
    workspace: aPayload(
      {
        chapters,
        characters: ['沈念', '顾霆深'].map((name) => aCharacter({ id: name, name, description: '主角' })),
        chapterParallelDocuments: chapters.map(({ id, content }) =>
          aParallelDocument({ id: `d${id}`, chapterId: id, ...sourceFieldsOf(getPlainTextFromEditorContent(content)) }),
        ),
      },
      { projects: [aProject({ projectKind: 'short-drama' })] },
    ),
  })
  const { page } = studio
  await openChapter(studio, 'c1')
  const revised = SCENES.toSpliced(1, 0, ADDED).flatMap((scene, at) => [`第${at + 1}集`, ...linesOf(scene, at + 1)])
  const file = join(studio.filesDir, '改名稿.txt')
  await writeFile(file, revised.join('\n').replaceAll('沈念', '苏荷').replaceAll('顾霆深', '周叙'))
  const dialog = page.getByRole('dialog', { name: /^导入/ })
  await studio.chooseFiles([file], () => button(page, '导入正文').click())
  await dialog.getByText('改名稿.txt').waitFor()
  await dialog.getByText('覆盖导入').first().click()
  await dialog.getByText('文件是书里正文的修订稿，认出了 4 集').waitFor()
  await dialog.getByText('“第3集”是书里的“第2集：导入正文”').waitFor()
  await button(page, '确认导入').click()
  await dialog.waitFor({ state: 'hidden' })
  const stored = () =>
    studio.query<{ id: string; title: string; content: string }>(
      'SELECT id, title, content FROM chapters ORDER BY sort_order',
    )
  expect(stored().map(({ id }) => id)).toEqual(['c1', expect.any(String), 'c2', 'c3', 'c4'])
  expect(stored()[2]!.content).toContain('谁让你动她的东西')

  await page.evaluate(`location.hash = '#/projects/p1/workbench/characters'`)
  for (const [name, now] of [
    ['沈念', '苏荷'],
    ['顾霆深', '周叙'],
  ] as const) {
    await page.getByText(name, { exact: true }).first().click()
    await page.getByRole('textbox', { name: '角色名称' }).fill(now)
    await button(page, '保存').click()
    await page.getByText(now, { exact: true }).first().waitFor()
  }
  // 管家 calls her by her old name there.
  const outdated = async () => (await studio.call('listOutdated', { projectId: 'p1' })) as { storyboards?: string[] }
  await expect.poll(async () => (await outdated()).storyboards).toEqual(['c2'])
})
