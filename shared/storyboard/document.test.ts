/*
 * Follows a storyboard from Markdown text to judged shots: fences are masked, segments split off,
 * headers and shots read, time ranges checked, and sound passages marked off from what may be
 * repaired automatically. Answers written in other forms are first rewritten into the standard
 * form that these parsers read. Most cases are small edits of a few shared strings, so a change to
 * a fixture reaches many tests at once.
 */
import { describe, expect, it } from 'vitest'
import { extractGfmTables, maskMarkdownFencedCode } from '../markdown/lines'
import { isStoryboardIssueAutoRepairable, parseStoryboardCheckShots, storyboardCheckBody } from './check-shots'
import { inStoryboardForm } from './heading-forms'
import { assertStoryboard45OutlineMatches, storyboard45SecondLayoutIssue } from './long-segments'
import { extractStoryboardSegments } from './segment-blocks'
import { parseStoryboardPromptHeader } from './segment-header'
import { parseVideoNumber, splitStoryboardVideoBlocks } from './segments'
import { parseStoryboardShotLayout } from './shots'
import { storyboardSoundRanges } from './sound-ranges'
import { parseStoryboardTimeline } from './timeline'

/**
 * The two shots last 4.1 and 40.9 seconds and close at 45. Later tests edit this text with
 * `replace`, which changes just the first match and does nothing when there is none, so rewording
 * it can turn a case into a test of the unedited text.
 */
const timed = `## 视频编号 01 重逢
- **场景**：客厅
  （夜）
**总时长：** 45秒
空间拓扑：门在左
窗在右

### 镜头01（0–4.1秒｜近景（过肩））
- 0–2秒｜林晚推门，门外传来脚步声。她抬头
- 2–4.1秒｜她停住，对白：“你回来了？”，尾音发颤
### 镜头02（4.1s-45s｜全景）
- 4.1-45s|苏然转身“别走，求你”。灯灭
←衔接至视频02：黑场`

/**
 * The closing pipe must stay the last character, because a later test cuts it off to get a
 * malformed row.
 */
const table = `## 视频编号2
总时长：45
| 镜号 | 时长 | 景别 / 机位 / 运动 | 画面与动作 | 对白 / 音效 |
|---|---|---|---|---|
| 1 | 2.5秒 | 近景 | 他放下茶杯 | 苏然：坐吧 |`

const outline = '## 分镜大纲\n| 编号 | 内容 |\n|---|---|\n| 视频编号 01 | 重逢 |\n| 2 | 对坐 |\n'
/**
 * Number 9 stands behind the self-check heading on purpose: it must not be read as a segment.
 */
const storyboard = `${outline}\n${timed}\n\n${table}\n\n## 3. 自检\n## 视频编号 9`

describe('Markdown', () => {
  // Offsets found in the masked text must fit the original, so line breaks stay and the emoji, two
  // UTF-16 units, becomes two blanks. Three backticks do not close a fence of four, and the
  // unclosed ~~~ runs to the end of the text.
  it('masks fences without moving anything', () => {
    expect(maskMarkdownFencedCode('a\r\n````js\n```\n😀\n````\nb\r~~~\nc')).toBe(
      'a\r\n      \n   \n  \n    \nb\r   \n ',
    )
  })

  // Two dashes do not make a delimiter row here, so the first block is no table. In the second,
  // the row with three cells marks the table invalid, and neither it nor the row after it is kept.
  // Line numbers count from 0.
  it('reads tables strictly', () => {
    expect(extractGfmTables('|a|b|\n|--|--|\n\n|a|b|\n|:---|---:|\n|1\\|2|x<BR/>y|\n|1|2|3|\n|4|5|')).toEqual([
      { headers: ['a', 'b'], rows: [['1|2', 'x y']], invalid: true, startLine: 3, endLine: 7 },
    ])
  })
})

