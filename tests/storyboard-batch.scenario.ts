import { aChapter, aPayload } from '@shared/testing/builders'
import { createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { chapterRow, expectText, manuscript, openChapter, storedBody } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { aDrama, episodes } from './harness/review'
import { shows } from './harness/workbench'

const SPLIT = 'short-drama-script-split'
const DIRECTOR = 'short-drama-director-script'

const requests = ({ cloud }: Studio, kind: string) => cloud.requestsTo(({ taskType }) => taskType === kind)
const storyboards = (studio: Studio) =>
  studio.query<{ chapter: string; content: string }>(
    'SELECT chapter_id AS chapter, content FROM chapter_parallel_documents ORDER BY created_at',
  )
const versionsOf = (studio: Studio, chapterId: string) =>
  studio
    .query<{ content: string }>('SELECT content FROM chapter_versions WHERE chapter_id = ?', chapterId)
    .map(({ content }) => content)

async function openDrama(): Promise<Studio> {
  const chapters = [...episodes(4), aChapter({ id: 'c5', title: '第5集：空白', content: '' })]
  return openStudio({ workspace: aPayload({ chapters }, { projects: [aDrama()] }) })
}

async function configure(
  { page }: Studio,
  dialog: '拆分剧本' | '导演剧本',
  count: number,
  switched = '',
): Promise<void> {
  await button(page, dialog).click()
  await field(page, '连续集数').fill(String(count))
  if (switched) await page.getByText(switched).click()
  await button(page, dialog === '导演剧本' ? '开始转化' : '开始拆分').click()
}

async function chooseInMenu({ page }: Studio, row: ReturnType<typeof chapterRow>, entry: string): Promise<void> {
  await row.click({ button: 'right' })
  await page.locator('.n-dropdown-option', { hasText: entry }).click()
}

test('a run of episodes is split in order; nothing of it can be deleted meanwhile, and a cancel ends all', async () => {
  const studio = await openDrama()
  const { page, cloud } = studio
  await openChapter(studio, 'c2')
  const first = cloud.fault({ taskType: SPLIT, stall: 'body', afterChunks: 2 })
  await configure(studio, '拆分剧本', 4)
  await page.getByRole('treeitem', { name: '自动分镜 · 30秒 · 默认线路（示例）生成中' }).waitFor()
  await chooseInMenu(studio, chapterRow(studio, '第2集：渡口'), '删除分集')
  await shown(page, '本集正在拆分，完成或取消后才能删除。')
  await button(page, '批量删除').click()
  await button(page, '全选').click()
  await shown(page, '已选 4 集')
  await button(page, '取消').click()
  await expect.poll(() => requests(studio, SPLIT).length).toBe(1)
  first.release()
  await shown(page, '批量拆分完成：成功 3 集。')
  await expect.poll(() => storyboards(studio).map(({ chapter }) => chapter)).toEqual(['c2', 'c3', 'c4'])

  // Each storyboard is checked once in the background.
  await expect.poll(() => requests(studio, SPLIT).length).toBe(6)
  await configure(studio, '拆分剧本', 3)
  await shown(page, '所选范围没有要拆分的正文剧本。')
  await button(page, '取消').click()
  expect(requests(studio, SPLIT)).toHaveLength(6)
  const before = storyboards(studio)
  const second = cloud.fault({ taskType: SPLIT, stall: 'body', afterChunks: 2 })
  await configure(studio, '拆分剧本', 3, '跳过剧本和设置都没变的 3 集')
  await page.getByTitle('正在重新生成').waitFor()
  await expect.poll(() => requests(studio, SPLIT).length).toBe(7)
  await chooseInMenu(studio, page.getByRole('treeitem', { name: /自动分镜/ }).first(), '重命名')
  await shown(page, '这个拆分稿正在重新生成，完成或取消后才能修改名称或删除。')
  await button(page, '停止 批量拆分剧本').click()
  await shown(page, '批量拆分已取消：已完整完成 0 集；各集最后成功检查点均已保留。')
  second.release()
  expect(requests(studio, SPLIT)).toHaveLength(7)
  expect(storyboards(studio).slice(0, 3)).toEqual(before)
  expect(studio.pageErrors).toEqual([])
})

test('a batch orders what its dialog names: nothing that stands, unless the settings are meant for it', async () => {
  const visualStyleProfile = createBuiltInVisualStyleProfile('female-3d')
  const workspace = aPayload({ chapters: episodes(6), visualStyleProfile }, { projects: [aDrama()] })
  const studio = await openStudio({ workspace })
  const { page, cloud } = studio
  /** Each storyboard is checked once in the background. */
  async function split(from: string, count: number, wish: string, orders: number, named = ''): Promise<void> {
    const before = requests(studio, SPLIT).length
    await openChapter(studio, from)
    await button(page, '拆分剧本').click()
    await field(page, '连续集数').fill(String(count))
    await field(page, '补充要求').fill(wish)
    if (named) await shows(page, named)
    // The same words may still be showing from the time before.
    await page.getByText('所选范围没有要拆分的正文剧本。').first().waitFor({ state: 'hidden' })
    await button(page, '开始拆分').click()
    if (orders === 0) await shown(page, '所选范围没有要拆分的正文剧本。')
    if (orders === 0) await button(page, '取消').click()
    await expect.poll(() => requests(studio, SPLIT).length - before).toBe(orders)
    await button(page, '停止 批量拆分剧本').waitFor({ state: 'hidden' })
  }
  await split('c1', 3, '多用特写', 6)
  await split('c4', 1, '', 2)
  await split('c1', 6, '', 4, '跳过剧本没变、设置不同的 3 集：“第1集：渡口”至“第3集：渡口”')
  await split('c1', 6, '少用旁白', 12)

  const stall = cloud.fault({ taskType: SPLIT, stall: 'body', afterChunks: 2 })
  await button(page, '拆分剧本').click()
  await field(page, '连续集数').fill('6')
  await field(page, '补充要求').fill('多用远景')
  await button(page, '开始拆分').click()
  await expect.poll(() => requests(studio, SPLIT).length).toBe(25)
  await button(page, '停止 批量拆分剧本').click()
  await page.getByText(/^批量拆分已取消/).waitFor()
  stall.release()
  await split('c1', 6, '少用旁白', 0, '跳过剧本和设置都没变的 6 集')

  const style = JSON.stringify(createBuiltInVisualStyleProfile('nichuan'))
  await page.evaluate(`${APP_STORE}.updateVisualStyleProfile(${style})`)
  await split('c1', 2, '少用旁白', 0, '画布上的卡片会自动按现在的画风，不用为此重新拆分。')
  expect(studio.pageErrors).toEqual([])
})

test('a director script takes up the new ending of the episode before, and locks the text meanwhile', async () => {
  const studio = await openDrama()
  const { page, cloud } = studio
  await openChapter(studio, 'c3')
  const old = [storedBody(studio, 'c3'), storedBody(studio, 'c4')]
  // The first begins by loading its skill, whose text it has; the second answers at once. A cut-off reply is continued a few times before it counts as cut off.
  cloud.queueReply(
    DIRECTOR,
    {},
    '导演第三集\n△铁门在身后合上，三排空货架的影子一格一格倒在水泥地上，手电灭了。',
    '导演第四集△她把第四把钥匙按在门上，门后没有声音，只有江水一下一下拍着船底。',
    {},
  )
  cloud.queueReply(DIRECTOR, ...Array.from({ length: 9 }, () => ({ text: '写了一半', cutOff: true })))
  const stall = cloud.fault({ taskType: DIRECTOR, stall: 'headers' })
  await configure(studio, '导演剧本', 2)
  await shows(page, '正在转化为导演剧本，正文暂为只读')
  expect(await manuscript(studio).getAttribute('contenteditable')).toBe('false')
  await page.getByRole('tab', { name: '资产', exact: true }).click()
  expect(await button(page, '管理本集资产').isDisabled()).toBe(true)
  stall.release()
  await shown(page, '导演剧本转化完成：成功 2 集，失败 0 集，跳过 0 集。')
  await expectText(studio, '导演第三集△铁门在身后合上，三排空货架的影子一格一格倒在水泥地上，手电灭了。')
  expect(requests(studio, DIRECTOR).at(-1)?.prompt).toContain(
    '导演第三集\n△铁门在身后合上，三排空货架的影子一格一格倒在水泥地上，手电灭了。',
  )
  expect([storedBody(studio, 'c4'), versionsOf(studio, 'c3'), versionsOf(studio, 'c4')]).toEqual([
    '<p>导演第四集△她把第四把钥匙按在门上，门后没有声音，只有江水一下一下拍着船底。</p>',
    [old[0]],
    [old[1]],
  ])

  // A batch that was stopped need not pay for them again.
  await button(page, '导演剧本').click()
  await field(page, '连续集数').fill('3')
  await shows(page, '跳过已转成导演剧本的 2 集：“第3集：渡口”、“第4集：渡口”')
  await page.getByText('只做本集').click()
  await button(page, '开始转化').click()
  await shown(page, '导演剧本没有写完，正文没有改动，请重试。')
  await expectText(studio, '导演第三集△铁门在身后合上，三排空货架的影子一格一格倒在水泥地上，手电灭了。')
  expect(studio.pageErrors).toEqual([])
})

test('the screenplay workflow waits at its gate; a pause there changes no text and makes no document', async () => {
  const studio = await openDrama()
  const { page } = studio
  await openChapter(studio, 'c1')
  const old = storedBody(studio, 'c1')
  async function start(mode: string) {
    await button(page, '拆分剧本').click()
    await page.getByText(mode, { exact: true }).click()
    await button(page, '开始拆分').click()
  }
  await start('先审后拆')
  await button(page, '到此为止').click()
  await shows(page, '剧本流程 · 精细分镜：已跳过')
  expect([storedBody(studio, 'c1'), storyboards(studio)]).toEqual([old, []])

  await start('剧本全流程')
  await page.getByRole('region', { name: '候选剧本' }).locator('pre:not(:empty)').waitFor()
  await button(page, '两份报告').click()
  await shown(page, '【剧本全流程 · 人工 Gate】')
  await shown(page, '【剧本全流程 · 候选剧本】')
  await page.goBack()
  await page.getByRole('button', { name: '查看剧本全流程' }).click()
  await button(page, '进入精细分镜').click()
  await shown(page, '剧本全流程完成：精细分镜稿已列在本集下方。')
  expect(storedBody(studio, 'c1')).toBe(old)
  expect(studio.pageErrors).toEqual([])
})
