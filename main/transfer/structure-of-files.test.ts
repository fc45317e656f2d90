// What an author brings keeps its order: no unit is told what belongs to others.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parseEpisodeOutlineDocument } from '@shared/reference-library/episode-outline'
import { inferReferenceRoute } from '@shared/reference-library/route'
import { afterAll, describe, expect, test } from 'vitest'
import { previewChapterText, previewOutlineText } from './previews'

const folder = mkdtempSync(join(tmpdir(), 'structure-'))
afterAll(() => rmSync(folder, { recursive: true }))

async function outline(text: string, projectKind: 'novel' | 'short-drama' = 'short-drama') {
  const path = join(folder, '大纲.txt')
  writeFileSync(path, text)
  const { payload } = await previewOutlineText(path, { projectKind, projectTitle: '' })
  return payload.outlineVolumes.map(({ id, title, summary }) => ({
    title,
    summary,
    items: payload.outlineItems.flatMap((item) => (item.volumeId === id ? `${item.title}|${item.summary}` : [])),
  }))
}

async function manuscript(text: string, projectKind: 'novel' | 'short-drama' = 'novel') {
  const path = join(folder, '正文.txt')
  writeFileSync(path, text)
  const { payload } = await previewChapterText(path, { projectKind, projectTitle: '' })
  const titles = new Map(payload.outlineVolumes.map(({ id, title }) => [id, title]))
  return payload.chapters.map(({ volumeId, title, content }) => [titles.get(volumeId) ?? '', title, content])
}

const staged = (first: string, second: string) =>
  `${first}\n苏念被退婚。\n\n第1集：退婚\n她撕了婚书。\n第2集：领证\n两人领证。\n\n${second}\n顾沉的身份曝光。\n\n第3集：年会\n他坐在主位。\n第4集：出走\n她走了。`

