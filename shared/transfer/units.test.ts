import type { ProjectKind } from '@shared/projects/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { expect, test } from 'vitest'
import { buildBookExportText } from './book-text'
import { conflictUnder, findLabelledConflict, parseOutlineUnits, readOutline } from './outline-units'
import { buildOutlineTextImportPayload } from './payloads'
import { parseTextUnits } from './units'

test.each<[string, ProjectKind, string, Record<string, string>]>([
  [
    'volumes and numerals as written',
    'novel',
    '第一卷 风起\n第 十二 章 少年\n甲\n**第13回：出山**\n乙',
    { '第十二章：少年': '甲', '第13回：出山': '乙' },
  ],
  [
    'marks that nobody sees',
    'novel',
    '\u200b第一章 夜\u00ad航\n\u200b甲\n第二章 归\u200b\n林\u200b晚\x1a',
    { '第一章：夜航': '甲', '第二章：归': '林晚' },
  ],
  ['a title page', 'novel', '《灯船》\n作者：林晚\n\n第一章 始\n甲', { '第一章：始': '甲' }],
  ['a title page with its title twice', 'novel', '灯船\n作者：林晚\n灯船\n第一章 始\n甲', { '第一章：始': '甲' }],
  [
    'a title page without marks',
    'novel',
    '灯船（精校）\n作者：林晚\n渡口文学城首发\n第一章 始\n甲',
    { '第一章：始': '甲' },
  ],
  [
    'a title page in English',
    'short-drama',
    "CLARA'S LETTER\n\nWritten by\n\nNora Fitch\n\nEpisode 1\n甲",
    { 第1集: '甲' },
  ],
  ['a title page of a script', 'short-drama', '短剧《灯船》全80集\n\n第1集 始\n甲', { '第1集：始': '甲' }],
  ['a title alone, which its file bears', 'short-drama', '灯船 终稿\n\n第1集 始\n甲', { '第1集：始': '甲' }],
  [
    'words above the first chapter',
    'novel',
    '献给母亲\n\n第1章 始\n甲',
    { '序章：导入前置正文': '献给母亲', '第1章：始': '甲' },
  ],
  [
    'a circle as a numeral',
    'novel',
    '第九十九章 归航\n甲\n第一○○章 夜雨\n乙',
    { '第九十九章：归航': '甲', '第一○○章：夜雨': '乙' },
  ],
  [
    'traditional characters',
    'novel',
    '序\n丁\n第一話 相遇\n甲\n第兩百節 重逢\n乙\n尾聲\n丙',
    { 序: '丁', '第一話：相遇': '甲', '第兩百節：重逢': '乙', 尾聲: '丙' },
  ],
  [
    'a poem with a preface, and a volume with one',
    'novel',
    '目录\n序\n第一章 始\n第二章 承\n序\n丁\n第一章 始\n甲\n序\n春江潮水\n第二卷 归航\n序 重来\n丙\n第二章 承\n乙',
    { 序: '丁', '第一章：始': '甲\n序\n春江潮水', '序 重来': '丙', '第二章：承': '乙' },
  ],
  [
    'text on the heading line',
    'short-drama',
    '第1集 他推门而入。屋里漆黑。\n第2集 他走了。\n乙',
    { 第1集: '他推门而入。屋里漆黑。', '第2集：他走了。': '乙' },
  ],
  [
    'a synopsis and English episodes',
    'short-drama',
    '# 剧名\n梗概\nEpisode 0 Pilot\n甲',
    { '第1集：导入前置正文': '# 剧名\n梗概', '第1集：Pilot': '甲' },
  ],
  [
    'a named prelude and a table of contents',
    'novel',
    '楔子：雨夜\n甲\n乙\n第一章 始\n第一卷\n第一章 始\n丙',
    { '楔子：雨夜': '甲\n乙', '第一章：始': '丙' },
  ],
  [
    'a title page, and chapters that have names',
    'novel',
    '《雾港》\n序章\n甲\n第一章 始\n她翻到后记。\n第二卷 归航\n卷首语\n楔子\n乙\n第二章 末\n丙\n间章 船娘\n己\n## 大结局\n丁\n番外一 旧灯\n戊',
    {
      序章: '甲',
      '第一章：始': '她翻到后记。',
      楔子: '卷首语\n乙',
      '第二章：末': '丙',
      '间章 船娘': '己',
      大结局: '丁',
      '番外一 旧灯': '戊',
    },
  ],
  [
    'a blank line between all paragraphs but two',
    'novel',
    `第1章\n${'甲\n\n'.repeat(5)}乙\n丙\n\n\n丁`,
    { 第1章: `${'甲\n'.repeat(5)}乙\n丙\n\n丁` },
  ],
  [
    'scene headings inside an episode',
    'short-drama',
    '## 第1集\n### 场景一\n#### 内景\n甲\n## 下半季\n---\n## 第2集\n乙',
    { 第1集: '### 场景一\n#### 内景\n甲', 第2集: '乙' },
  ],
  [
    'text under a volume heading',
    'novel',
    '第1章\n甲\n第二卷 云涌\n卷首语\n第2章\n乙\n第三卷\n待续',
    { 第1章: '甲', 第2章: '卷首语\n乙\n第三卷\n待续' },
  ],
  [
    'sentences that look like headings',
    'novel',
    '第1章\n第三回合，他赢了。\n卷一床铺盖就走了。',
    { 第1章: '第三回合，他赢了。\n卷一床铺盖就走了。' },
  ],
  [
    'last words without a mark, which look like a volume',
    'novel',
    '第1章\n第一卷写完了\n第2章\n第一卷 写完了，谢谢大家\n第二卷 天亮了\n第3章\n甲',
    { 第1章: '第一卷写完了', 第2章: '第一卷 写完了，谢谢大家', 第3章: '甲' },
  ],
  [
    'last words on a volume',
    'novel',
    '第2章 承\n雨停了。\n第一卷 完\n写了三个月。\n第二卷 归航\n第3章 转\n甲\n第二卷（完）',
    { '第2章：承': '雨停了。\n第一卷 完\n写了三个月。', '第3章：转': '甲\n第二卷（完）' },
  ],
  ['brackets', 'novel', '【第1章】夜航\n甲\n【第2章 靠岸】\n乙', { '第1章：夜航': '甲', '第2章：靠岸': '乙' }],
  [
    'exclamations',
    'novel',
    '第1章 快跑！他来了！\n甲\n第2章震惊！全场沸腾\n乙\n第3章 “你是谁？”（二更）\n丙\n第一回中他赢过．\n第二回输了！他笑了。',
    {
      '第1章：快跑！他来了！': '甲',
      '第2章：震惊！全场沸腾': '乙',
      '第3章：“你是谁？”（二更）': '丙\n第一回中他赢过．\n第二回输了！他笑了。',
    },
  ],
  [
    'stages of which its story speaks',
    'novel',
    '第1章 荒岛\n甲\n【第一阶段：存活】\n第2章 存活\n乙\n第二部\n第3章 离岛\n丙',
    { '第1章：荒岛': '甲\n【第一阶段：存活】', '第2章：存活': '乙\n第二部', '第3章：离岛': '丙' },
  ],
  [
    'last words on a chapter, and names with blanks or in parts',
    'novel',
    '楔　子\n甲\n正文\n第一章 始\n乙\n第一章 完\n第二章 完\n丙\n番外（一）\n丁\n尾　声\n戊',
    { '楔　子': '甲', '第一章：始': '乙\n第一章 完', '第二章：完': '丙', '番外（一）': '丁', '尾　声': '戊' },
  ],
  [
    'indents, gaps and scene breaks',
    'novel',
    '第1章\r\n\r\n　　甲\r\n\r\n\r\n　　乙\r\n\r\n***\r\n\r\n丙\r\n\r\n———',
    { 第1章: '甲\n\n乙\n***\n丙' },
  ],
  [
    'titles of every build',
    'novel',
    '# 书名\n第3章 你是谁？\n甲\n第一回　甄士隐梦幻识通灵　贾雨村风尘怀闺秀\n乙\n第12章重逢\n丙\n第13章你是谁？\n第二卷 潮落 第6章 铜铃\n丁',
    {
      '第3章：你是谁？': '甲',
      '第一回：甄士隐梦幻识通灵　贾雨村风尘怀闺秀': '乙',
      '第12章：重逢': '丙',
      '第13章：你是谁？': '',
      '第6章：铜铃': '丁',
    },
  ],
  [
    'the same words before every heading',
    'novel',
    '正文 第一回 起\n他翻到第三回\n正文 第二回 承\n乙',
    { '第一回：起': '他翻到第三回', '第二回：承': '乙' },
  ],
  [
    'contents with page numbers',
    'novel',
    '第1章 起 …… 1\n第2章 承 12\n第1章 起\n甲\n第2章 承\n乙',
    { '第1章：起': '甲', '第2章：承': '乙' },
  ],
  [
    'contents before a foreword, and a chapter that only they name',
    'novel',
    '《灯船》\n目录\n序章\n第1章 起\n第2章 承\n第3章 转\n\n作者的话：写给渡口。\n序章\n甲\n第1章 起\n乙\n第2章 承\n丙',
    {
      '序章：导入前置正文': '《灯船》\n作者的话：写给渡口。',
      序章: '甲',
      '第1章：起': '乙',
      '第2章：承': '丙',
      '第3章：转': '',
    },
  ],
  [
    'empty chapters, and numbers that begin anew in the next volume',
    'novel',
    '第一卷 起风\n第1章\n第2章\n第3章\n甲\n第二卷 归海\n第1章\n乙',
    { 第2章: '', 第3章: '甲', 第1章: '乙' },
  ],
  [
    'a synopsis above a table that has several rows for an episode',
    'short-drama',
    '她回到渡口。\n\n集数\t标题\t人物\t台词\n第1集\t退婚\t林晚\t走。\n第1集\t退婚\t沈砚\t好。\n\t\t林晚\t再见。\n第2集\t归来\t林晚\t你来了。',
    {
      '第1集：导入前置正文': '她回到渡口。',
      '第1集：退婚': '林晚\n走。\n沈砚\n好。\n林晚\n再见。',
      '第2集：归来': '林晚\n你来了。',
    },
  ],
  [
    'a Markdown table, and one that is none of episodes',
    'short-drama',
    '| 集数 | 台词 |\n|--|--|\n| 第1集 | 林晚：走。<br>沈砚：好。 |\n| 第2集 | |\n\n人物\t介绍\n林晚\t船娘',
    { 第1集: '林晚：走。\n沈砚：好。', 第2集: '人物\t介绍\n林晚\t船娘' },
  ],
  [
    'a cast and a plan that counts its plots above the first episode',
    'short-drama',
    '人物\t介绍\n林晚\t船娘\n\n集数\t剧情\n1\t她走了。\n\n第1集\n林晚：走。',
    { '第1集：导入前置正文': '人物\t介绍\n林晚\t船娘\n\n集数\t剧情\n1\t她走了。', 第1集: '林晚：走。' },
  ],
  [
    'a table that counts its episodes',
    'short-drama',
    '集数\t台词\n1\t林晚：走。\n2\t沈砚：好。',
    { 第1集: '林晚：走。', 第2集: '沈砚：好。' },
  ],
  [
    'a table that counts something else',
    'novel',
    '回合\t伤害\n1\t十点\n2\t二十点',
    { '第1章：导入正文': '回合\t伤害\n1\t十点\n2\t二十点' },
  ],
  [
    'contents in a table',
    'novel',
    '章节\t标题\t页码\n第1章\t起\t1\n第2章\t承\t12\n\n第1章 起\n甲\n第2章 承\n乙',
    { '第1章：起': '甲', '第2章：承': '乙' },
  ],
  ['closed Markdown headings', 'novel', '## 第1章 雨夜 ##\n甲\n## 尾声 ##\n乙', { '第1章：雨夜': '甲', 尾声: '乙' }],
  ['a line of endless marks', 'novel', `${'- '.repeat(5_000_000)}\n第1章\n甲`, { 第1章: '甲' }],
  ['no heading', 'novel', 'Episode 1\n第一卷\n甲', { '第1章：导入正文': 'Episode 1\n第一卷\n甲' }],
  ['a blank file', 'novel', '\ufeff \n', {}],
])('a manuscript with %s', (_, kind, text, expected) => {
  const units = parseTextUnits(text, kind, '《灯船》终稿.txt')
  expect(units.map(({ title, content }) => [title, content])).toEqual(Object.entries(expected))
})

