import { expect, it } from 'vitest'
import { scriptChangesFor, withStandingSegments } from './standing-segments'
import { withSceneHead } from './told-lines'

const standingSegments = (storyboard: string, before: string, now: string) =>
  scriptChangesFor(storyboard, before, now).segments.flatMap(({ video, isOld }) => (isOld ? [] : video))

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
  [
    'a scene between, which moves the numbers',
    (text: string) => text.replace('7-2', '7-2 江边\n沈念：嗯。\n7-3'),
    [1, 2],
  ],
  [
    'a scene between, whose number has a letter',
    (text: string) => text.replace('7-2', '7-1A 江边 夜 外\n沈念：嗯。\n7-2'),
    [1, 2],
  ],
  ['a scene more', (text: string) => `${text}\n7-3 江边 夜 外\n沈念：我回来了。`, [1, 2]],
])('of a script that has changed in %s, the other segments stand', (_, change, standing) =>
  expect(standingSegments(STORYBOARD, SCRIPT, change(SCRIPT))).toEqual(standing),
)

it.each([
  ['a speech', '站住', '还给我'],
  ['an action', '抢走赵妈的布包', '烧了赵妈的布包'],
  ['the place', '面馆门口', '江边'],
])('a segment in which the author has corrected %s as in the script is of that', (_, former, present) => {
  const storyboard = `${STORYBOARD.replace('抢走\n', '抢走\n场景：面馆门口\n')}\n- 黑衣人甲下车，抢走赵妈的布包`
  const script = SCRIPT.replace(former, present)
  expect(standingSegments(storyboard, SCRIPT, script)).toEqual([1])
  expect(standingSegments(storyboard.replace(former, present), SCRIPT, script)).toEqual([1, 2])
  expect(standingSegments(storyboard.replace(former, present), SCRIPT, SCRIPT.replace(former, '嗯'))).toEqual([1])
})

it('tells what the script says in the place of a segment by now, and which scenes no segment tells', () => {
  const rewritten = SCRIPT.replace(
    /7-2.*/s,
    '7-2 江边 夜 外\n沈念：还给我！\n黑衣人：休想。\n7-3 船上 夜 内\n沈念：靠岸。',
  )
  const { segments, newScenes } = scriptChangesFor(STORYBOARD, SCRIPT, rewritten)
  expect(segments.map(({ isOld }) => isOld)).toEqual([false, true])
  expect(segments[1]?.lines).toEqual(expect.arrayContaining(['7-2 江边 夜 外', '沈念：还给我！', '黑衣人：休想。']))
  expect(newScenes).toEqual(['7-3 船上 夜 内'])
  const longer = `${SCRIPT}\n7-3 船上 夜 内\n沈念：靠岸。`
  // Its head may have stood there already.
  for (const before of [SCRIPT, longer.replace(/\n.*$/, '')])
    expect(scriptChangesFor(STORYBOARD, before, longer)).toMatchObject({ newScenes: ['7-3 船上 夜 内'] })
})

it('a segment that has left out its new speech lacks that alone, and its neighbours stand', () => {
  const now = SCRIPT.replace('面馆门口', '江边').replace('站住！', '还给我！')
  const output = STORYBOARD.replace('站住！', '哼。')
  const source = scriptChangesFor(STORYBOARD, SCRIPT, now).sourceWith(2, output)
  const standing = [now, now.replace('还给我！', '站住！'), now.replace(/\n沈念（追.*$/, '')].map((script) =>
    standingSegments(output, source, script),
  )
  expect(standing).toEqual([[1], [1], [1, 2]])
})

const segment = (video: number, title: string, ...said: string[]) =>
  [`## 视频编号 0${video}｜${title}`, '### 镜头01（0–3秒｜近景）', ...said.map((words) => `- “${words}”`)].join('\n')

