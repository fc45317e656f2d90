import { expect, it } from 'vitest'
import { readManuscript } from './manuscript'
import { manuscriptSoFar, withoutTextMarks } from './text-marks'

const TEXT = '船到江心，灯灭了。\n\n“谁？”林晚按住船舷。\n\n如果你愿意，我可以继续写下一章。'
const marked = (text: string) => `<正文>\n${text}\n</正文>`
const REMARK = '这样处理后，情绪全部落在手机和订单上，更冷一些。'

it.each([
  ['marked', marked(TEXT)],
  ['with remarks that nobody foresaw', `${REMARK}\n\n${marked(TEXT)}\n\n${REMARK}`],
  ['on the line of a remark', `改好了：<正文>${TEXT}</正文> ${REMARK}`],
  ['with a label in the mark', `<正文：改写后>\n${TEXT}\n</正文>`],
  ['in a fence', `\`\`\`\n${marked(TEXT)}\n\`\`\``],
  ['around a fence', marked(`\`\`\`\n${TEXT}\n\`\`\``)],
  ['below its title, in Markdown', marked(`# 第一章 夜渡\n\n${TEXT.replace('灯', '**灯**')}`)],
  ['between marks in bold', `**<正文>**\n${TEXT}\n**</正文>**`],
  ['in a quotation', `> ${marked(TEXT).replaceAll('\n', '\n> ')}`],
  ['between marks in other brackets', `＜正文＞\n${TEXT}\n＜/正文＞\n${REMARK}`],
  ['between a beginning and an end', `<正文开始>\n${TEXT}\n<正文结束>\n${REMARK}`],
  ['between marks of another name', `${REMARK}\n<改写>\n${TEXT}\n</改写>\n${REMARK}`],
  ['below words about the marks', `我把它写在 <正文> 和 </正文> 之间。\n${marked(TEXT)}`],
  ['begun anew in a continuation', `<正文>\n${TEXT.slice(0, 20)}<正文>${TEXT.slice(20)}\n</正文>`],
])('takes over what is %s, whole', (_case, reply) => {
  expect(readManuscript(reply, { title: '夜渡' })).toBe(TEXT)
})

const STORY = '雨下得很大，街上一个人也没有。\n'.repeat(60).trim()

it.each([
  ['the first mark alone', `好的，以下是正文：\n<正文>\n${STORY}`],
  ['the last mark alone', `${STORY}\n</正文>\n\n${REMARK}`],
])('a text with %s loses nothing', (_case, reply) => {
  expect(readManuscript(reply)).toBe(STORY)
})

it('what stands beyond the marks is no remark where the story goes on, or where the author wrote it', () => {
  const last = '他没有回头。'
  expect(readManuscript(`${STORY}\n${marked(last)}`)).toBe(`${STORY}\n${last}`)
  const scene = `“谁？”\n${'他没有回头，只把灯举高了一点。\n'.repeat(3)}`
  expect(readManuscript(`${STORY}\n${marked(last)}\n${scene}`)).toBe(`${STORY}\n${last}\n${scene}`.trim())
  expect(readManuscript(`${marked(STORY)}\n${scene}`)).toBe(`${STORY}\n${scene}`.trim())
  const spoken = '“沈砚，”她低声说，“上来。”'
  expect(readManuscript(`${marked(STORY)}\n${spoken}`)).toBe(`${STORY}\n${spoken}`)
  expect(readManuscript(`灯灭了。\n${marked('他走了。')}\n天亮了。`, { own: '灯灭了。\n他走。\n天亮了。' })).toBe(
    '灯灭了。\n他走了。\n天亮了。',
  )
})

const DRAFT = `船到江心，灯灭了。
“谁？”林晚按住船舷，手指一点点收紧，江风从袖口灌进来。
没有人回答。水声里混着另一只桨，离得很近，又像隔着一层雾。
她把灯笼翻过来，烛泪烫在手背上，一动也没动。
“沈砚，”她低声说，“你要是来要账的，就上来。”`
const REVISED = DRAFT.replace('一点点', '慢慢').replace('没有人回答', '没人答话')

it.each([
  ['marked', `${marked(DRAFT)}\n\n我再检查一遍，下面是最终版：\n\n${marked(REVISED)}`],
  ['marked the second time', `${DRAFT}\n\n整理后如下：\n${marked(REVISED)}`],
  ['unmarked', `${DRAFT}\n\n---\n\n修改后的正文：\n\n${REVISED}`],
  ['below a label alone', `${DRAFT}\n\n修改后：\n\n${REVISED}`],
  ['below a label within the marks', marked(`${DRAFT}\n\n【修订稿】\n\n${REVISED}`)],
  ['below some words', `${DRAFT}\n\n以下是润色后的版本：\n\n${REVISED}`],
  ['below its title', `## 第3章 夜渡\n${DRAFT}\n\n## 第3章 夜渡\n${REVISED}`],
])('a draft that was written out twice, %s, is taken over once, as it was written last', (_case, reply) => {
  expect(readManuscript(reply, { title: '第3章：夜渡' })).toBe(REVISED)
})

it('a second writing takes the place of no first one where it was cut, where the author wrote both, or in a conversation', () => {
  const twice = `${DRAFT}\n\n${REVISED}`
  const cut = `${DRAFT}\n\n${REVISED.slice(0, 80)}`
  expect(readManuscript(cut)).toBe(cut)
  expect(readManuscript(twice, { own: twice })).toBe(twice)
  expect(readManuscript(`${marked(DRAFT)}\n${marked(REVISED)}`, { isTalk: true })).toBe(twice)
})

it.each([
  ['a letter that is read twice', '她把信折好，又打开，从头再念了一遍：', {}],
  ['a day that comes again', '闹钟响了。', {}],
  ['a day that comes again in its own section', '第二节', { title: '第3章：夜渡' }],
  ['the second shot of a prompt', '修改后的正文：', { isPrompt: true }],
])('%s is no second writing', (_case, between, options) => {
  const story = `${DRAFT}\n${between}\n${REVISED}`
  expect(readManuscript(story, options)).toBe(story)
})

it('of a conversation gives every version, and no remark between them', () => {
  const reply = `版本一：\n${marked('灯灭了。')}\n${REMARK}\n${marked('灯又亮了。')}`
  expect(readManuscript(reply, { isTalk: true })).toBe('灯灭了。\n\n灯又亮了。')
  expect(withoutTextMarks(reply)).toBe(['版本一：', '灯灭了。', REMARK, '灯又亮了。'].join('\n\n'))
})

it('shows no mark while it arrives', () => {
  const reply = `好的。\n${marked('灯灭了。')}`
  const seen = Array.from(reply, (_, at) => [
    manuscriptSoFar(reply.slice(0, at + 1)),
    withoutTextMarks(reply.slice(0, at + 1)),
  ])
  expect(seen.flat().join('')).not.toMatch(/[<>]/)
  expect(seen.at(-1)?.[0]).toBe('灯灭了。')
})