const PROSE_LIKE_HEADINGS = [
  '第四回中既将薛家母子……',
  '第四回中既将薛家母子在荣府内寄居等事略已表明，此回则暂不能写矣。',
  '第三回，他终于赢了。',
  '第一回见到她，是在雨里。她没有打伞。',
  '卷三尺白布裹住伤口，……',
  '第一卷写完了，谢谢大家～',
  '第二组：我们赢了！',
  '第一卷第三章写得不好。',
]

test.each(['novel', 'short-drama'] as const)('prose that opens like a heading stays where it is, in a %s', (kind) => {
  let seed = 20261226
  const below = (bound: number) => (seed = (seed * 48271) % 2147483647) % bound
  const chapters = Array.from({ length: 60 }, (_, index) => {
    const lines = Array.from({ length: 1 + below(4) }, () => PROSE_LIKE_HEADINGS[below(9)] ?? '灯船没有来。')
    return { title: `第${index + 1}回：夜航`, content: lines.join('\n') }
  })
  expect(parseTextUnits(chapters.map(({ title, content }) => `${title}\n${content}`).join('\n'), kind)).toEqual(
    chapters,
  )
})

test('an exported book is read back as it was, whatever its titles and first words', () => {
  const chapters = [
    { title: '雨夜', content: `第二章写完了。\n${'-'.repeat(48)}\n\u3000他走了。\n\n***\n## 附记\n<系统> & 他` },
    { title: '第2章 来了！又走了', content: '' },
    { title: '番外', content: '卷二 是另一本书' },
  ]
  const stored = chapters.map(({ title, content }, index) => ({
    title,
    content: serializePlainTextToHtml(content),
    volumeId: `v${index % 2}`,
  }))
  const text = buildBookExportText({
    projectTitle: '灯船',
    projectKind: 'novel',
    version: 'original',
    volumes: [],
    // What the team has deleted is no part of the book.
    chapters: [...stored, { title: '第4章（冲突副本）', content: '<p>删掉的</p>', volumeId: 'v1' }],
  })
  expect(parseTextUnits(`${text}\n第4章 后补\n甲`, 'novel')).toMatchObject([
    ...chapters,
    { title: '第4章：后补', content: '甲' },
  ])
  const edited = text.replace('（暂无正文内容）', '　　甲\n乙，后补。\n　　丙')
  expect(parseTextUnits(edited, 'novel')).toMatchObject([{}, { content: '甲\n乙，后补。\n丙' }, {}])
  // Who sets a chapter between others copies no row of dashes, on whichever side of it he stands.
  const added = ['第3章：插章\n　　丁。\n　　戊。\n　　第4章 归航', '第4章：爹，我回来了\n\n　　己。\n　　庚。']
  const longer = edited.replace('　　丙', `　　丙\n\n${added.join('\n\n')}`)
  expect(parseTextUnits(longer, 'novel').map(({ title }) => title)).toEqual([
    ...['雨夜', '第2章 来了！又走了', '第3章：插章', '第4章：爹，我回来了', '番外'],
  ])
  // Older releases wrote no indents, so these are the author's.
  const older = `# 灯船\n版本：原版\n\n第1章\n\n　　甲\n乙\n\n${'-'.repeat(48)}\n`
  expect(parseTextUnits(older, 'novel')).toMatchObject([{ content: '　　甲\n乙' }])
})

