// What a model hands over as the text, although it isn't, and what is cut although it is.
import { readManuscript } from '@shared/ai/manuscript'
import { expect, it } from 'vitest'
import { doubtAbout, doubtAboutDraft } from './doubtful-text'

const marked = (...lines: string[]) => `<正文>\n${lines.join('\n\n')}\n</正文>`
const FIRST_DAY = [
  '七点整，闹钟响了。林晚睁开眼，天花板上那道裂缝还在，楼下卖豆浆的喇叭喊到第三声。她抓起手机，屏幕上写着六月九日，星期二。',
  '她刷牙的时候水龙头呛了一口，溅湿了袖子。母亲在厨房喊：“鸡蛋只剩一个了，你吃还是我吃？”',
  '“你吃。”林晚套上外套，钥匙又一次掉在鞋柜后面，她蹲下去够了半天。',
  '楼道里的灯坏了一盏，三楼的孩子抱着球坐在台阶上，问她今天是不是星期二。她说是。',
  '她下楼，四十五路公交车正好进站。司机踩了一脚刹车，前排的老人把一袋橘子撒了满地。林晚弯腰去捡，第三个橘子滚到一双黑皮鞋旁边。',
  '穿黑皮鞋的男人没有动。他把背包抱在胸前，拉链缝里露出一截红色的电线。',
  '后排两个学生在背课文，背到“多情自古伤离别”就卡住了，一个推另一个，笑成一团。',
  '车过跨江大桥，老人问：“姑娘，你脸怎么这么白？”林晚说：“我没睡好。”',
  '江面上有一艘运沙船，船尾的红旗卷在旗杆上。售票的广播报了下一站，声音断断续续。',
  '一辆白色面包车并到左边，司机按了两声喇叭，骂了一句，面包车又退了回去。',
  '桥中间，男人站起来，看了一眼手表。林晚听见咔的一声，像打火机。',
  '学生还在笑。老人剥开一个橘子，递到她面前，说：“吃一口，甜的。”',
  '白光从车尾卷过来，她最后看见的是那个橘子，停在车门的台阶上。',
]
const SAME_DAY = [
  '七点整，闹钟响了。林晚睁开眼，天花板上那道裂缝还在，楼下卖豆浆的喇叭喊到第三声。她抓起手机，屏幕上还是六月九日，星期二。',
  '她没有刷牙。母亲在厨房喊：“鸡蛋只剩一个了，你吃还是我吃？”',
  '“你吃。妈，今天别出门。”林晚套上外套，先伸手接住了那串要掉到鞋柜后面的钥匙。',
  '楼道里的灯坏了一盏，三楼的孩子抱着球坐在台阶上，问她今天是不是星期二。她说，你回家去，把门锁上。',
  '她跑下楼，四十五路公交车正好进站。司机踩了一脚刹车，前排的老人把一袋橘子撒了满地。林晚没有去捡，眼睛跟着第三个橘子，滚到一双黑皮鞋旁边。',
  '穿黑皮鞋的男人没有动。他把背包抱在胸前，拉链缝里露出一截红色的电线。这一次她数清楚了，是两截。',
  '后排两个学生在背课文，背到“多情自古伤离别”就卡住了。林晚回头接了一句：“更那堪冷落清秋节。”两个人都愣住了。',
  '车过跨江大桥，老人问：“姑娘，你脸怎么这么白？”林晚说：“大爷，下一站您一定要下车。”',
  '江面上有一艘运沙船，船尾的红旗卷在旗杆上。售票的广播报了下一站，声音断断续续。',
  '一辆白色面包车并到左边，司机按了两声喇叭，林晚记下了车牌的后三位。',
  '桥中间，男人站起来，看了一眼手表。林晚扑过去按住他的手，听见咔的一声，像打火机。',
  '学生不笑了。老人剥开的橘子掉在地上，滚出去很远。',
  '白光从两个人中间炸开，她最后看见的是那个橘子，停在车门的台阶上。',
]
const DAY = FIRST_DAY.join('\n\n')