describe('an outline', () => {
  test.each([
    ['第一阶段：退婚（第1-2集）', '第二阶段：掉马（第3-4集）'],
    ['第一幕 退婚', '第二幕 掉马'],
    ['第一部分：退婚', '第二部分：掉马'],
    ['第1-2集：退婚', '第3-4集：掉马'],
    ['阶段一：退婚', '阶段二：掉马'],
    ['上篇 退婚', '下篇 掉马'],
    ['## 退婚篇', '## 掉马篇'],
    ['一、退婚（1-2集）', '二、掉马（3-4集）'],
    ['一、退婚', '二、掉马'],
    ['Act 1: The Deal', 'Act 2: The Mask Slips Off'],
  ])('has %s and %s as groups', async (first, second) => {
    const volumes = await outline(staged(first, second))
    expect(volumes.map(({ items }) => items)).toEqual([
      ['第1集：退婚|她撕了婚书。', '第2集：领证|两人领证。'],
      ['第3集：年会|他坐在主位。', '第4集：出走|她走了。'],
    ])
    expect(volumes.map(({ summary }) => summary)).toEqual(['苏念被退婚。', '顾沉的身份曝光。'])
  })

  test('has a group whose plot stands on the same line, with a figure in it', async () => {
    const volumes = await outline(staged('第一阶段：她当着300名宾客的面把那纸婚书撕成两半', '第二阶段：掉马'))
    expect(volumes.map(({ title }) => title)).toEqual(['第一阶段', '第二阶段：掉马'])
  })

  test('tells an episode once, also below a table of contents and above notes on it', async () => {
    const [volume, ...others] = await outline(
      '目录\n第1集：退婚\n第2集：领证\n\n一、分集大纲\n第1集：退婚\n她撕了婚书。\n第2集：领证\n两人领证。\n\n二、付费点\n第2集：助理喊出顾总\n\n三、预算\n每集三万元。',
    )
    expect(others).toEqual([])
    expect(volume?.items).toEqual(['第1集：退婚|她撕了婚书。', '第2集：领证|两人领证。'])
    expect(volume?.summary).toContain('二、付费点\n第2集：助理喊出顾总\n\n三、预算\n每集三万元。')
    const [listed] = await outline('第1集：退婚\n她走了。\n第2集：领证\n两人领证。\n付费点\n第1集：离场\n第2集：验钞')
    expect(listed?.items).toEqual(['第1集：退婚|她走了。', '第2集：领证|两人领证。\n付费点\n第1集：离场\n第2集：验钞'])
  })

  test.each([
    ['一、剧情速览\n第1集：她走了。\n第2集：他来了。\n二、分集大纲', '她走了。\n', '他来了。\n二、分集大纲\n'],
    ['第1集 她走了。\n第2集 他来了。\n', '她走了。\n', '他来了。\n'],
    ['第1集：退婚：离场\n第2集：领证：掉马', '退婚：离场\n', '领证：掉马\n'],
    ['## 速览\n### 第1集\n她走了。\n### 第2集\n他来了。\n## 分集', '她走了。\n', '他来了。\n## 分集\n'],
    ['## 分集目录\n- 第1集：退婚\n- 第2集：领证\n## 分集详情', '', ''],
  ])('tells an episode once, with all of its plots: %s', async (overview, first, second) => {
    const text = `${overview}\n第一阶段：相识\n### 第1集：退婚\n她撕了婚书。\n第二阶段：相知\n### 第2集：领证\n两人领证。`
    expect((await outline(text)).map(({ title, items }) => [title, ...items])).toEqual([
      ['第一阶段：相识', `第1集：退婚|${first}她撕了婚书。`],
      ['第二阶段：相知', `第2集：领证|${second}两人领证。`],
    ])
    const stored = parseEpisodeOutlineDocument(text).map(({ content }) => content)
    expect(stored).toEqual([expect.stringContaining('她撕了婚书。'), expect.stringContaining('两人领证。')])
  })

  test.each([
    [
      'two episodes of one number',
      '第2集 他\n来了。\n第1集 雨\n停了。\n第4集 船\n来了。',
      ['来了。', '停了。', '来了。'],
    ],
    ['a line that tells an earlier one again', '第2集 他\n来了。\n第1集：起立\n第3集 雨\n停了。', ['来了。', '停了。']],
    ['a line that each has', '人物关系\n甲\n第2集 他\n人物关系\n乙', ['人物关系\n乙']],
    [
      'notes in Markdown',
      '第2集 他\n来了。\n## 付费点\n他跪下。\n第3集 雨\n停了。',
      ['来了。\n## 付费点\n他跪下。', '停了。'],
    ],
  ])('leaves %s where they stand', async (_, text, plots) => {
    const [volume, ...others] = await outline(`## 分集大纲\n第1集 她\n${text}`)
    expect(others).toEqual([])
    expect(volume?.items.slice(1).map((item) => item.split('|')[1])).toEqual(plots)
  })

  test('of ranges is a plan of groups, and a range among single episodes an item of its own', async () => {
    const groups = await outline('1-5集：苏念被退婚，嫁给修车工。\n6-10集：婆婆上门，顾沉暗中摆平。')
    expect(groups).toMatchObject([
      { summary: '苏念被退婚，嫁给修车工。', items: [] },
      { summary: '婆婆上门，顾沉暗中摆平。', items: [] },
    ])
    const [mixed] = await outline('第1集：退婚\n她走了。\n第2-4集：同居\n婆婆上门。\n第5集：掉马\n他来了。')
    expect(mixed?.items).toEqual(['第1集：退婚|她走了。', '第2集：同居（第2-4集）|婆婆上门。', '第5集：掉马|他来了。'])
  })

  test.each([
    '第一阶段：退婚（第1-20集）\n1. 她撕了婚书。\n2. 两人领证。\n第二阶段：掉马（第21-50集）\n1. 他坐在主位。',
    '一、退婚（1-20集）\n她撕了婚书。第5集领证。\n二、掉马（21-50集）\n他坐在主位。',
    '| 阶段 | 集数 | 剧情 |\n|---|---|---|\n| 退婚 | 1-20集 | 她撕了婚书。 |\n| 掉马 | 21-50集 | 他坐在主位。 |',
  ])('of stages alone is still to be planned: %s', async (text) => {
    expect(await outline(text)).toEqual([
      { title: expect.stringContaining('1-20集'), summary: expect.stringContaining('她撕了婚书。'), items: [] },
      { title: expect.stringContaining('21-50集'), summary: expect.stringContaining('他坐在主位。'), items: [] },
    ])
  })

  test.each([
    '**EP1｜退婚**\n她撕了婚书，当众离场。\n**EP2｜领证**\n两人领证。',
    '第1集·退婚\n她撕了婚书，当众离场。\n第2集·领证\n两人领证。',
    '1. **第1集：退婚** - 她撕了婚书，当众离场。\n2. **第2集：领证** - 两人领证。',
  ])('parts the names of episodes from their numbers and plots: %s', async (text) => {
    const [volume] = await outline(text)
    expect(volume?.items).toEqual(['第1集：退婚|她撕了婚书，当众离场。', '第2集：领证|两人领证。'])
  })

  test('may have a table of its stages above episodes in brackets', async () => {
    const table = '| 阶段 | 集数 |\n|---|---|\n| 退婚 | 1-2集 |\n| 掉马 | 3-4集 |'
    const [volume] = await outline(`${table}\n#### 【第1集】退婚\n她撕了婚书。\n#### 【第2集】领证\n两人领证。`)
    expect(volume?.items).toEqual(['第1集：退婚|她撕了婚书。', '第2集：领证|两人领证。'])
  })

  test('may name its stages before it tells all episodes', async () => {
    const overview = '第一阶段（1-2集）：退婚\n第二阶段（3-4集）：掉马'
    const [volume, ...others] = await outline(`${overview}\n${staged('', '').trim()}`)
    expect([volume?.items.length, others]).toEqual([4, []])
  })

  test('may be volumes alone, and keeps notes on its chapters together', async () => {
    expect(await outline('第一卷 渡口\n她回到渡口。\n第二卷 上京\n她进京告状。', 'novel')).toEqual([
      { title: '第一卷 渡口', summary: '她回到渡口。', items: [] },
      { title: '第二卷 上京', summary: '她进京告状。', items: [] },
    ])
    const told =
      '## 第一卷：渡口\n### 第1章 来信\n甲\n### 第2章 渡口\n乙\n## 第二卷：长明（第3-9章，待细化）\n上京。\n## 伏笔\n- 第1章怀表\n第一卷：半本账'
    expect(await outline(told, 'novel')).toMatchObject([
      { items: ['第1章：来信|甲', '第2章：渡口|乙'] },
      { title: '第二卷：长明（第3-9章，待细化）', summary: '上京。', items: [] },
    ])
    const twice = '## 速览\n- 第1章：来信\n- 第2章：渡口\n## 分章大纲\n### 第1章 来信\n甲\n### 第2章 渡口\n乙'
    expect((await outline(twice, 'novel')).map(({ items }) => items)).toEqual([['第1章：来信|甲', '第2章：渡口|乙']])
  })

  test('keeps volumes that have no chapters yet, and an epilogue, apart from the last chapter', async () => {
    const volumes = await outline(
      '第一卷 渡口\n第1章 夜航\n她回到渡口。\n尾声\n灯灭了。\n第二卷 上京\n她进京告状。\n第三卷 归来\n她回乡。',
      'novel',
    )
    expect(volumes).toMatchObject([
      { title: '第一卷 渡口', items: ['第1章：夜航|她回到渡口。', '尾声|灯灭了。'] },
      { title: '第二卷 上京', summary: '她进京告状。', items: [] },
      { title: '第三卷 归来', summary: '她回乡。', items: [] },
    ])
  })
})