test('an exported book comes back as its chapters without its empty lines, and without its dashes', () => {
  const content = '<p>雾还没有散。</p>'.repeat(4)
  const chapters = ['v1', 'v1', 'v2', 'v2'].map((volumeId, at) => ({ title: `第${at + 1}章：夜航`, content, volumeId }))
  const volumes = ['v1', 'v2'].map((id) => ({ id, title: id }))
  const book = { projectTitle: '灯船', projectKind: 'novel', version: 'original', volumes, chapters } as const
  const text = buildBookExportText(book)
  const units = parseTextUnits(text, 'novel')
  expect(units.map(({ title, volumeTitle }) => volumeTitle + title.slice(1, 2))).toEqual(['v11', 'v12', 'v23', 'v24'])
  for (const lost of [/\n(?=\n)/g, /-{48}\n*/g]) expect(parseTextUnits(text.replace(lost, ''), 'novel')).toEqual(units)
})

test('an episode that is typed into an exported drama comes back as one, and what is said or shown on a screen as text', () => {
  const scriptOf = (at: number) =>
    `${at}-1 渡口 日 外\n△电视亮着。\n第${at + 1}集：他是谁？\n△字幕。\n\n第${at + 1}集\n\n${at}-2 江上 夜 外\n林晚：走。`
  const chapters = [7, 8, 9, 10].map((at) => {
    const volumeId = at < 9 ? 'v1' : 'v2'
    return { title: `第${at}集：夜航${at}`, content: serializePlainTextToHtml(scriptOf(at)), volumeId }
  })
  const volumes = ['v1', 'v2'].map((id) => ({ id, title: id }))
  const book = { projectTitle: '灯船', projectKind: 'short-drama', version: 'original', volumes, chapters } as const
  const text = buildBookExportText(book)
  const titlesOf = (file: string) => parseTextUnits(file, 'short-drama').map(({ title }) => title)
  const titles = chapters.map(({ title }) => title)
  expect(parseTextUnits(text, 'short-drama').map(({ content }) => content)).toEqual([7, 8, 9, 10].map(scriptOf))
  const bare = text.replace(/\n(?=\n)/g, '')
  expect(titlesOf(bare)).toEqual(titles)
  expect(parseTextUnits(bare, 'short-drama').map(({ volumeTitle }) => volumeTitle)).toEqual(['v1', 'v1', 'v2', 'v2'])
  const row = '-'.repeat(48)
  const end = text.indexOf(row, text.indexOf(titles[1] ?? ''))
  const [before, after] = [text.slice(0, end), text.slice(end + row.length)]
  const withAdded = titles.toSpliced(2, 0, '第9集：插入')
  const added = ['\n9-1 门外 日 外\n林晚：谁？', '9-1 门外 日 外\n\n林晚：谁？', '\n林晚：谁？\n\n沈砚：我。'].map(
    (script) => `第9集：插入\n${script}\n`,
  )
  for (const episode of added) {
    expect(titlesOf(`${before}${episode}\n${row}${after}`)).toEqual(withAdded)
    expect(titlesOf(`${before}${row}\n\n${episode}${after}`)).toEqual(withAdded)
  }
  // A script may begin with a heading of its own.
  for (const title of ['第7集：夜航', '序幕']) {
    const headed = [title, '第8集：归航'].map((title) => {
      return { title, volumeId: 'v1', content: serializePlainTextToHtml('第7集：雾港\n7-1 渡口 日 外\n林晚：走。') }
    })
    expect(titlesOf(buildBookExportText({ ...book, chapters: headed }))).toEqual([title, '第8集：归航'])
  }
})

