import { parseStoryboardVideos } from '@shared/canvas/storyboard-videos'
import { aChapter, aPayload } from '@shared/testing/builders'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { answerQuestion } from './harness/assets'
import { openCanvas } from './harness/canvas'
import { manuscript, openChapter, readyToWrite } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'
import { aDrama } from './harness/review'

const SPLIT = 'short-drama-script-split'
const PLACES = ['仓库', '码头', '船上', '灯塔']
const scene = (place: string, at: number) => [
  `1-${at + 1} ${place} 夜 内`,
  `林晚：${place}里有人。`,
  `顾言：离开${place}。`,
]
/** As the dialog's first choices want it: 30 seconds in ten shots. */
function segment(video: number, words: string): string {
  const shots = Array.from({ length: 10 }, (_, at) => {
    const picture = at === 0 ? `林晚走进第${video}扇门，说：“${words}”` : `林晚看向第${video * 10 + at}盏灯`
    const time = `${at * 3}–${at * 3 + 3}秒`
    return `### 镜头${String(at + 1).padStart(2, '0')}（${time}｜近景）\n- ${time}｜${picture}，灯光从左侧照来`
  })
  return [`## 视频编号 0${video}｜第${video}扇门`, '场景：渡口', '人物：林晚', ...shots, '←衔接至：林晚留在原位'].join(
    '\n',
  )
}
const storyboard = (...segments: string[]) => ['# 自动分镜', ...segments, '## 自检', '- 已核对'].join('\n')
const boardOf = (...scenes: string[][]) => {
  const said = scenes.flat().flatMap((line) => line.split('：')[1] ?? [])
  return storyboard(...said.map((words, at) => segment(at + 1, words)))
}

async function openEpisodes() {
  const chapters = [
    aChapter({ id: 'c1', title: '第1集：夜航', content: '' }),
    aChapter({ id: 'c2', title: '第2集：空白', content: '' }),
  ]
  const studio = await openStudio({ workspace: aPayload({ chapters }, { projects: [aDrama()] }) })
  const { page, cloud } = studio
  const ordered = () => cloud.requestsTo(({ taskType }) => taskType === SPLIT).length
  const clips = (chapterId = 'c1') => {
    const sql = 'SELECT content FROM chapter_parallel_documents WHERE chapter_id = ?'
    const [row] = studio.query<{ content: string }>(sql, chapterId)
    return parseStoryboardVideos(getScriptSplitTextFromEditorContent(row?.content)).videos.map(({ prompt }) => prompt)
  }
  async function writeIn(episode: RegExp, ...lines: string[]): Promise<void> {
    await page.getByRole('treeitem', { name: episode }).click()
    await readyToWrite(studio)
    await manuscript(studio).press('Control+a')
    await page.keyboard.insertText(lines.join('\n'))
    await page.locator('footer').getByText('已保存').waitFor()
  }
  async function split(outcome: string, episodes = 2): Promise<void> {
    await button(page, '拆分剧本').click()
    // The last one has none behind it.
    if (episodes > 0) await field(page, '连续集数').fill(`${episodes}`)
    await page.getByRole('checkbox', { name: '不限，拆完为止' }).check()
    // An earlier run may have ended in the same words.
    await page.getByText(outcome, { exact: true }).first().waitFor({ state: 'hidden' })
    await button(page, '开始拆分').click()
    await shown(page, outcome)
  }
  /** The storyboard of the first episode comes to its canvas, and these of its segments are filmed. */
  async function film(...videos: number[]) {
    const canvas = await openCanvas(studio)
    await button(page, '注入画布').press('Enter')
    const cards = canvas.locator('[data-card]')
    const unmade = () => cards.filter({ hasText: '还没有视频' }).locator('b').allInnerTexts()
    for (const video of videos) {
      await cards
        .filter({ hasText: `视频 ${video} · ` })
        .locator('.open')
        .click()
      await canvas.getByRole('button', { name: '生成', exact: true }).click()
      await expect.poll(unmade).not.toContain(`视频 ${video} · 第${video}扇门`)
      await canvas.getByRole('button', { name: '在文件夹中显示' }).waitFor()
    }
    return { canvas, cards, unmade }
  }
  await openChapter(studio, 'c1')
  return { studio, page, cloud, ordered, clips, writeIn, write: writeIn.bind(undefined, /^第1集/), split, film }
}