describe('segments', () => {
  it('ends the last one at the self-check', () => {
    expect(splitStoryboardVideoBlocks(storyboard).map(({ block }) => block)).toEqual([timed, table])
  })

  it.each(['```\n## 视频编号 1\n```', '### 视频编号 1', ' ## 视频编号 1', '## 视频编号 12a', '##自检\n## 视频编号 1'])(
    'finds none in %j',
    (text) => expect(splitStoryboardVideoBlocks(text)).toEqual([]),
  )

  // `filter(Boolean)` drops the refused values, so 0, 1000, 1.5 and 12a must all give something
  // falsy. In the header, the topology takes in its second line, while the scene stops before （夜）.
  it('reads their numbers and headers', () => {
    expect([12, '视频编号 012', 0, '1000', 1.5, '12a'].map(parseVideoNumber).filter(Boolean)).toEqual([12, 12])
    expect(parseStoryboardPromptHeader(timed)).toMatchObject({
      scene: '客厅',
      totalDuration: '45秒',
      topology: '门在左\n窗在右',
      props: '',
    })
  })
})

describe('shots', () => {
  // Offsets count into the check body, not into the storyboard passed in, and have to hold with
  // either line break. The second shot's length is a difference, 45 − 4.1 = 40.9.
  it.each(['\n', '\r\n'])('numbers both layouts and locates them in the check body (%j)', (lineBreak) => {
    const text = storyboard.replaceAll('\n', lineBreak)
    const shots = parseStoryboardCheckShots(text)
    expect(shots).toMatchObject([
      { id: '01-01', duration: 4.1, framing: '近景（过肩）', invalidNode: false },
      { id: '01-02', duration: 40.9, picture: '- 4.1-45s|苏然转身“别走，求你”。灯灭' },
      { id: '02-01', duration: 2.5, sound: '苏然：坐吧' },
    ])
    for (const { row, offset } of shots) expect(storyboardCheckBody(text).startsWith(row, offset)).toBe(true)
  })

  // The extra heading must not end the shot or start a new one. The beat 0–1 below it runs back
  // from 4.1, yet raises no timing fault, because it counts as sound.
  it('keeps the dialogue that a model has set under a heading of its own', () => {
    const text = timed.replace('尾音发颤', '尾音发颤\n\n#### 对白\n\n林晚：是我\n- 0–1秒｜风起')
    const { timeline, reason } = parseStoryboardTimeline(text, '45') ?? {}
    expect(reason).toBeUndefined()
    expect(timeline?.map((row) => row.includes('是我'))).toEqual([true, false])
    const [shot] = parseStoryboardShotLayout(text).shots.map(storyboardSoundRanges)
    expect(shot?.map((range) => range.text)).toEqual(expect.arrayContaining(['林晚：是我', '- 0–1秒｜风起']))
  })

  it('calls a table row without its closing pipe malformed', () => {
    expect(parseStoryboardShotLayout(table.slice(0, -1))).toEqual({ shots: [], malformed: true })
  })

  // A gap of 0.0005 seconds between shots is tolerated and one of 0.01 is not. A list item that
  // starts with a digit but holds no time range, such as 3个人离开, also fails its shot. With a fault
  // the timeline comes back empty, never in part.
  it.each([
    ['（4.1s-', '（4.1005s-', undefined],
    ['（4.1s-', '（4.11s-', '镜头时间轴必须从0秒开始连续'],
    ['45s｜全景', '44.50s｜全景', '镜头时间轴末拍44.5秒，应闭合到总时长45秒。'],
    ['镜头02', '镜头04', '镜号 4 不连续，应为 2。'],
    ['- 2–4.1秒', '- 2–3秒', '镜头01缺少合法的时码节点'],
    ['灯灭', '灯灭\n- 3个人离开', '镜头02缺少合法的时码节点'],
    ['4.1s-45s｜', '', '方案 A 镜头标题的时间码无效'],
    ['黑场', '黑场\n| 1 | x |', '混排镜头表'],
  ])('checks the timeline with %j turned into %j', (from, to, reason) => {
    const result = parseStoryboardTimeline(timed.replace(from, to), '45')
    expect(result?.reason).toEqual(reason && expect.stringContaining(reason))
    expect(result?.timeline.map((row) => row.slice(0, 4))).toEqual(reason ? [] : ['镜头01', '镜头02'])
  })
})