test.each([
  ['manuscript', parseTextUnits],
  ['outline', parseOutlineUnits],
])('a volume that the headings of a %s name again has one heading, which stands in no text', (_, parse) => {
  const text =
    '第一卷 起风\n第一卷 第1章 夜航\n甲\n# 第二卷：云涌\n## 卷二 云涌 第1章 雾港\n乙\n第2卷 第2章 归来\n丙\n第三卷 第1章 灯\n丁'
  expect(parse(text, 'novel')).toMatchObject([
    { volumeTitle: '第一卷 起风', title: '第1章：夜航', content: '甲' },
    { volumeTitle: '第二卷：云涌', title: '第1章：雾港', content: '乙' },
    { volumeTitle: '第二卷：云涌', title: '第2章：归来', content: '丙' },
    { volumeTitle: '第三卷', title: '第1章：灯', content: '丁' },
  ])
})

test('an outline that is a table has a unit in each row', () => {
  const rows = [
    '| **第一卷 风起** | | | |',
    '| 1 | **退婚** | 师徒反目 | 她走了。<br>雨停。 |',
    '| 第2章 | 反击 | | 她回来了。 |',
  ]
  const units = parseOutlineUnits(
    `| 章节 | 标题 | 核心冲突 | 剧情 |\n|:-:|--|---|---|\n${rows.join('\n')}\n\n待续`,
    'novel',
  )
  expect(units).toMatchObject([
    {
      volumeTitle: '第一卷 风起',
      title: '第1章：退婚',
      content: '核心冲突：师徒反目\n她走了。\n雨停。',
      conflict: '师徒反目',
    },
    { volumeTitle: '第一卷 风起', title: '第2章：反击', content: '她回来了。\n待续' },
  ])
  const headless = '| 第1章 退婚 | 她走了。 |\n|---|---|\n| 第2章 反击 | 她回来了。 |'
  expect(parseOutlineUnits(headless, 'novel')).toMatchObject([{ content: '她走了。' }, { content: '她回来了。' }])
  expect(parseOutlineUnits('一\t'.repeat(150_000), 'novel')).toHaveLength(1)
  // As an import gives the rows of a form.
  const form = '书名\t《灯船》\n大纲\t第1章 退婚<br>她走了。<br>第2章 反击<br>她回来了。'
  expect(parseOutlineUnits(form, 'novel')).toMatchObject([{ content: '她走了。' }, { content: '她回来了。' }])
  const other = '| 电话 | 人物 |\n|--|--|\n| 110 | 船娘 |'
  expect(parseOutlineUnits(other, 'novel')).toMatchObject([{ title: '第1章：导入大纲', content: other }])
})