test('what is ordered for a filmed episode whose script loses a scene, corrects a speech and gets a scene', async () => {
  const { studio, page, cloud, ordered, clips, write, split } = await openEpisodes()
  const script = PLACES.slice(0, 3).map(scene)
  await write(...script.flat())
  const said = PLACES.slice(0, 3).flatMap((place) => [`${place}里有人。`, `离开${place}。`])
  cloud.queueReply(SPLIT, storyboard(...said.map((words, at) => segment(at + 1, words))))
  await split('批量拆分完成：成功 1 集。')
  await expect.poll(ordered).toBe(2)
  const before = clips()
  expect(before).toHaveLength(6)

  // The second scene is cut, and the last speech is another.
  const shorter = [...script[0]!, script[2]![0]!, script[2]![1]!, '顾言：跳船！']
  await write(...shorter)
  // The first answer goes on without it.
  cloud.queueReply(SPLIT, segment(6, '快走！'))
  await split('批量拆分完成：成功 1 集。')
  await button(page, '拆分剧本').click()
  await page.getByText('只有视频 06 没有跟上').waitFor()
  await button(page, '去重修这几段').click()
  await page.getByText('重修后还缺正文里的这一句：顾言：跳船！').first().waitFor()
  cloud.queueReply(SPLIT, segment(6, '跳船！'))
  await split('批量拆分完成：成功 1 集。')
  await split('所选范围没有要拆分的正文剧本。')
  await button(page, '取消').click()
  expect(ordered()).toBe(4)
  expect(clips().map((prompt, at) => prompt === before[at])).toEqual([true, true, true, true, true, false])

  await button(page, '拆分剧本').click()
  await button(page, '去删去').click()
  await button(page, '一键重修视频 03').and(page.locator(':disabled')).waitFor()
  for (const video of ['03', '04']) {
    await button(page, `定位至视频${video}`).click()
    await button(page, '删去这一段').click()
    await expect.poll(() => clips().length).toBe(video === '03' ? 5 : 4)
  }

  // A new scene takes a new split, in which all that was filmed stands.
  const kept = clips()
  await write(...shorter, ...scene('灯塔', 3))
  const all = [...shorter, ...scene('灯塔', 3)]
    .filter((line) => line.includes('：'))
    .map((line) => line.split('：')[1]!)
  cloud.queueReply(SPLIT, storyboard(...all.map((words, at) => segment(at + 1, words))))
  await split('批量拆分完成：成功 1 集。')
  expect(clips()).toHaveLength(6)
  expect(clips().slice(0, 4)).toEqual(kept)

  // It goes on in the middle of its first scene, whose beginning another episode has taken.
  await write(...[...shorter, ...scene('灯塔', 3)].slice(2))
  await button(page, '拆分剧本').click()
  await button(page, '去删去').waitFor()
  expect(studio.pageErrors).toEqual([])
})

test('a script that returns to what it said has its segment and clip back, and pays for neither', async () => {
  const { studio, page, cloud, ordered, clips, write, split, film } = await openEpisodes()
  const scenes = PLACES.slice(0, 3).map(scene)
  const script = scenes.flat()
  await write(...script)
  cloud.queueReply(SPLIT, boardOf(...scenes))
  await split('批量拆分完成：成功 1 集。')
  await expect.poll(ordered).toBe(2)
  const before = clips()
  const { unmade } = await film(6)
  await write(...script.with(-1, '顾言：跳船！'))
  cloud.queueReply(SPLIT, segment(6, '跳船！'))
  await split('批量拆分完成：成功 1 集。')
  await button(page, '本集制作').press('Enter')
  await expect.poll(unmade).toContain('视频 6 · 第6扇门')

  await write(...script)
  await split('批量拆分完成：成功 1 集。')
  expect([ordered(), clips()]).toEqual([3, before])
  await button(page, '本集制作').press('Enter')
  await expect.poll(unmade).not.toContain('视频 6 · 第6扇门')
  expect(studio.pageErrors).toEqual([])
})

