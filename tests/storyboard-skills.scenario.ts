// Skills that the cloud may publish beside ours: other forms of delivery, older versions, faulty packages.

import { AUTO_STORYBOARD_SKILL_ID, SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { openChapter } from './harness/chapter-studio'
import { button, shown } from './harness/home'
import { aStoryboardSkill, TWO_LIST_SKILL, TWO_STAGE_SKILL } from './harness/storyboard-skills'

const SCRIPT = ['1-1 夜 外 渡口', '△ 林晚踏上跳板。', '周屿（没抬头）：还过江？', '林晚：过。', '△ 对岸亮起一盏灯。']

test('two-stage skills finish their documents, and a package that names a file outside itself is refused', async () => {
  const chapters = [aChapter({ id: 'c1', title: '第1集', content: SCRIPT.map((line) => `<p>${line}</p>`).join('') })]
  const projects = [aProject({ projectKind: 'short-drama' })]
  const studio = await openStudio({ workspace: aPayload({ chapters }, { projects }), signIn: false })
  const { page, cloud } = studio
  await cloud.skills.publish(TWO_STAGE_SKILL)
  await studio.signIn()
  await openChapter(studio, 'c1')

  async function split(skill?: string): Promise<void> {
    await button(page, '拆分剧本').click()
    const dialog = page.getByRole('dialog')
    if (skill) {
      await dialog.getByText('其他拆分稿', { exact: true }).click()
      await dialog.getByText(skill, { exact: true }).click()
    }
    await button(page, '开始拆分').click()
  }

  await split('两阶段导演')
  await shown(page, '拆分稿已生成')
  const [document] = studio.query<{ content: string }>('SELECT content FROM chapter_parallel_documents')
  expect(getScriptSplitTextFromEditorContent(document?.content ?? '')).toMatch(/^## 阶段B按场次出稿\s+第1镜/)

  const requests = () => cloud.requestsTo(({ taskType }) => taskType === SCRIPT_SPLIT_TASK).length
  const before = requests()
  await cloud.skills.publish(aStoryboardSkill('1.16.1', '../x.md'))
  await split()
  await page.getByText(/自动分镜资料路由版本不兼容或配置无效，请上传并同步支持上下文隔离的新版技能。$/).waitFor()
  expect(requests()).toBe(before)

  await cloud.skills.withdraw(AUTO_STORYBOARD_SKILL_ID)
  await cloud.skills.publish(TWO_LIST_SKILL)
  await split()
  await shown(page, '所选 Skill 的第一段已完成，正在按同一 Skill 继续生成剩余交付。')
  await shown(page, '分镜已生成，正在后台轻量软校验（可直接查看或编辑）')
  expect(requests()).toBeGreaterThanOrEqual(before + 2)
})