test.each([
  ['brackets', '【第1集】退婚\n她走了。\n【第2集】反击\n她回来了。'],
  ['English numbers', 'EP01 退婚\n她走了。\nEP02 反击\n她回来了。'],
  ['bold English numbers', '**EP01：退婚**\n她走了。\n\n**EP02：反击**\n她回来了。'],
  ['bracketed English numbers', '【EP01】退婚\n她走了。\n【EP02】反击\n她回来了。'],
  ['English numbers with a dot', 'EP. 1 退婚\n她走了。\nEP. 2 反击\n她回来了。'],
  ['English numerals', 'EPISODE ONE: 退婚\n她走了。\nEPISODE TWO: 反击\n她回来了。'],
  ['rows parted by tabs', '集数\t标题\t剧情\n第1集\t退婚\t她走了。\n第2集\t反击\t她回来了。'],
  ['numbered rows without a header', '1\t退婚\t她走了。\n2\t反击\t她回来了。'],
  [
    'a small table for each, in rows',
    '集数\t第1集\n标题\t退婚\n剧情\t她走了。\n\n集数\t2\n标题\t反击\n剧情\t她回来了。',
  ],
  ['indented numbers and no row', '　　1. 退婚\n她走了。\n　　2. 反击\n她回来了。'],
])('an outline of episodes may have %s', (form, text) => {
  const units = [
    { title: '第1集：退婚', content: '她走了。' },
    { title: '第2集：反击', content: '她回来了。' },
  ]
  expect(parseOutlineUnits(text, 'short-drama')).toMatchObject(units)
  if (!form.includes('row')) expect(parseTextUnits(text, 'short-drama')).toMatchObject(units)
})