test('a filmed scene that is cut out and pasted into another episode has its clip on the canvas of both', async () => {
  const { studio, page, cloud, clips, write, writeIn, split, film } = await openEpisodes()
  const script = PLACES.slice(0, 3).map(scene)
  await write(...script.flat())
  cloud.queueReply(SPLIT, boardOf(...script))
  await split('批量拆分完成：成功 1 集。')
  const before = clips()
  const { canvas, cards, unmade } = await film(3)
  const release = cloud.videoTasks.hold()
  const cardOf = (video: number) => cards.filter({ hasText: `视频 ${video} · ` })
  await cardOf(5).locator('.open').click()
  await canvas.getByRole('button', { name: '生成', exact: true }).click()
  await expect.poll(() => cloud.videoTasks.billed).toBe(2)
  async function openBoard(episode: RegExp): Promise<void> {
    await page.getByRole('treeitem', { name: episode }).click()
    await readyToWrite(studio)
    await button(page, '本集制作').press('Enter')
  }
  async function move(left: string[][], ...moved: string[][]): Promise<void> {
    await write(...left.flat())
    await writeIn(/^第2集/, ...moved.flat())
    await page.getByRole('treeitem', { name: /^第1集/ }).click()
    cloud.queueReply(SPLIT, boardOf(...moved))
    await split('批量拆分完成：成功 1 集。')
    expect(clips()).toEqual(before)
  }

  await move(script.slice(0, 2), script[2]!)
  expect(clips('c2')).toEqual(before.slice(4))
  await openBoard(/^第2集/)
  await canvas.getByText('这一集还没有卡片').waitFor()
  await button(page, '注入画布').press('Enter')
  await shown(page, '1 个镜头在别的分集拍过或正在拍，已经带过来，不用再生成')
  await cardOf(1).getByText('正在生成').waitFor()
  release()
  await expect.poll(unmade).toEqual(['视频 2 · 第6扇门'])

  // Another one follows, and this time the canvas has its cards already.
  await move(script.slice(0, 1), script[2]!, script[1]!)
  expect(clips('c2')).toEqual([...before.slice(4), ...before.slice(2, 4)])
  await openBoard(/^第2集/)
  await expect.poll(unmade).toEqual(['视频 2 · 第6扇门', '视频 4 · 第4扇门'])
  expect(await cards.count()).toBe(4)
  await openBoard(/^第1集/)
  await expect.poll(unmade).toEqual([1, 2, 4, 6].map((video) => `视频 ${video} · 第${video}扇门`))
  expect(cloud.videoTasks.billed).toBe(2)

  // What is filmed in the former place later on is found before the new one orders it.
  const generate = canvas.getByRole('button', { name: '生成', exact: true })
  await cardOf(6).locator('.open').click()
  await generate.click()
  await expect.poll(unmade).toEqual([1, 2, 4].map((video) => `视频 ${video} · 第${video}扇门`))
  await openBoard(/^第2集/)
  await expect.poll(unmade).toEqual(['视频 2 · 第6扇门', '视频 4 · 第4扇门'])
  await cardOf(2).locator('.open').click()
  await generate.click()
  await canvas.getByText('这个镜头刚刚有变化，还没有开始生成。').waitFor()
  expect(await unmade()).toEqual(['视频 4 · 第4扇门'])
  expect(cloud.videoTasks.billed).toBe(3)
  // Another take is in both places.
  await generate.click()
  await canvas.getByRole('button', { name: '第 2 次结果' }).waitFor()
  await openBoard(/^第1集/)
  await cardOf(6).locator('.open').click()
  await canvas.getByRole('button', { name: '第 2 次结果' }).waitFor()
  expect(studio.pageErrors).toEqual([])
})

test('a filmed scene is paid for once, though its former episode was split anew, shortened or deleted before', async () => {
  const { studio, page, cloud, clips, write, writeIn, split, film } = await openEpisodes()
  const script = PLACES.map(scene)
  await write(...script.flat())
  cloud.queueReply(SPLIT, boardOf(...script))
  await split('批量拆分完成：成功 1 集。')
  const before = clips()
  const { unmade } = await film(3, 5, 7)
  const openEpisode = async (episode: RegExp) => {
    await page.getByRole('treeitem', { name: episode }).click()
    await readyToWrite(studio)
  }
  async function splitSecond(...scenes: string[][]): Promise<void> {
    await openEpisode(/^第2集/)
    cloud.queueReply(SPLIT, boardOf(...scenes))
    await split('分镜已生成，正在后台轻量软校验（可直接查看或编辑）', 0)
  }

  // The last scene goes to the next episode without its head, and the first gets another opening.
  const present = [scene('塔顶', 3), ...script.slice(0, 3)]
  const headless = script[3]!.slice(1)
  await writeIn(/^第2集/, ...headless)
  await write(...present.flat())
  cloud.queueReply(SPLIT, boardOf(...present))
  await split('批量拆分完成：成功 1 集。', 1)
  expect(clips().slice(2)).toEqual(before.slice(0, 6))
  await splitSecond(script[3]!)
  expect(clips('c2')).toEqual(before.slice(6))

  await writeIn(/^第2集/, ...headless, ...script[2]!)
  await write(...present.slice(0, 3).flat())
  await button(page, '拆分剧本').click()
  await button(page, '去删去').click()
  for (const video of ['07', '08']) {
    await button(page, `定位至视频${video}`).click()
    await button(page, '删去这一段').click()
    await expect.poll(() => clips().length).toBe(video === '07' ? 7 : 6)
  }
  await splitSecond(script[3]!, script[2]!)
  expect(clips('c2')).toEqual([...before.slice(6), ...before.slice(4, 6)])

  const joined = [script[0]!, script[1]!, script[3]!, script[2]!]
  await writeIn(/^第2集/, ...joined.flat())
  await page.getByRole('treeitem', { name: /^第1集/ }).click({ button: 'right' })
  await page.locator('.n-dropdown-option').getByText('删除分集').click()
  await answerQuestion(page, '确认删除')
  await splitSecond(...joined)
  expect(clips('c2')).toEqual([...before.slice(0, 4), ...before.slice(6), ...before.slice(4, 6)])

  await button(page, '注入画布').press('Enter')
  await shown(page, '3 个镜头在别的分集拍过或正在拍，已经带过来，不用再生成')
  await expect.poll(unmade).toEqual([1, 2, 4, 6, 8].map((video) => expect.stringContaining(`视频 ${video} · `)))
  expect(studio.pageErrors).toEqual([])
})