describe('an answer in forms of its own', () => {
  const own =
    '## 视频编号 01\n总时长：约6秒（2镜）\n\n### 镜头01（0–4秒｜近景）\n- 0–4秒｜她推门\n\n### 镜头02（4–6秒｜全景（俯拍））\n- 4–6秒｜灯灭'
  // The two patterns number their groups separately: in `heading`, $1 is the shot and $2 to $4 are
  // start, end and framing, while in `node`, $1 and $2 are start and end.
  const restyled = (heading: string, node: string) =>
    own.replace(/### 镜头(\d+)（(\d)–(\d)秒｜(.*)）/g, heading).replace(/- (\d)–(\d)秒｜/g, node)

  it.each([
    ['**镜头$1（$2–$3秒｜$4）**', '- $1–$2秒：'],
    ['#### 镜头$1｜00:0$2–00:0$3｜$4', '- **00:0$1-00:0$2** '],
    ['- **镜头$1**：$4（$2s-$3s）', '[$1–$2秒]'],
    ['1. **镜头$1**（$2–$3秒，$4）', '- $1–$2秒 '],
    ['### 第$1镜 [00:00:0$2-00:00:0$3] $4', '1. $1–$2秒｜'],
  ])('reads shots such as %s', (heading, node) => {
    const text = inStoryboardForm(restyled(heading, node))
    expect(text).toBe(own)
    expect(parseStoryboardTimeline(text, '约6秒（2镜）')?.reason).toBeUndefined()
  })

  // Bare lengths are laid end to end: 4 and 2 seconds become 0–4 and 4–6. A delimiter cell with
  // one dash is widened to three, but the same dash in a body row is content and stays.
  it('adds up the lengths of shots that name no range, and reads them in a table', () => {
    expect(inStoryboardForm(own.replace('0–4秒｜近景', '4s｜近景').replace('4–6秒｜全景', '时长：2秒｜全景'))).toBe(own)
    const rows = '| 镜号 | 时长 | 景别 | 画面 | 对白 |\n|:-:|---|---|---|---|\n| 镜头01 | 4s | 近景 | 她推门 | |'
    const [segment] = splitStoryboardVideoBlocks(inStoryboardForm(`## 视频1雨夜\n【总时长】4秒\n${rows}`))
    expect(parseStoryboardShotLayout(segment?.block ?? '')).toMatchObject({
      malformed: false,
      shots: [{ duration: 4 }],
    })
    expect(parseStoryboardPromptHeader(segment?.block ?? '').totalDuration).toBe('4秒')
    expect(inStoryboardForm('| 道具 |\n|:-:|\n| - |')).toBe('| 道具 |\n|:---:|\n| - |')
  })

  // Columns with no place of their own in a shot are not lost: person and note go into brackets
  // behind the picture, and the line of dialogue comes last. The 合计 row is a sum and must not
  // become a shot.
  it('takes from a table whatever it tells of a shot', () => {
    const rows =
      '| 镜号 | 时间 | 画面 | 人物 | 备注 | 台词 |\n|-|-|-|-|-|-|\n| 1 | 0–4秒 | 船靠岸 | 老韩 | 逆光 | 到了 |'
    const text = inStoryboardForm(`## 视频编号 01\n${rows}\n| **合计** | 4秒 | | | | |`)
    expect(text).toMatch(/### 镜头01（0–4秒）\n- 0–4秒｜船靠岸 （老韩；逆光） 到了\s*$/)
  })

  // A dash or 无 in the dialogue column means silence and leaves no text behind. Generated shots
  // follow one another without a blank line, which is why the expected text is adjusted.
  it.each([
    '| 镜头 | 时间 | 景别 | 画面 |\n| --- | --- | --- | --- |\n| 01 | 0–4秒 | 近景 | 她推门 |\n| 02 | 4–6秒 | 全景（俯拍） | 灯灭 |\n',
    '| 镜号 | 景别 | 画面内容 | 时长 | 台词 |\n|---|---|---|---|---|\n| 1 | 近景 | 她推门 | 4s | — |\n| 2 | 全景（俯拍） | 灯灭 | 2 | 无 |',
    '- 0–4秒｜近景｜她推门\n- 4–6秒｜全景（俯拍）｜灯灭',
    '1. **0-4秒｜近景**：她推门\n2. **4-6秒｜全景（俯拍）**：灯灭',
  ])('reads shots that are listed as %j', (shots) => {
    const head = own.slice(0, own.indexOf('### '))
    const text = inStoryboardForm(head + shots)
    expect(text.trim()).toBe(own.replace('推门\n\n', '推门\n'))
  })

  // In 2–3个人 the range counts people, so the line is no timed shot and the text must come back
  // untouched.
  it('reads shots of one line, and leaves what it cannot read', () => {
    const lines = own.replace(/）\n- .*｜/g, '）：')
    expect(inStoryboardForm(lines.replaceAll('### ', ''))).toBe(own)
    const unread = '## 视频编号 01\n镜头01：2–3个人推门'
    expect(inStoryboardForm(unread)).toBe(unread)
  })

  // 个 and 秒 after the number could pass for units, but the shots below show that the heading opens
  // a segment. 视频两条主线 has no shots before the next heading and keeps its wording.
  it.each(['视频1雨夜', '视频 1 个人恩怨', '视频：一 秒杀'])('knows the segment under %s by its shots', (words) => {
    const [, title = ''] = /[1一] ?(.*)/.exec(words) ?? []
    expect(inStoryboardForm(own.replace('视频编号 01', words))).toBe(own.replace('编号 01', `编号 01｜${title}`))
    expect(inStoryboardForm(`## 视频两条主线\n夜\n\n${own}`)).toBe(`## 视频两条主线\n夜\n\n${own}`)
  })

  // Titles that start with a numeral run into the number. Under `# 视频` the second heading reads
  // 视频23天后 and must give number 2 with the title 3天后, not number 23.
  it.each([
    ['# 视频', ''],
    ['## 视频编号0', ''],
    ['## 🎬 视频', '：'],
    ['## 第1集 视频', '｜'],
    ['## Video ', ': '],
    ['**视频 ', '**：'],
    ['【视频', '】'],
  ])('parts numbers from titles under %s1%s雨夜', (before, after) => {
    const titles = ['雨夜', '3天后', '一刀两断']
    const segments = titles.map((title, at) => own.replace('## 视频编号 01', `${before}${at + 1}${after}${title}`))
    const entries = titles.map((title, at) => ({ videoNumber: at + 1, title }))
    expect(extractStoryboardSegments(inStoryboardForm(`# 第1集\n\n${segments.join('\n\n')}`))).toEqual(entries)
  })

  // These words stand inside a shot and describe what is seen. The second check makes sure they
  // stay put even when the segment's own heading is being rewritten.
  it.each(['【视频5分钟后自动删除】', '**视频三天破亿**', '【视频 10 秒后播放】', '### 视频两端的黑边'])(
    'takes no words on a screen for a segment: %s',
    (words) => {
      const text = own.replace('- 4–6秒', `${words}\n- 4–6秒`)
      expect(inStoryboardForm(text)).toBe(text)
      expect(inStoryboardForm(text.replace('视频编号 01', '视频01雨夜'))).toBe(text.replace('编号 01', '编号 01｜雨夜'))
    },
  )

  // Form alone does not decide: 【视频 3 已删除】 within a segment stays text, as does a shot number
  // inside quoted speech, whereas a bold 视频 2 followed by its own shots becomes a heading.
  it('takes a number on a screen for no segment beside headings', () => {
    const text = own.replace('\n\n### 镜头02', '\n\n【视频 3 已删除】\n\n### 镜头02')
    expect(inStoryboardForm(text)).toBe(text)
    const spoken = text.replace('灯灭', '她说：“镜头1坏了。”')
    expect(inStoryboardForm(spoken)).toBe(spoken)
    const listed = own.replace('总时长', '视频 4：手机里的录像\n总时长')
    expect(inStoryboardForm(listed)).toBe(listed)
    const next = own.replace('编号 01', '编号 02')
    expect(inStoryboardForm(`${own}\n\n${next.replace('## 视频编号 02', '**视频 2**')}`)).toBe(`${own}\n\n${next}`)
  })
})

it('holds 45-second storyboards to their outline and to timed shots', () => {
  // This passes by not throwing. Outline rows may write the number as 视频编号 01 or as a plain 2.
  assertStoryboard45OutlineMatches(storyboard, [1, 2], '实际交付')
  expect(() => assertStoryboard45OutlineMatches(outline, [1, 3], '实际交付')).toThrow('并与实际交付的数量')
  expect(() => assertStoryboard45OutlineMatches(`~~~\n${outline}~~~`, [1, 2], '')).toThrow('代码围栏')

  const issueOf = (block: string) => storyboard45SecondLayoutIssue(block, parseStoryboardShotLayout(block).shots)
  expect(issueOf(timed)).toBeUndefined()
  expect(issueOf(timed.replace('45秒', '45 秒左右'))).toContain('必须声明总时长45秒')
  expect(issueOf(table)).toContain('方案 A')
})

describe('automatic repair', () => {
  // How far protection reaches depends on what triggers it. A sound cue or a quote covers its
  // sentence up to the full stop, so 她抬头 and 灯灭 stay open to repair, while the label 对白： covers
  // the rest of its beat, including 尾音发颤.
  it('protects cues, quotes and everything after a sound label', () => {
    const ranges = parseStoryboardShotLayout(timed).shots.flatMap(storyboardSoundRanges)
    expect(ranges.map(({ text, node }) => [node?.start, text])).toEqual([
      [0, '门外传来脚步声。'],
      [2, '对白：“你回来了？”，尾音发颤'],
      [4.1, '苏然转身“别走，求你”。'],
    ])
  })

  // An undefined reason means repairable. Touching a protected range is enough for a refusal, as
  // with 她停住，对白, which ends on the label. Segment 2 has one shot, so 02-03 cannot be found and is
  // left to a person.
  it.each([
    ['model', 'source', '01-01', '林晚推门', undefined],
    ['model', 'continuity', '01-02', '←衔接至视频02', undefined],
    ['model', 'source', '01-01', '她停住，对白', '对白/声音栏受保护，请手动调整'],
    ['model', 'source', '02-01', '坐吧', '对白/声音栏受保护，请手动调整'],
    ['model', 'source', '02-03', '茶杯', '需人工核对整段结构'],
    ['static', 'structure', '02-01', '茶杯', '需人工核对整段结构'],
    ['static', 'modules', '02-01', '茶杯', '服装外观纪律请通过段级重修处理'],
  ] as const)('judges a %s %s issue on %s quoting %s', (origin, category, shotId, outputQuote, reason) => {
    // `toEqual` ignores undefined properties, so a repairable verdict may leave `reason` out.
    const verdict = isStoryboardIssueAutoRepairable({ origin, category, shotIds: [shotId], outputQuote }, storyboard)
    expect(verdict).toEqual({ repairable: !reason, reason })
  })
})