test.each(['EP01-1 渡口\n她走了。\nEP01-2 江上\n雨停。', '她听 EP01。\nEP02 也听了。'])(
  'EP01 opens an episode only at the start of a line, and in a run: %s',
  (text) => {
    expect(parseTextUnits(text, 'short-drama')).toMatchObject([{ isHeadless: true }])
    expect(parseOutlineUnits(text, 'short-drama')).toHaveLength(1)
  },
)

test.each(['**核心冲突**：师徒反目', '- 本集冲突: 师徒反目', '- **冲突/转折**：师徒反目', '【核心冲突】师徒反目'])(
  'a conflict is labelled by %s',
  (line) => {
    expect(findLabelledConflict(`他回来了。\n${line}\n剧情：他走了。`)).toBe('师徒反目')
  },
)

test('an outline by a chat loses its bold marks, and none of its words', () => {
  const text =
    '## 第一卷 夜渡\n**本卷主线：** 她找账本。\n### 第1章 夜航\n- **剧情：** 他骂了一句**，走了。\n### 第2章 归航\n船回来了。'
  const { volumes, units } = readOutline(text, 'novel')
  expect([volumes[0]?.introduction, units[0]?.content]).toEqual([
    '本卷主线： 她找账本。',
    '- 剧情： 他骂了一句**，走了。',
  ])
})

test('what an item lists of other chapters opens none, unless all are listed or it goes on with the numbers', () => {
  const told = parseOutlineUnits('### 第1章 退婚\n- 第5章回收：戒指\n### 第2章 反击\n她回来了。', 'novel')
  expect(told).toMatchObject([{ content: '- 第5章回收：戒指' }, { title: '第2章：反击' }])
  const listed = '第1章开始就要抓人\n1. 第1章 退婚\n她走了。\n2. 第2章 反击'
  expect(parseOutlineUnits(listed, 'novel')).toHaveLength(3)
  const goingOn = '第1章 退婚\n- 第4章揭晓：戒指\n第2章 反击\n第3章 下山\n- 第4章 夜渡'
  expect(parseOutlineUnits(goingOn, 'novel')).toHaveLength(4)
})

test('an outline item is called by the first clause of a plot on its heading line', () => {
  expect(parseOutlineUnits('第1集 她怒了！一巴掌打醒渣男', 'short-drama')).toMatchObject([
    { title: '第1集：她怒了', content: '她怒了！一巴掌打醒渣男' },
  ])
})

test('an outline becomes volumes and items with a conflict each', () => {
  const plot = '林凡在宗门大比中被师兄暗算，重伤坠崖，却在谷底意外获得上古传承'
  const outline = readOutline(
    `前言\n第1集 初入京城\n第二组 反击\n第2集 ${plot}\n第3集 对质\n他回来了。\n核心冲突 : 师徒反目`,
    'short-drama',
  )
  const payload = buildOutlineTextImportPayload({ projectKind: 'short-drama', projectTitle: ' ' }, '纲.txt', outline)
  expect(payload.outlineVolumes).toMatchObject([
    { id: 'import-volume-1', title: '导入分集集纲', wordTarget: '1集', summary: '前言' },
    { id: 'import-volume-2', title: '第二组 反击', wordTarget: '2集' },
  ])
  expect(payload.outlineVolumes.map(({ summary }) => isStandIn(summary))).toEqual([false, true])
  expect(payload.outlineItems).toMatchObject([
    { volumeId: 'import-volume-1', title: '第1集：初入京城', summary: '第1集：初入京城' },
    { volumeId: 'import-volume-2', title: '第2集：林凡在宗门大比中被师兄暗算', summary: plot, conflict: plot },
    { volumeId: 'import-volume-2', title: '第3集：对质', conflict: '师徒反目' },
  ])
})