test.each([
  ['第一部 离家', '第二部 归来'],
  ['第一篇', '第二篇'],
  ['上部 离家', '下部 归来'],
  ['第一季', '第二季'],
  ['第一集 离家', '第二集 归来'],
])('a novel has %s and %s as volumes', async (first, second) => {
  expect(await manuscript(`${first}\n第1章 渡口\n雨停了。\n\n${second}\n\n第2章 归途\n船来了。`)).toEqual([
    [first, '第1章：渡口', '雨停了。'],
    [second, '第2章：归途', '船来了。'],
  ])
})

test('a script has ranges of its episodes as volumes', async () => {
  const text = '第1-2集：退婚\n第1集\n走。\n第2集\n好。\n第3-4集：掉马\n第3集\n签。'
  expect((await manuscript(text, 'short-drama')).map(([volume]) => volume)).toEqual([
    '第1-2集：退婚',
    '第1-2集：退婚',
    '第3-4集：掉马',
  ])
})

test('chapters are no volumes where one has a text above its sections', async () => {
  const text = '第一章 渡口\n第一节\n雨停了。\n第二章 雾港\n第一节\n雾大。\n第三章 归途\n船来了。\n第一节\n天亮了。'
  expect((await manuscript(text)).map(([volume]) => volume)).toEqual(['', '', '', '', '', ''])
})

test('days that a story counts are no volumes, nor is the end of one', async () => {
  const text = '第一卷 离家\n第1章 渡口\n第一天\n雨停了。\n第二天\n第2章 归途\n船来了。\n第一卷完\n第3章 上京\n第三天'
  expect(await manuscript(text)).toEqual([
    ['第一卷 离家', '第1章：渡口', '第一天\n雨停了。\n第二天'],
    ['第一卷 离家', '第2章：归途', '船来了。\n第一卷完'],
    ['第一卷 离家', '第3章：上京', '第三天'],
  ])
})

test('what stands between the title of a Markdown file and its first chapter is kept', async () => {
  const story = '雨下了一夜。\n'.repeat(6)
  const [opening] = await manuscript(`# 灯船\n\n${story}\n## 第一章 始\n船来了。`)
  expect(opening?.[2]).toContain('雨下了一夜。')
})

test('the library takes the same outline and knows a script', () => {
  const episodes = parseEpisodeOutlineDocument(`${staged('第一幕', '第二幕')}\n\n第三幕\n第4集：再说一次`)
  expect(episodes[1]?.content).toBe('第2集：领证\n两人领证。')
  expect(episodes[2]?.content).toContain('顾沉的身份曝光。')
  const script = ['一', '二', '三'].map(
    (number, at) => `第${number}集\n${at + 1}-1 沈家客厅 日 内\n沈念：好。\n顾霆：签。`,
  )
  expect(inferReferenceRoute({ sourceText: script.join('\n') }).sourceForm).toBe('screenplay')
})
