import { expect, it } from 'vitest'
import { doubtAbout } from './doubtful-text'

const STORY = '船到江心，灯灭了。林晚按住船舷，没有人答她。'.repeat(20)
const ENGLISH = 'The ferry reached the middle of the river and the lamp went out. Nobody answered her.'

it.each<[string, Parameters<typeof doubtAbout>[1]]>([
  ['请提供本章的细纲，我才能开始写作。', {}],
  ['好的！为了更好地完成本章，需要您补充以下信息：\n1. 人物\n2. 大纲', {}],
  ['請您把原文發給我。', { given: STORY }],
  ['请在下方粘贴需要改写的正文。', {}],
  ['抱歉，我没有看到原文，能否提供本章的正文？', { length: 80 }],
  ['本章可以从渡口写起。\n\n您希望用第一人称还是第三人称？', {}],
  [ENGLISH, { given: STORY }],
  ['船到江心，灯灭了。林晚按住船舷，没有人答她。', { replaced: ENGLISH }],
  ['好的，我明白了。', { length: 3000 }],
  ['好的，我明白了。', { length: 3000, replaced: '雨下了一夜。' }],
  ['林晚过江，灯灭了。', { replaced: STORY }],
  [STORY.slice(0, 120), { length: 5000, replaced: STORY }],
  [STORY.slice(0, 120), { wishes: '把301号房改成302号房', replaced: STORY }],
  [STORY.slice(0, 120), { wishes: '加一段200字的回忆', replaced: STORY }],
])('offers “%s” first', (text, order) => expect(doubtAbout(text, order)).toBeDefined())

it.each<[string, Parameters<typeof doubtAbout>[1]]>([
  ['船到江心，灯灭了。', { length: 100 }],
  [STORY.slice(0, 120), { length: 5000 }],
  [STORY.slice(0, STORY.length / 2), { replaced: STORY }],
  [STORY.slice(0, 40), { length: 100, replaced: STORY }],
  [STORY.slice(0, 40), { wishes: '压到一百字', replaced: STORY }],
  ['△ 林晚推门。\n林晚（冷着脸）：请提供你的账本信息。', { length: 100 }],
  ['“您想要什么？”\n她问。', {}],
  ['警方需要林晚提供当晚的详细信息，她却什么都不记得。', { length: 80 }],
  ['陈默请律师把遗嘱的内容告诉妻子。', { length: 80 }],
  ['警方重启旧案，请法医补充资料，陆川发现凶手另有其人。', { length: 80 }],
  ['沈砚天亮前离开，请把账本的内容告诉林晚。', { length: 80 }],
  ['灯灭了。\n妈，您想我了吗？', {}],
  ['系统弹出一行字：请提供身份信息。\n他输了名字。', {}],
  [ENGLISH, { given: ENGLISH }],
  ['船到江心，灯灭了。林晚按住船舷，没有人答她，雨也停了。', { replaced: ENGLISH, wishes: '译成中文' }],
  [ENGLISH, { given: 'a cat on the roof' }],
  [ENGLISH, { length: 100, wishes: '这一章用英文写' }],
  ['把外套换成红色风衣。\n其余部分保持不变。', { isPrompt: true }],
  ['【System】Level up！林晚升到了九级，HP 回满。', {}],
])('takes “%s” for the work', (text, order) => expect(doubtAbout(text, order)).toBeUndefined())