test.each<[string, string, [volume: string, title: string, content: string, introduction?: string][]]>([
  [
    'a name and its plot on one line, and a sentence about another chapter',
    '第一卷 渡口\n第1章 夜航：林晚回到渡口，发现账本缺页。\n第5章会揭晓船主是谁。\n第2章 雾港：归来\n她回来了。\n第3章 灯塔｜她上了岸，灯还亮着。',
    [
      ['第一卷 渡口', '第1章：夜航', '林晚回到渡口，发现账本缺页。\n第5章会揭晓船主是谁。'],
      ['第一卷 渡口', '第2章：雾港：归来', '她回来了。'],
      ['第一卷 渡口', '第3章：灯塔', '她上了岸，灯还亮着。'],
    ],
  ],
  [
    'sentences that count on',
    '第1章林晚回到渡口。\n第2章顾长歌拦住她。',
    [
      ['导入章节大纲', '第1章：林晚回到渡口', '林晚回到渡口。'],
      ['导入章节大纲', '第2章：顾长歌拦住她', '顾长歌拦住她。'],
    ],
  ],
  [
    'sentences that begin anew in each volume, and one about a later chapter',
    '卷一 渡口\n第1章林晚回到渡口。\n第3章会揭晓船主是谁。\n第2-3章顾长歌拦住她。\n第4章她走了。\n卷二 海上\n第1章船沉了。\n第3章她上岸。',
    [
      ['卷一 渡口', '第1章：林晚回到渡口', '林晚回到渡口。\n第3章会揭晓船主是谁。'],
      ['卷一 渡口', '第2-3章：顾长歌拦住她', '顾长歌拦住她。'],
      ['卷一 渡口', '第4章：她走了', '她走了。'],
      ['卷二 海上', '第1章：船沉了', '船沉了。'],
      ['卷二 海上', '第3章：她上岸', '她上岸。'],
    ],
  ],
  [
    'the title of the plan, and what it says below that',
    '《灯船》分章大纲\n林晚回到渡口。\n第1章 夜航\n她回到渡口。',
    [['导入章节大纲', '第1章：夜航', '她回到渡口。', '林晚回到渡口。']],
  ],
  [
    'a title alone above its volumes',
    '# 《灯船》大纲（修订稿）\n第一卷 渡口\n第1章 夜航\n她回到渡口。\n第二卷 海上\n第2章 对质\n船沉了。',
    [
      ['第一卷 渡口', '第1章：夜航', '她回到渡口。'],
      ['第二卷 海上', '第2章：对质', '船沉了。'],
    ],
  ],
  [
    'a table that tells the act before the chapter',
    '序号\t阶段\t章节\t剧情\n1\t起\t第1章\t她走了。\n2\t\t第2章\t她回来了。',
    [
      ['导入章节大纲', '第1章', '阶段：起\n她走了。'],
      ['导入章节大纲', '第2章', '她回来了。'],
    ],
  ],
  [
    'a table that numbers the names of its chapters',
    '序号\t章节名称\t剧情梗概\t伏笔\n1\t夜航\t她走了。\t怀表\n2\t对质\t船沉了。\t',
    [
      ['导入章节大纲', '第1章：夜航', '她走了。\n伏笔：怀表'],
      ['导入章节大纲', '第2章：对质', '船沉了。'],
    ],
  ],
  [
    'a table that names the volume in each row',
    '分卷\t章节\t标题\t剧情\n第一卷 渡口\t第1章\t夜航\t她走了。\n第二卷 海上\t第1章\t对质\t船沉了。',
    [
      ['第一卷 渡口', '第1章：夜航', '她走了。'],
      ['第二卷 海上', '第1章：对质', '船沉了。'],
    ],
  ],
  [
    'a plan of milestones that speaks of one again',
    '第1章林晚重生。\n第5章她撕毁婚约。\n第10章顾沉登场。\n第5章的戒指出现了。\n第20章她走了。',
    [
      ['导入章节大纲', '第1章：林晚重生', '林晚重生。'],
      ['导入章节大纲', '第5章：她撕毁婚约', '她撕毁婚约。'],
      ['导入章节大纲', '第10章：顾沉登场', '顾沉登场。\n第5章的戒指出现了。'],
      ['导入章节大纲', '第20章：她走了', '她走了。'],
    ],
  ],
  [
    'milestones in sentences, and one about a later one',
    '第一回林晚回到渡口。\n第十回会揭晓船主是谁。\n第五回顾长歌拦住她。\n第十回船沉了。',
    [
      ['导入章节大纲', '第一回：林晚回到渡口', '林晚回到渡口。\n第十回会揭晓船主是谁。'],
      ['导入章节大纲', '第五回：顾长歌拦住她', '顾长歌拦住她。'],
      ['导入章节大纲', '第十回：船沉了', '船沉了。'],
    ],
  ],
  [
    'a list of what to heed, and no chapter',
    '写作要求：\n1. 第一人称\n2. 不写心理',
    [['导入章节大纲', '第1章：导入大纲', '写作要求：\n1. 第一人称\n2. 不写心理']],
  ],
  [
    'people behind the last chapter',
    '第一卷 渡口\n林晚归来。\n第1章 夜航\n她回到渡口。\n\n## 人物小传\n林晚：账房之女。',
    [['第一卷 渡口', '第1章：夜航', '她回到渡口。', '林晚归来。\n## 人物小传\n林晚：账房之女。']],
  ],
  [
    'notes above a volume that counts anew',
    '第一卷 渡口\n第1章 夜航\n她回到渡口。\n伏笔安排\n怀表。\n第二卷 海上\n第1章 对质\n船沉了。',
    [
      ['第一卷 渡口', '第1章：夜航', '她回到渡口。\n伏笔安排\n怀表。'],
      ['第二卷 海上', '第1章：对质', '船沉了。'],
    ],
  ],
  [
    'a heading above those of the chapters behind the last one',
    '### 第1章 夜航\n她回到渡口。\n#### 看点\n账本。\n## 商业价值\n适合投放。',
    [['导入章节大纲', '第1章：夜航', '她回到渡口。\n#### 看点\n账本。', '## 商业价值\n适合投放。']],
  ],
  [
    'numbers alone',
    '第一卷 渡口\n1. 夜航——林晚回到渡口，发现账本缺页。\n2. **雾港**\n1) 顾长歌拦住她。\n第二卷 海上\n1. 对质',
    [
      ['第一卷 渡口', '第1章：夜航', '林晚回到渡口，发现账本缺页。'],
      ['第一卷 渡口', '第2章：雾港', '1) 顾长歌拦住她。'],
      ['第二卷 海上', '第1章：对质', '第1章：对质'],
    ],
  ],
  [
    'numbers in brackets, and those of beats',
    '一、主要人物\n（一）林晚\n（二）顾长歌\n二、正文\n（一）夜航\n1. 账本缺页。\n2. 林晚追查。\n（二）雾港',
    [
      [
        '导入章节大纲',
        '第1章：夜航',
        '1. 账本缺页。\n2. 林晚追查。',
        '一、主要人物\n（一）林晚\n（二）顾长歌\n二、正文',
      ],
      ['导入章节大纲', '第2章：雾港', '第2章：雾港'],
    ],
  ],
  [
    'parts with numbers in brackets',
    '（一）故事背景\n渡口。\n（二）故事梗概\n她走了。',
    [['导入章节大纲', '第1章：导入大纲', '（一）故事背景\n渡口。\n（二）故事梗概\n她走了。']],
  ],
  [
    'numbers of people, too',
    '主要人物：\n1. 林晚：账房之女。\n2. 顾长歌\n\n剧情：\n1. 夜航\n2. 雾港\n伏笔清单\n1. 账本缺页。',
    [
      ['导入章节大纲', '第1章：夜航', '第1章：夜航', '主要人物：\n1. 林晚：账房之女。\n2. 顾长歌\n\n剧情：'],
      ['导入章节大纲', '第2章：雾港', '第2章：雾港', '伏笔清单\n1. 账本缺页。'],
    ],
  ],
  [
    'ranges',
    '第一卷 渡口\n第1-3章：林晚回到渡口。\n1. 账本缺页\n第4至6章 对质',
    [
      ['第一卷 渡口', '第1-3章：林晚回到渡口', '林晚回到渡口。\n1. 账本缺页'],
      ['第一卷 渡口', '第4至6章：对质', '第4至6章：对质'],
    ],
  ],
])('notes of an author are read with %s', (_, text, expected) => {
  const { volumes, units } = readOutline(text, 'novel')
  expect(units.map(({ volumeTitle, title, content }) => [volumeTitle, title, content])).toEqual(
    expected.map(([volume, title, content]) => [volume, title, content]),
  )
  const introductions = expected.flatMap(([, , , introduction]) => introduction ?? [])
  expect(volumes.flatMap(({ introduction }) => introduction || []).join('\n')).toBe(introductions.join('\n'))
})

test.each([
  ['离港', '船在夜里离港'],
  ['第2章：离港', '船在夜里离港'],
  ['师徒反目', '师徒反目'],
])('under a new plot the conflict “%s” is “%s”', (conflict, expected) => {
  expect(conflictUnder('船在夜里离港。', { conflict, summary: '第2章：离港' }, 'novel')).toBe(expected)
})
