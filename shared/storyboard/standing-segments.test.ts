import { expect, it } from 'vitest'
import { scriptChangesFor, withStandingSegments } from './standing-segments'

const standingSegments = (storyboard: string, before: string, now: string) =>
  scriptChangesFor(storyboard, before, now).segments.flatMap(({ video, isStanding }) => (isStanding ? video : []))

const SCRIPT = [
  '第7集 赵妈的证词',
  '7-1 面馆 夜 内',
  '△赵妈认出沈念，眼泪落进面汤里。',
  '赵妈（哽咽）：大小姐，夫人当年不是病死的。',
  '沈念（翻开）：柳如玉签的字？',
  '7-2 面馆门口 夜 外',
  '△黑衣人甲下车，抢走赵妈的布包。',
  '沈念（追出两步）：站住！',
].join('\n')
const STORYBOARD = [
  '## 视频编号 01｜证词',
  '### 镜头01（0–3秒｜近景）',
  '- 赵妈：“大小姐，夫人当年不是病死的。”',
  '- 沈念：“柳如玉签的字？”',
  '## 视频编号 02｜抢走',
  '### 镜头01（0–3秒｜近景）',
  '- 沈念追出两步，喊道：“站住！”',
].join('\n')

it('does not take 人物：赵妈、沈念 of a later scene for a speech', () => {
  const script = SCRIPT.replace('夜 内\n', '夜 内\n人物：赵妈、沈念\n').replace('夜 外\n', '夜 外\n人物：赵妈、沈念\n')
  const storyboard = STORYBOARD.replaceAll('### 镜头01', '人物：赵妈、沈念\n### 镜头01')
  expect(standingSegments(storyboard, script, script.replace('站住', '还给我'))).toEqual([1])
})

it.each([
  ['nothing', (text: string) => text, [1, 2]],
  ['its number', (text: string) => text.replaceAll('7', '8'), [1, 2]],
  ['a speech', (text: string) => text.replace('站住', '还给我'), [1]],
  ['an action', (text: string) => text.replace('眼泪', '汗水'), [2]],
  ['a place', (text: string) => text.replace('面馆门口', '江边'), [1]],
  ['a scene more', (text: string) => `${text}\n7-3 江边 夜 外\n沈念：我回来了。`, [1, 2]],
])('of a script that has changed in %s, the other segments stand', (_, change, standing) =>
  expect(standingSegments(STORYBOARD, SCRIPT, change(SCRIPT))).toEqual(standing),
)

it('tells what the script says in the place of a segment by now, and which scenes no segment tells', () => {
  const rewritten = SCRIPT.replace(
    /7-2.*/s,
    '7-2 江边 夜 外\n沈念：还给我！\n黑衣人：休想。\n7-3 船上 夜 内\n沈念：靠岸。',
  )
  const { segments, newScenes } = scriptChangesFor(STORYBOARD, SCRIPT, rewritten)
  expect(segments.map(({ isStanding }) => isStanding)).toEqual([true, false])
  expect(segments[1]?.lines).toEqual(expect.arrayContaining(['7-2 江边 夜 外', '沈念：还给我！', '黑衣人：休想。']))
  expect(newScenes).toEqual(['7-3 船上 夜 内'])
  const longer = `${SCRIPT}\n7-3 船上 夜 内\n沈念：靠岸。`
  expect(scriptChangesFor(STORYBOARD, SCRIPT, longer)).toMatchObject({ newScenes: ['7-3 船上 夜 内'] })
})

const segment = (video: number, title: string, ...said: string[]) =>
  [`## 视频编号 0${video}｜${title}`, '### 镜头01（0–3秒｜近景）', ...said.map((words) => `- “${words}”`)].join('\n')

it.each([
  [
    'alike',
    [segment(1, '新写', '大小姐，夫人当年不是病死的。', '柳如玉签的字？'), segment(2, '新写', '站住！')],
    [1, 2],
  ],
  [
    'otherwise',
    [segment(1, '新写', '大小姐，夫人当年不是病死的。'), segment(2, '新写', '柳如玉签的字？', '站住！')],
    [1, 2],
  ],
  [
    'into more',
    [
      segment(1, '新写', '大小姐，夫人当年不是病死的。'),
      segment(2, '新写', '柳如玉签的字？'),
      segment(3, '新写', '站住！'),
    ],
    [3],
  ],
])(
  'of an episode that has taken in another one, the former segments stand where the new ones are cut %s',
  (_, told, kept) => {
    const script = `${SCRIPT}\n7-3 江边 夜 外\n沈念：我回来了。`
    const last = segment(told.length + 1, '江边', '我回来了。')
    const next = ['# 自动分镜', ...told, last, '## 自检', '- 已核对'].join('\n')
    const result = withStandingSegments(next, { storyboard: STORYBOARD, script: SCRIPT }, script)
    expect(result.kept).toEqual(kept)
    const titles = [...result.storyboard.matchAll(/^## .*/gm)].map(([line]) => line)
    const heads = kept.length > 1 ? ['01｜证词', '02｜抢走'] : ['01｜新写', '02｜新写', '03｜抢走']
    expect(titles).toEqual([...heads.map((head) => `## 视频编号 ${head}`), last.split('\n')[0], '## 自检'])
  },
)

it('a new split tells a changed scene anew', () => {
  const script = SCRIPT.replace('站住', '还给我')
  const next = [
    segment(1, '新写', '大小姐，夫人当年不是病死的。', '柳如玉签的字？'),
    segment(2, '新写', '还给我！'),
  ].join('\n')
  const result = withStandingSegments(next, { storyboard: STORYBOARD, script: SCRIPT }, script)
  expect(result.kept).toEqual([1])
  expect(result.storyboard).toMatch(/01｜证词[\s\S]*02｜新写/)
})
