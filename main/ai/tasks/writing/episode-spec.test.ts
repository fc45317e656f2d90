import { expect, test } from 'vitest'
import { formatEpisodeHandoff, formatStyleKnobs } from './episode-blocks'
import { compileShortDramaWritingSpec } from './episode-spec'
import { collectLockedOutlineDialogues, extractLockedOutlineDialogues } from './locked-dialogues'

test.each([
  ['她说“把钱还我”。\n林晚（拍桌）：把钱还我！', ['把钱还我']],
  ['林晚（低声）OS：他在撒谎\n周总: 不急', ['他在撒谎', '不急']],
  [
    '剧情描述：她回到老宅\n核心冲突：讨债\n- **人物**：林晚\n第3集：重逢\n结尾钩子：门开了\n她进门，发现：屋里没人\n时长：15秒\n画面：浴室\n动作节拍：1. 她进门\n结尾状态：证据在她手里',
    [],
  ],
  ['林晚：“还钱。”她转身就走', ['还钱。']],
  [`他说"好"然后"明天见"，又写下“${'长'.repeat(141)}”`, ['明天见']],
  ['林晚：“「你好」”', ['你好']],
  ['林晚：「他說『不走』，我就不走。」她轉身', ['他說『不走』，我就不走。']],
])('locked lines of %s', (outline, spoken) => {
  expect(extractLockedOutlineDialogues(outline).map(({ text }) => text)).toEqual(spoken)
})

test('a locked line is taken once, from the first outline that has it, and twelve at most', () => {
  const many = Array.from({ length: 20 }, (_, at) => `“台词${at}”`).join('')
  const locked = collectLockedOutlineDialogues({
    chapterSummary: '“还钱”',
    currentOutlineItem: { summary: '林晚：还钱。', conflict: '“没钱”' },
    outlineItems: [{ summary: '“别集的话”' }, { isCurrent: true, summary: many }],
  })
  expect(locked).toHaveLength(12)
  expect(locked.slice(0, 3)).toEqual([
    { source: '当前分集集纲', text: '还钱' },
    { source: '当前绑定分集大纲/核心冲突', text: '没钱' },
    { source: '相关分集大纲/当前项', text: '台词0' },
  ])
})

test('options hold over the context, and only an audit changes the rules', () => {
  const context = { chapterWordTarget: 1500, dramaMode: 'overseas', outlineAdherenceMode: 'creative' }
  const plain = compileShortDramaWritingSpec(context)
  expect(plain.outputContract).toContain('输出模式：overseas；输出语言：简体中文；目标字数：1500 字，允许 ±25%。')
  expect(plain.storyContract).toMatch(/^【分集事实：主要方向】/)
  expect(compileShortDramaWritingSpec(context, { purpose: 'repair' })).toEqual(plain)

  const audit = compileShortDramaWritingSpec(context, {
    purpose: 'audit',
    outlineAdherenceMode: 'strict',
    targetWordCount: '800',
  })
  expect(audit.outputContract).toMatch(/目标字数：800 字.*格式容差/s)
  expect(audit.storyContract).toMatch(/^【分集事实：严格按集纲】/)
  expect(compileShortDramaWritingSpec({}).outputContract).toContain('domestic；输出语言：简体中文；目标字数：1000 字')
})

test('an adaptation keeps its tone and its cast in every episode', () => {
  const adaptation = { adaptationToneProfile: { coreTone: '冷峻' }, forbiddenCharacters: ['赵四（改编中不使用）'] }
  const { storyContract } = compileShortDramaWritingSpec(adaptation)
  expect(storyContract).toContain('全书基调：{"coreTone":"冷峻"}\n禁止重新出现的角色：赵四（改编中不使用）\n')
  expect(compileShortDramaWritingSpec({}).storyContract).not.toMatch(/全书基调|禁止重新出现/)
})

test('the previous ending comes without its preview', () => {
  expect(formatEpisodeHandoff({ title: '第1集', endingText: '【下集预告】他来了' })).toBe('')
  expect(formatEpisodeHandoff({ endingText: '△ 一\n\n△ 二\n【下集预告】他来了' })).toContain(
    '上一集正文结尾：\n△ 一\n△ 二\n使用边界：',
  )
})

test('a style reference gives its knobs, or else its beginning', () => {
  expect(formatStyleKnobs('# 总览\n- 台词要短\n* 例：走。')).toContain(
    '风格旋钮：\n- 台词要短\n代表句式（只学节奏，不照抄）：\n- 例：走。\n禁用：',
  )
  const rules = (title: string) => `【风格指纹｜${title}：台词】\n${`${title}的台词要短\n`.repeat(9)}`
  const knobs = formatStyleKnobs(`【灯船】\n${rules('甲')}\n\n${rules('乙')}`)
  expect([knobs.match(/- [甲乙]的台词要短/g)?.length, knobs.includes('｜')]).toEqual([16, false])
  expect(formatStyleKnobs('淡'.repeat(601))).toContain(`风格摘要：\n${'淡'.repeat(600)}\n禁用：`)
})