it.each([
  [['大小姐，夫人当年不是病死的。', '柳如玉签的字？'], ['站住！']],
  [['大小姐，夫人当年不是病死的。'], ['柳如玉签的字？', '站住！']],
  [['大小姐，夫人当年不是病死的。'], ['柳如玉签的字？'], ['站住！']],
])(
  'an episode that has taken in another one keeps its own segments, however the new split is cut: %j %j',
  (...told) => {
    const script = `${SCRIPT}\n7-3 江边 夜 外\n沈念：我回来了。`
    const blocks = [...told, ['我回来了。']].map((said, at) => segment(at + 1, '新写', ...said))
    const next = ['# 自动分镜', ...blocks, '## 自检', '- 已核对'].join('\n')
    const former = { storyboard: STORYBOARD, script: SCRIPT }
    const result = withStandingSegments(next, former, script)
    expect(result.kept).toEqual([1, 2])
    // Whoever has ordered more segments gets them.
    const { kept } = withStandingSegments(next, { ...former, hasOtherCount: true }, script)
    expect(kept).toEqual(told.length > 2 ? [3] : [1, 2])
    const titles = [...result.storyboard.matchAll(/^## .*/gm)].map(([line]) => line)
    expect(titles).toEqual(['01｜证词', '02｜抢走', '03｜新写'].map((head) => `## 视频编号 ${head}`).concat('## 自检'))
  },
)

/** Three scenes of two segments each. */
const LONG = ['仓库', '码头', '船上'].flatMap((place, at) => [
  `1-${at + 1} ${place} 夜 内`,
  '人物：林晚、顾言',
  `△${place}的灯亮了。`,
  `林晚：${place}里有人。`,
  `顾言：${place}不能待了。`,
])
const FILMED = ['仓库', '码头', '船上'].flatMap((place, at) => [
  segment(at * 2 + 1, place, `${place}里有人。`),
  segment(at * 2 + 2, place, `${place}不能待了。`),
])

it.each([
  [
    ['三年前，我死在雪里。', '这一世，我要他偿命。'],
    ['他们都说我死了。', '可我今晚回来了。'],
  ],
  [['三年前，我死在雪里。'], ['他们都说我死了。', '可我今晚回来了。']],
  [['三年前，我死在雪里。', '这一世，我要他偿命。'], ['他们都说我死了。']],
])('what is told above the first head is the same scene once it is rewritten: %j', (former, present) => {
  const [before, now] = [former, present].map((said) => [...said.map((words) => `旁白：${words}`), ...LONG].join('\n'))
  const changes = scriptChangesFor(segment(1, '雪夜', ...former), before!, now!)
  expect(changes).toMatchObject({ segments: [{ isGone: false }], newScenes: [] })
})

const withHarbour = (...said: string[][]) =>
  FILMED.toSpliced(2, 2, ...said.map((words, at) => segment(at + 3, '码头', ...words)))
const movedToFront = FILMED.toSpliced(4, 1).toSpliced(0, 0, FILMED[4]!)

it.each<[string, string[], string[], number[], number[]]>([
  ['an action stands above the first scene', FILMED, ['△雨下了一夜。', ...LONG], [1], []],
  ['it begins with the end of the scene before', FILMED, ['林晚：走。', '顾言：去哪？', ...LONG], [], []],
  ['it is night by now', FILMED, LONG.with(5, '1-2 码头 日 外'), [3, 4], []],
  ['its first scene has lost its head', FILMED, LONG.slice(1), [1, 2], []],
  ['half of its first scene has gone to the episode before, with the head', FILMED, LONG.slice(4), [], [1]],
  ['a scene and a half have gone to the episode before', FILMED, LONG.slice(9), [], [1, 2, 3]],
  ['a scene is cut', FILMED, LONG.toSpliced(5, 5), [], [3, 4]],
  [
    'a scene is cut whose speeches are told in parts',
    withHarbour(['码头里有'], ['码头不能']),
    LONG.toSpliced(5, 5),
    [],
    [3, 4],
  ],
  ['a scene is cut that is told without words', withHarbour([], []), LONG.toSpliced(5, 5), [], [3, 4]],
  ['its second half is another episode by now', FILMED, LONG.slice(0, 5), [], [3, 4, 5, 6]],
  ['a speech is cut', FILMED, LONG.toSpliced(9, 1), [], [4]],
  ['the speech behind an action is cut', FILMED, LONG.toSpliced(8, 1), [3], []],
  ['the last speech of a segment is corrected', FILMED, LONG.with(8, '林晚：码头上没人。'), [3], []],
  ['a segment was moved to the front, and its speech is corrected', movedToFront, LONG.with(13, '林晚：谁？'), [5], []],
  ['a segment was moved to the front, and another one is corrected', movedToFront, LONG.with(3, '林晚：谁？'), [1], []],
])('where %s, only what tells it is old', (_, storyboard, script, changed, gone) => {
  const { segments } = scriptChangesFor(storyboard.join('\n'), LONG.join('\n'), script.join('\n'))
  const old = segments.filter(({ isOld }) => isOld)
  expect(old.flatMap(({ video, isGone }) => (isGone ? [] : video))).toEqual(changed)
  expect(old.flatMap(({ video, isGone }) => (isGone ? video : []))).toEqual(gone)
})

it('a picture or a caption behind a label is told by whoever shows it, and one that nobody shows by those beside it', () => {
  const script = [
    '1-1 仓库 夜 内',
    '人物：林晚',
    '林晚：谁？',
    '字幕：三年后，雾港',
    '画面：铁门慢慢合上。',
    '林晚：走。',
  ]
  const [first, last] = [segment(1, '仓库', '谁？'), segment(4, '仓库', '走。')]
  const [caption, gate] = [`${segment(2, '仓库')}\n- 字幕：三年后，雾港`, `${segment(3, '仓库')}\n- 铁门慢慢合上`]
  const standing = (storyboard: string[], now: string[]) =>
    standingSegments(storyboard.join('\n'), script.join('\n'), now.join('\n'))
  expect(standing([first, caption, gate, last], script.with(3, '字幕：七年后，北岸'))).toEqual([1, 3, 4])
  expect(standing([first, caption, gate, last], script.with(4, '画面：江上起了雾。'))).toEqual([1, 2, 4])
  expect(standing([first, gate, last], script.with(3, '字幕：七年后，北岸'))).toEqual([4])
})

it('what stood above the first head, and has gone to the episode before, is no head', () => {
  const { segments } = scriptChangesFor(FILMED.join('\n'), LONG.slice(3).join('\n'), LONG.slice(5).join('\n'))
  expect(segments.flatMap(({ video, isGone }) => (isGone ? video : []))).toEqual([1, 2])
})

it.each([
  '顾言吹灭了灯',
  // 愣住 is too short to say who films it.
  '顾言吹灭了灯，愣住',
])('a segment that has lost its speech is not gone while it tells an action of the script: %s', (action) => {
  const script = ['1-1 仓库 夜 内', '林晚：谁在那里？', `△${action}。`, '顾言：别出声。']
  const storyboard = [segment(1, '仓库', '谁在那里？'), segment(2, '仓库', '别出声。'), '- 顾言吹灭了灯，没有动']
  const { segments } = scriptChangesFor(storyboard.join('\n'), script.join('\n'), script.slice(0, 3).join('\n'))
  expect(segments).toMatchObject([{ isOld: false }, { isOld: true, isGone: false }])
})

it('a silent segment at the end still tells its action once the one before has taken over a speech behind that', () => {
  const script = ['1-1 仓库 夜 内', '林晚：谁在那里？', '△顾言吹灭了灯。', '顾言：别出声。']
  const storyboard = [segment(1, '仓库', '谁在那里？', '别出声。'), segment(2, '仓库')].join('\n')
  expect(standingSegments(storyboard, script.join('\n'), script.toSpliced(2, 1).join('\n'))).toEqual([])
})

it('an action that two segments film word for word is told by both, and keeps one that has lost its speech', () => {
  const action = '沈砚把灯笼挂上旧仓的封条，日期是假的。'
  const script = [
    '1-1 码头 夜 外',
    '沈砚：走。',
    `△${action}`,
    '林晚：日期是假的？',
    '顾言：推开门。',
    '林晚：别回头。',
  ]
  const board = [segment(1, '码头', '走。'), segment(2, '码头', '日期是假的？'), `- ${action}`]
  const twice = [...board, segment(3, '码头', '推开门。', '别回头。'), `- ${action}`].join('\n')
  const changed = script.with(2, '△雨停了。').join('\n')
  expect(standingSegments(twice, script.join('\n'), changed)).toEqual([1])

  const cut = script.toSpliced(3, 3).join('\n')
  const { segments } = scriptChangesFor(board.join('\n'), script.slice(0, 4).join('\n'), cut)
  expect(segments.map(({ isGone }) => isGone)).toEqual([false, false])
})

it('an action is old only where it is filmed, beside a speech, between two or at the end of a scene', () => {
  const script = [
    '1-1 仓库 夜 内',
    '林晚：谁？',
    '△她推开茶杯。杯子倒了。',
    '1-2 码头 夜 外',
    '△顾言解开船绳。',
    '顾言：走。',
    '△林晚跳上船，把缆绳扔给了顾言。',
  ]
  const storyboard = [segment(1, '仓库', '谁？'), segment(2, '仓库'), '- 林晚推开茶杯', '- 杯子倒了']
  const harbour = [segment(3, '码头'), '- 顾言解开船绳', segment(4, '码头', '走。'), '- 林晚跳上船']
  const board = [...storyboard, ...harbour, segment(5, '码头'), '- 把缆绳扔给了顾言'].join('\n')
  const standing = [2, 4, 6].map((line) =>
    standingSegments(board, script.join('\n'), script.with(line, '△雨停了。').join('\n')),
  )
  expect(standing).toEqual([
    [1, 3, 4, 5],
    [1, 2, 4, 5],
    [1, 2, 3],
  ])
})

it('an action that ends with a sound is old only where the one or the other is filmed', () => {
  const script = ['1-1 仓库 夜 内', '林晚：谁？', '△停了三天的钟忽然响了。当，当。', '顾言：走。']
  const [first, second] = [segment(1, '仓库', '谁？'), segment(2, '仓库', '走。')]
  const [clock, sound] = ['- 停了三天的钟忽然响了', '- 3–6秒｜当，当']
  const standing = [
    [first, second, clock, sound],
    [first, clock, second, sound],
  ].map((board) => standingSegments(board.join('\n'), script.join('\n'), script.with(2, '△雨停了。').join('\n')))
  expect(standing).toEqual([[1], []])
})

it('an action is not filmed by the segment that only begins where it has ended', () => {
  const script = ['1-1 仓库 夜 内', '林晚：谁？', '△停了三天的钟忽然响了。两人同时回头。', '顾言：走。']
  const first = [segment(1, '仓库', '谁？'), '- 停了三天的钟忽然响了', '- 两人同时回头', '←衔接至：两人都望着钟']
  const board = [...first, segment(2, '仓库', '走。'), '←承上：两人同时回头看钟；光影与摄像：不变'].join('\n')
  expect(standingSegments(board, script.join('\n'), script.with(2, '△雨停了。').join('\n'))).toEqual([2])
})

it('a new split after that keeps the segments beside it', () => {
  const script = ['1-1 仓库 夜 内', '林晚：谁？', '△停了三天的钟忽然响了。当，当。', '顾言：走。']
  const board = (title: string, ...filmed: string[]) =>
    [segment(1, title, '谁？'), segment(2, title), ...filmed, segment(3, title, '走。')].join('\n')
  const former = { storyboard: board('仓库', '- 停了三天的钟忽然响了', '- 3–6秒｜当，当'), script: script.join('\n') }
  const { kept } = withStandingSegments(board('新写', '- 雨停了'), former, script.with(2, '△雨停了。').join('\n'))
  expect(kept).toEqual([1, 3])
})

it.each([
  ['in the same scene', '', []],
  ['in the next one', '1-2 码头 夜 外\n', [2]],
  ['in the next one but one', '1-2 船上 夜 内\n△灯灭了。\n1-3 码头 夜 外\n', [2]],
])('who films an action in other words is not taken for current beside 林晚抬眼 %s', (_, between, standing) => {
  const script = `1-1 仓库 夜 内\n林晚：谁？\n△林晚抬头。\n${between}顾言：走。`
  const board = [segment(1, '仓库', '谁？'), '- 她仰起脸', segment(2, '码头', '走。'), '- 林晚抬眼'].join('\n')
  expect(standingSegments(board, script, script.replace('抬头', '睡着了'))).toEqual(standing)
  // Nobody knows with which segment a scene without speech was filmed.
  if (script.includes('灯')) expect(standingSegments(board, script, script.replace('灯灭了', '灯亮了'))).toEqual([])
})

it('a scene that has changed its place is filmed already', () => {
  const script = [...LONG.slice(0, 5), ...LONG.slice(10), ...LONG.slice(5, 10)].join('\n')
  const { segments, newScenes } = scriptChangesFor(FILMED.join('\n'), LONG.join('\n'), script)
  expect([segments.some(({ isOld }) => isOld), newScenes.length]).toEqual([false, 1])
  const places = ['仓库', '船上', '码头']
  const next = places.map((place, at) => segment(at + 1, '新写', `${place}里有人。`, `${place}不能待了。`)).join('\n')
  const result = withStandingSegments(next, { storyboard: FILMED.join('\n'), script: LONG.join('\n') }, script)
  expect(result.kept).toEqual([1, 2, 3, 4, 5, 6])
  expect(result.storyboard.match(/(?<=｜).{2}$/gm)).toEqual(['仓库', '仓库', '船上', '船上', '码头', '码头'])
})

it.each([
  ['below the same head', LONG.slice(5, 7)],
  ['without a head', []],
])('the second half of a scene is filmed where another episode begins with it, %s', (_, head) => {
  const former = { storyboard: FILMED.join('\n'), script: LONG.join('\n'), scriptThere: LONG.slice(0, 9).join('\n') }
  const said = [LONG[9]!, ...LONG.slice(13)].map((line) => line.split('：')[1]!)
  const next = said.map((words, at) => segment(at + 1, '新写', words)).join('\n')
  const script = withSceneHead([...head, ...LONG.slice(9)].join('\n'), former.script)
  expect(withStandingSegments(next, former, script).kept).toEqual([1, 2, 3])
})

it('a scene that has come from another episode is filmed already, though what stood above it there has stayed', () => {
  const scene = LONG.slice(5, 10)
  const scriptThere = '△顾言解开了船绳。'
  const storyboard = [segment(1, '江边'), '- 顾言解开了船绳', ...FILMED.slice(2, 4)].join('\n')
  const next = [segment(1, '新写', '仓库里有人。'), segment(2, '新写', '码头里有人。', '码头不能待了。')].join('\n')
  const script = [...LONG.slice(0, 5), ...scene].join('\n')
  const former = { storyboard, scriptThere, script: [scriptThere, ...scene].join('\n') }
  const result = withStandingSegments(next, former, script)
  expect(result.storyboard.match(/(?<=｜).{2}$/gm)).toEqual(['新写', '码头', '码头'])
})

it('where a line stands for the head of a scene, the speech below it stays with its segment', () => {
  const script = ['1-1 仓库 夜 内', '林晚：谁在里面？', '1-2 码头 夜 外', '顾言：走。', '林晚：别回头。']
  const storyboard = [segment(1, '仓库', '谁在里面？'), segment(2, '码头', '走。', '别回头。')].join('\n')
  const changed = script.with(2, '△雨停了。').with(3, '顾言：快走。')
  const { segments } = scriptChangesFor(storyboard, script.join('\n'), changed.join('\n'))
  expect(segments.map(({ lines }) => lines)).toEqual([changed.slice(0, 2), changed.slice(2)])
})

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

const filmed = (...told: string[][]) =>
  told.map((said, at) => segment(at + 1, said.join(''), ...said.map((place) => `${place}里有人。`))).join('\n')

it.each([
  ['films a new scene with an old one', [['仓库'], ['码头'], ['船上']], [['仓库'], ['码头'], ['船上', '灯塔']], [1, 2]],
  ['leaves out a scene', [['仓库'], ['码头'], ['船上']], [['码头'], ['灯塔']], [1, 2, 3]],
  [
    'begins with a later speech, as before',
    [['船上'], ['仓库'], ['船上']],
    [['船上'], ['仓库'], ['船上'], ['灯塔']],
    [1, 2, 3],
  ],
])('a new split that %s loses nothing that is told', (_, before, next, kept) => {
  const script = (places: string[]) =>
    places.flatMap((place) => [`1-1 ${place} 夜 内`, `林晚：${place}里有人。`]).join('\n')
  const places = ['仓库', '码头', '船上']
  const former = { storyboard: filmed(...before), script: script(places) }
  const result = withStandingSegments(filmed(...next), former, script([...places, '灯塔']))
  expect(result.kept).toEqual(kept)
  const titles = [...before.slice(0, kept.length), ...next.slice(-1)].map((told) => told.join(''))
  expect(result.storyboard.match(/(?<=^## .*｜).+/gm)).toEqual(titles)
})
