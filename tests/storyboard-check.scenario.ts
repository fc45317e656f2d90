import { normalizeStoryboardCheckText } from '@shared/storyboard/check-text'
import { aPayload } from '@shared/testing/builders'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { clickChapter, manuscript, openChapter, readyToWrite, typeAtEnd } from './harness/chapter-studio'
import { desktopBox } from './harness/driver'
import { button, shown } from './harness/home'
import { aDrama, anEpisode, episodes } from './harness/review'
import { aCheckedStoryboard, aSegment } from './harness/storyboard'

const TASK = 'short-drama-script-split'

async function openStoryboard(chapterCount: number): Promise<Studio> {
  const chapterParallelDocuments = [aCheckedStoryboard(anEpisode(1).content, 5)]
  const workspace = aPayload({ chapters: episodes(chapterCount), chapterParallelDocuments }, { projects: [aDrama()] })
  const studio = await openStudio({ workspace, hasMotion: true })
  await openChapter(studio, 'c1')
  await showStoryboard(studio)
  return studio
}

async function showStoryboard(studio: Studio): Promise<void> {
  await studio.page.getByRole('treeitem', { name: /^自动分镜/ }).click()
  await readyToWrite(studio)
}

/** Without the empty lines, which mean nothing. */
function storedText(studio: Studio): string {
  const [row] = studio.query<{ content: string }>('SELECT content FROM chapter_parallel_documents')
  return normalizeStoryboardCheckText(getScriptSplitTextFromEditorContent(row?.content))
}

test('a check outlasts a look at other episodes and a correction, and believes no invented quote', async () => {
  const studio = await openStoryboard(7)
  const { page, cloud } = studio
  const before = storedText(studio)

  let answer = cloud.fault({ taskType: TASK, stall: 'answer' })
  await button(page, '重新软校验').first().click()
  await page.getByText('正在软校验 · 原分镜已保存').waitFor()
  for (const { title } of episodes(7).slice(1)) await clickChapter(studio, title)
  await cloud.waitForRequest(({ taskType }) => taskType === TASK)
  await studio.closeWindow()
  await desktopBox(page).getByText('“软校验”正在进行，还没有收到结果。').waitFor()
  await studio.pressInBox('返回')
  answer.release()
  await shown(page, '软校验完成，保留1条复核提示。')
  await showStoryboard(studio)
  await page.getByText('软校验发现 1 项提示 · 待人工核对').waitFor()
  expect(storedText(studio)).toBe(before)

  answer = cloud.fault({ taskType: TASK, stall: 'answer' })
  await button(page, '重新软校验').first().click()
  await page.getByText('正在软校验 · 原分镜已保存').waitFor()
  await page.getByRole('treeitem', { name: /^自动分镜/ }).click({ button: 'right' })
  await page.locator('.n-dropdown-option').getByText('删除拆分稿').click()
  await page.getByText('还有内容正在生成，删除后就收不到了').waitFor()
  await button(page, '取消').click()
  await manuscript(studio).click()
  await typeAtEnd(studio, '灯光再暗一点。')
  answer.release()
  await page.getByText('软校验已过期 · 待重新核对').waitFor()

  const evidence = [{ shotId: '01-01', quote: '分镜里没有的话' }]
  const checks = [{ id: 'source', status: 'checked', summary: '已核对', evidence }]
  cloud.queueReply(TASK, { json: { checks, issues: [] } })
  await button(page, '重新软校验').first().click()
  await page.getByText('软校验未完成 · 已保留分镜').waitFor()
  expect(storedText(studio)).toMatch(/灯光再暗一点。$/)
  expect(studio.pageErrors).toEqual([])
})

test('one segment is made anew and every other one keeps its text; typed words survive a kill', async () => {
  const studio = await openStoryboard(1)
  const { page, cloud } = studio
  const before = storedText(studio)
  await page.getByRole('tab', { name: '分段精修' }).click()
  const isRead = (name: string) => button(page, name).and(page.locator('[aria-current="location"]')).waitFor()
  await button(page, '定位至视频05').click()
  await isRead('定位至视频05')
  // The editor puts its cursor in place a moment after it gets the keyboard, and a key that comes sooner is undone.
  const goHome = async () => {
    await manuscript(studio).press('Control+Home')
    return button(page, '定位至视频01').getAttribute('aria-current')
  }
  await expect.poll(goHome).toBe('location')
  await button(page, '定位至视频03').click()
  await page.getByRole('textbox', { name: '导演修改要求' }).fill('开门要更慢')

  cloud.queueReply(TASK, aSegment(3, '（慢）'))
  await button(page, '一键重修视频 03').click()
  await shown(page, '目标视频段已重修，原稿已保留；请核对语义效果。')
  const repaired = before.replace('第3扇铁门', '第3扇铁门（慢）')
  expect(storedText(studio)).toBe(repaired)
  expect(cloud.requestsTo(({ taskType }) => taskType === TASK)[0]?.prompt).toContain('开门要更慢')
  await page.getByText('软校验未完成 · 已保留分镜').click()
  await page.getByText('查看修正前原稿').click()
  await page.locator('pre').getByText('林晚推开第3扇铁门，').waitFor()

  // Its neighbour stays out, too.
  const offer = page.getByRole('dialog', { name: '仍然使用重修的这一段吗？' })
  cloud.queueReply(TASK, aSegment(4))
  await button(page, '一键重修视频 03').click()
  await offer.getByText('模型写的是视频04').waitFor()
  await button(page, '保留原稿').click()
  await offer.waitFor({ state: 'hidden' })
  expect(storedText(studio)).toBe(repaired)

  // A last shot that ends too late: its text is shown, and stays out unless the author wants it.
  cloud.queueReply(TASK, aSegment(3, '（快）').replaceAll('12–15秒', '12–16秒'))
  await button(page, '一键重修视频 03').click()
  await offer.getByText('（快）').waitFor()
  await button(page, '保留原稿').click()
  await page
    .getByText(/重修结果未通过结构检查/)
    .first()
    .waitFor()
  expect(storedText(studio)).toBe(repaired)

  await manuscript(studio).click()
  await typeAtEnd(studio, '灯光再暗一点。')
  await expect.poll(() => storedText(studio)).toBe(`${repaired}灯光再暗一点。`)
  await studio.killHost()
  await studio.start()
  expect(storedText(studio)).toBe(`${repaired}灯光再暗一点。`)
  expect(studio.pageErrors).toEqual([])
})