it.each([marked(...FIRST_DAY, ...SAME_DAY), [...FIRST_DAY, ...SAME_DAY].join('\n\n')])(
  'keeps a day that is told twice (%#)',
  (reply) => {
    expect(readManuscript(reply)).toBe([...FIRST_DAY, ...SAME_DAY].join('\n\n'))
  },
)

it('keeps one of two writings that are the same, and asks about one that was revised', () => {
  expect(readManuscript(marked(...FIRST_DAY, ...FIRST_DAY))).toBe(DAY)
  const revised = FIRST_DAY.map((line, at) => (at % 3 === 1 ? line.replace(/，|。/, '，却') : line))
  for (const between of [[], ['---']])
    expect(doubtAbout(readManuscript(marked(...FIRST_DAY, ...between, ...revised)), {})).toBe('AI 可能把全文写了两遍')
  expect(doubtAbout([...FIRST_DAY, ...SAME_DAY].join('\n'), {})).toBeUndefined()
})

it.each([
  '（由于篇幅所限，以上为本章前半部分，请回复“继续”查看后半部分。）',
  '（由于篇幅限制，后续场次请回复“继续”获取）',
  '（因篇幅限制，后续内容省略）',
  '（字数已达上限，如需继续请告诉我）',
  '【未完，回复“继续”接着写】',
  '（第二场至第四场同上，略）',
  '（其余台词保持不变，故省略）',
  '以上是本章的前半部分，由于篇幅限制，后续内容请回复“继续”。',
  '> **（由于篇幅限制，后半章请回复“继续”）**',
])('offers a text first that says that it is but a part: %s', (note) => {
  const inside = readManuscript(marked(...FIRST_DAY, note))
  const behind = readManuscript(`${marked(...FIRST_DAY)}\n\n${note}`)
  for (const text of [inside, behind, readManuscript(`${DAY}\n\n${note}`)])
    expect(doubtAbout(text, { length: 2000 })).toBe('AI 略去了一部分')
})

it.each([
  '（此处省略一万字）',
  '【系统：请继续。】',
  '（未完待续）',
  '（灯灭，继续）',
  '（本章完，回复“继续”写下一章）',
  '天色同上。',
  '（镜头不变）',
  '不变。',
  '【原文】',
  '其余人都没有变。',
])('takes a story for whole that says: %s', (line) => {
  expect(doubtAbout(`${DAY}\n\n${line}`, { length: 2000 })).toBeUndefined()
})

it('offers a text first that goes round in a circle, and one in which nothing has changed', () => {
  const circle = Array<string>(59).fill('她沿着河堤往前走，手里攥着那封信，脚步越来越快，夜色越来越深。').join('\n')
  expect(doubtAbout(`${DAY}\n${circle}`, { length: 2000 })).toBeDefined()
  expect(doubtAbout(DAY, { replaced: FIRST_DAY.join('\n') })).toBeDefined()
})

it('a chapter does not begin with the last lines of the one before', () => {
  const before = [...FIRST_DAY, ...SAME_DAY.slice(0, 2)].join('\n')
  const text = readManuscript(marked(FIRST_DAY.at(-1)!, ...SAME_DAY.slice(0, 2), ...SAME_DAY.slice(2)), {
    before,
  } as object)
  expect(text).toBe(SAME_DAY.slice(2).join('\n\n'))
})

const script = (number: number) =>
  [
    `第${number}集：退婚`,
    `${number}-1 日 内 林家客厅`,
    '△ 林晚拿出账本，摔在桌上。',
    `林晚（冷着脸）：第${number}份证据都在这里，签字。`,
    '△ 周衡一把夺过账本，撕成两半。',
    '林晚（冷笑）：那是复印件。',
  ].join('\n')

it('offers a script first that is the episode before', () => {
  const context = { chapterTitle: '第3集：退婚', previousEpisodeHandoff: { endingText: script(2) } } as object
  expect(doubtAboutDraft(script(2), context)).toBeDefined()
  expect(doubtAboutDraft(script(3), context)).toBeUndefined()
})
