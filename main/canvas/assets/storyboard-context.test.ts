import { parseStoryboardVideos } from '@shared/canvas/storyboard-videos'
import { cloneCharacters } from '@shared/characters/normalize'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { toldStyle } from '@shared/storyboard/present-style'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { compileScriptSplitProductionDocument } from '@shared/storyboard/units/compile'
import { productionInput } from '@shared/storyboard/units/document-input'
import { aChapter, aWorkspace } from '@shared/testing/builders'
import { createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { createCustomVisualStyleProfile } from '@shared/visual-style/custom-profile'
import { replaceStyle } from '@shared/visual-style/profile-changes'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { expect, it, vi } from 'vitest'
import { videoRequest } from '../../../canvas/backend/runs/requests'
import { noticesOf } from '../../../canvas/board/card-notices'
import { chooseFor } from '../../../canvas/board/choices'
import { EMPTY_BOARD } from '../../../canvas/board/new-card'
import { importStoryboard } from '../../../canvas/board/storyboard-import'
import { describeOrder } from '../../../canvas/board/storyboard-wish'
import { managedAssetsForChapter } from './episode-assets'
import { createManagedAssetIndexes } from './managed-index'
import { storyboardContext } from './storyboard-context'

const image = (name: string) => `assets/projects/p1/pictures/${name}.png`
const MULTIMODAL = {
  modelsByType: {
    ...{ agent: [], text: [], image: [], audio: [], lipsync: [] },
    video: [{ value: 'model', label: '', videoModes: [{ value: 'multimodal', allowedInputs: { image: 9 } }] }],
  },
}

const storyboardOf = (...segments: string[]) => ({
  ...{ id: 'd1', chapterId: 'c1', title: '分镜', content: segments.join('\n\n'), skillId: AUTO_STORYBOARD_SKILL_ID },
  ...{
    sourceChapterContentHash: 'hash',
    storyboardOptions: normalizeStoryboardOptions({
      ...{ scriptSplitStoryboardAspectRatio: '9:16', scriptSplitStoryboardDuration: '15' },
    }),
  },
})

/** The cards that the storyboard brings to the canvas, each with the pictures that its order sends. */
function orderAll(workspace: ProjectWorkspace, drawnAt?: (source: string) => string | undefined) {
  const index = createManagedAssetIndexes()('p1', workspace)
  const context = storyboardContext(index, workspace, 'd1', 'short-drama', drawnAt)
  const { videos } = parseStoryboardVideos(workspace.chapterParallelDocuments[0]!.content)
  const episodeAssets = managedAssetsForChapter(index, workspace, 'c1', '')
  const source = { projectId: 'p1', chapterId: 'c1', documentId: 'd1' }
  const { content, result } = importStoryboard(EMPTY_BOARD, {}, { ...context, videos, source, episodeAssets })
  const orders = content.cards.map((card) => {
    const { body } = videoRequest(card, chooseFor(card, MULTIMODAL), 'request', index.assets)
    return body.images?.map((url) => /(\w+)\.png$/.exec(index.byId.get(url.split(':')[1]!)?.source ?? '')?.[1])
  })
  return { cards: content.cards, orders, warnings: result.warnings, assets: index.assets }
}

it('orders each segment with those whom it shows, and nobody for a name that is alike or only spoken', () => {
  const person = (id: string, name: string, more = {}) => ({ id, name, characterImages: [image(id)], ...more })
  const place = (id: string, name: string, more = {}) => ({ id, name, sceneImages: [image(id)], ...more })
  const workspace = aWorkspace({
    characters: [
      person('lin', '林晚'),
      person('linqing', '林晚晴'),
      person('zhou', '周屿'),
      person('su', '苏然', { tags: [{ label: '别名：苏老板' }] }),
      person('maid', '小翠'),
      person('cook', '小翠'),
    ],
    sceneLocations: [
      place('dock', '旧码头'),
      place('mud', '旧码头-退潮后的泥滩'),
      place('shop', '然记书店', { formerNames: ['旧书店'] }),
      place('room', '卧室'),
      place('otherRoom', '卧室'),
    ],
    chapters: [
      aChapter({
        assetAssociationOverrides: { excludedSceneLocationIds: ['otherRoom'], excludedCharacterIds: ['zhou'] } as never,
      }),
    ],
    chapterParallelDocuments: [
      storyboardOf(
        '## 视频编号 01｜泥滩\n- **人物**：林晚晴\n- **场景**：旧码头-退潮后的泥滩\n\n林晚晴走过旧码头，说：“林晚在卧室里。”\n苏然：旧书店见。',
        '## 视频编号 02｜书店\n- 人物：苏老板、周屿\n- 场景：旧书店\n\n- 0–3秒｜苏老板开门，店里没有林晚。对白：林晚走了。',
        '## 视频编号 03｜夜\n- 人物：林晚、小翠\n- 场景：卧室\n\n林晚关灯。',
        // As models write it, too.
        '## 视频编号 04｜灯\n人物：@林晚晴\n场景：@旧码头\n\n“@林晚 在卧室里。”林晚晴说。',
        '## 视频编号 05｜灯\n【人物】林晚晴\n【场景】旧码头\n\n| 画面 | 台词 |\n| --- | --- |\n| 苏然抬头 | 林晚在卧室里 |',
        '## 视频编号 06｜雪\n\n- 0–3秒｜林晚晴推开门，屋里没有林晚。',
      ),
    ] as never,
  })
  const { cards, orders, warnings, assets } = orderAll(workspace)
  expect(orders).toEqual([
    ['linqing', 'su', 'mud'],
    ['su', 'shop'],
    ['lin', 'room'],
    ['linqing', 'dock'],
    ['linqing', 'su', 'dock'],
    ['linqing'],
  ])
  expect(warnings).toEqual(['“小翠”有同名资产，没有带入图片，请在卡片里选择'])

  // The order calls them as the segment does, or its model could not tell who is meant.
  const { body } = videoRequest(cards[1]!, chooseFor(cards[1]!, MULTIMODAL), 'request', assets)
  expect(body.prompt).toMatch(/@图片1：角色 · 苏老板\n@图片2：场景 · 旧书店$/)

  // The person on the attached picture is called otherwise by now.
  const renamed = assets.map((asset) => ({
    ...asset,
    characterAppearances: asset.characterAppearances?.map((look) => ({ ...look, characterName: '苏青' })),
  }))
  const references = cards[1]!.references.map((held) => ({ ...held, label: held.label.replace('苏老板', '苏然') }))
  const earlier = { ...cards[1]!, references, segment: { ...cards[1]!.segment!, people: ['苏然'] } }
  for (const card of [cards[1]!, earlier])
    expect(describeOrder(card, chooseFor(card, MULTIMODAL), renamed)).toBe('9:16 · 15 秒')
})

it('orders looks and states as the segment names them, and nothing whose name is only a part of other words', () => {
  const look = (id: string, name: string, images = [image(id)]) => ({ id, name, images })
  const named = (id: string, name: string, more: object) => ({ id, name, ...more })
  const workspace = aWorkspace({
    characters: cloneCharacters([
      {
        ...{ id: 'lin', name: '林晚', characterImages: ['lin', 'wedding'].map(image) },
        appearanceVariants: [look('usual', '日常', [image('lin')]), look('wedding', '婚纱'), look('child', '八岁', [])],
      },
      { id: 'chu', name: '楚云深', characterImages: [image('chu')] },
      { id: 'rain', name: '小雨', characterImages: [image('rain')] },
    ]),
    sceneLocations: [
      named('day', '客厅', { sceneImages: [image('day')] }),
      named('night', '客厅-雨夜', { sceneImages: [image('night')] }),
    ],
    propItems: [
      named('letter', '信', { propImages: [image('letter')] }),
      named('sword', '剑', { propImages: [image('sword')] }),
    ],
    chapterParallelDocuments: [
      storyboardOf(
        '## 视频编号 01｜婚礼\n- 人物：林晚（婚纱）\n- 场景：客厅（雨夜）\n\n窗外下着小雨，林晚不敢相信，她慢慢走过客厅。',
        '## 视频编号 02｜剑\n- 人物：云深、林晚-八岁\n- 场景：客厅\n- 道具：剑\n\n楚云深慢慢抬头，剑眉微皱。\n小雨：你来了。',
        '## 视频编号 03｜敬酒\n- 出场人物：林晚【婚纱】',
        '## 视频编号 04｜回门\n- 人物：林晚：婚纱\n- 场景：客厅，雨夜',
        '## 视频编号 05｜梦\n| 人物 | 林晚（婚纱） |\n| --- | --- |\n| 场景 | 客厅（雨夜）、码头 |',
        '## 视频编号 06｜醒\n- 人物：楚云深，林晚，婚纱\n- 场景：客厅，夜里',
      ),
    ] as never,
  })
  const { orders, warnings } = orderAll(workspace)
  expect(orders).toEqual([
    ['wedding', 'night'],
    ['lin', 'chu', 'rain', 'day', 'sword'],
    ['wedding'],
    ['wedding', 'night'],
    ['wedding', 'night'],
    ['wedding', 'chu', 'day'],
  ])
  expect(warnings).toEqual(['“林晚-八岁”还没有图片，带入的是平时的形象'])
})

it('says on the card whose dress no picture shows', () => {
  const appearanceDescription = '女性，约二十岁，打着补丁的灰布长袍'
  const person = (id: string, name: string) => ({ id, name, characterImages: [image(id)], appearanceDescription })
  const workspace = aWorkspace({
    characters: cloneCharacters([person('su', '苏锦')]),
    chapterParallelDocuments: [
      storyboardOf(
        '## 视频编号 01｜册封\n- 人物：苏锦（绛红宫装）\n\n苏锦接旨。',
        '## 视频编号 02｜井边\n- 人物：苏锦（灰袍，湿发）\n\n苏锦打水。',
      ),
    ] as never,
  })
  const { cards, orders, warnings } = orderAll(workspace)
  expect(orders).toEqual([['su'], ['su']])
  expect(warnings).toEqual(['“苏锦（绛红宫装）”还没有图片，带入的是平时的形象'])
  expect(cards.map(noticesOf)).toEqual([['“苏锦（绛红宫装）”还没有图片，用的是平时的形象。'], []])
  // Its author has put another picture in its place.
  expect(noticesOf({ ...cards[0]!, references: [] })).toEqual([])
})

it('orders people by the short forms of foreign names, by former names, and in the disguise that another name means', () => {
  const look = (id: string, name: string) => ({ id, name, images: [image(id)] })
  const person = (id: string, name: string, more: object = {}) => ({ id, name, characterImages: [image(id)], ...more })
  const workspace = aWorkspace({
    characters: cloneCharacters([
      person('amy', '艾米·约翰逊'),
      person('ken', '佐藤健一'),
      person('gu', '顾惊鸿', { formerNames: ['小满'] }),
      {
        ...person('shen', '沈青禾', { tags: [{ label: '别名：鬼医' }] }),
        ...{ characterImages: ['shen', 'doctor'].map(image) },
        appearanceVariants: [look('usual', '日常'), look('doctor', '鬼医')],
      },
    ]),
    chapterParallelDocuments: [
      storyboardOf(
        '## 视频编号 01｜重逢\n- 人物：艾米、健一\n\n艾米放下酒杯。',
        '## 视频编号 02｜夜诊\n- 人物：鬼医、小满\n\n鬼医收起银针。',
        '## 视频编号 03｜晚膳\n- 人物：沈青禾\n\n沈青禾布菜。',
      ),
    ] as never,
  })
  expect(orderAll(workspace).orders).toEqual([['amy', 'ken'], ['gu', 'doctor'], ['shen']])
})

it('orders somebody who meets herself in both looks, and in the one that a field names whatever else calls her', () => {
  const look = (id: string, name: string) => ({ id, name, images: [image(id)] })
  const lin = {
    ...{ id: 'lin', name: '林晚', characterImages: ['lin', 'bride', 'child'].map(image) },
    appearanceVariants: [look('lin', '日常'), look('bride', '婚纱'), look('child', '八岁')],
  }
  const workspace = aWorkspace({
    characters: cloneCharacters([lin]),
    chapterParallelDocuments: [
      storyboardOf(
        '## 视频编号 01｜镜中\n- 人物：林晚（八岁）、林晚\n\n林晚看见八岁的自己。',
        '## 视频编号 02｜窗前\n- 人物：林晚（婚纱）\n\n@林晚 看向窗外。\n人物：林晚',
        '## 视频编号 03｜回忆\n- 人物：林晚（婚纱）\n\n- 人物：林晚（八岁）',
      ),
    ] as never,
  })
  expect(orderAll(workspace).orders).toEqual([['lin', 'child'], ['bride'], ['bride', 'child']])
})

it('sends nobody for an ordinary word, nor those who have left or are still to come', () => {
  const person = (id: string, name: string) => ({ id, name, characterImages: [image(id)] })
  const workspace = aWorkspace({
    characters: [person('wuchen', '无尘'), person('sword', '一剑'), person('wind', '清风'), person('plum', '冬梅')],
    chapterParallelDocuments: [
      storyboardOf(
        '## 视频编号 01｜剑冢\n- 人物：无尘\n\n### 镜头01\n- 画面：无尘一剑劈开石门，一阵清风吹过，院中冬梅开了。\n←衔接至：清风推门进来',
        '## 视频编号 02｜剑冢\n←承上：冬梅转身离开，无尘收剑\n- 人物：一剑\n\n### 镜头01\n- 画面：清风推门进来，一剑抬头。',
        '## 视频编号 03｜剑冢\n- 人物：无尘\n\n### 镜头01\n- 清风的手停在半空。\n- 冬梅：茶凉了。',
      ),
    ],
  } as never)
  expect(orderAll(workspace).orders).toEqual([['wuchen'], ['sword', 'wind'], ['wuchen', 'wind', 'plum']])
})

it('counts people without a card among those who have no picture, but no crowd, no voice and nobody whom the author left out', () => {
  const added = [{ id: 't0', name: '沈叔.png', path: 'assets/projects/p1/episodes/c1/t0.png', createdAt: '' }]
  const overrides = { excludedCharacterIds: ['zhou'], temporaryImages: added }
  const workspace = aWorkspace({
    characters: [{ id: 'zhou', name: '周屿' }],
    chapters: [aChapter({ assetAssociationOverrides: overrides as never })],
    chapterParallelDocuments: [
      storyboardOf(
        '## 视频编号 01｜渡口\n- 人物：林晚、老周（雨衣）、周屿、沈叔、旁白、围观群众\n\n老周拦住林晚。\n指代：C1=林晚\n- 人物：C1、老周',
        '## 视频编号 02｜渡口\n- 人物：无\n\n江面。',
      ),
    ] as never,
  })
  const { cards, assets } = orderAll(workspace)
  const lines = cards.map((card) => describeOrder(card, chooseFor(card, MULTIMODAL), assets))
  expect(lines).toEqual(['9:16 · 15 秒 · 2 人缺图', '9:16 · 15 秒'])
})

it('takes a picture that was added to the episode where its name stands, and not for a part of another', () => {
  const added = ['1.png', '林晚.png', '铜铃.png', '封条-标注.png'].map((name, at) => ({
    ...{ id: `t${at}`, name, path: `assets/projects/p1/episodes/c1/t${at}.png`, createdAt: '' },
  }))
  const workspace = aWorkspace({
    characters: [{ id: 'linqing', name: '林晚晴', characterImages: [image('linqing')] }],
    chapters: [aChapter({ assetAssociationOverrides: { temporaryImages: added } as never })],
    chapterParallelDocuments: [storyboardOf('## 视频编号 01｜渡口\n\n林晚晴摇响第1只铜铃，撕下封条。')] as never,
  })
  expect(orderAll(workspace).orders).toEqual([['linqing', 't2', 't3']])
})

it('says so when a segment shows more than can be ordered', () => {
  const characters = [...'赵钱孙李周吴郑王冯陈'].map((name, at) => ({
    ...{ id: `c${at}`, name: `老${name}`, characterImages: [image(`c${at}`)] },
  }))
  const names = characters.map(({ name }) => name)
  const segmentWith = (video: number, count: number) =>
    `## 视频编号 0${video}｜集会\n- 人物：${names.slice(0, count).join('、')}\n\n众人起身。`
  const chapterParallelDocuments = [storyboardOf(segmentWith(1, 9), segmentWith(2, 10))] as never
  const { orders, warnings } = orderAll(aWorkspace({ characters, chapterParallelDocuments }))
  expect(orders.map((order) => order?.length)).toEqual([9, 9])
  expect(warnings).toEqual(['视频 2 的图片太多，只带入了前 9 张，可在卡片里更换'])
})

it('orders the segments of a storyboard whose headings are not in form', () => {
  const characters = [{ id: 'lin', name: '林晚', characterImages: [image('lin')] }]
  // Two are numbered alike, and the canvas takes the first.
  const segments = [
    '视频编号 01｜灯**\n\n镜头1：林晚点灯。',
    '视频编号 02｜夜**\n\n镜头1：潮水退去。',
    '视频编号 02**\n\n林晚走了。',
  ].map((segment) => `**${segment}`)
  const chapterParallelDocuments = [storyboardOf(...segments)] as never
  expect(orderAll(aWorkspace({ characters, chapterParallelDocuments })).orders).toEqual([['lin'], []])
})

it('orders the pictures that the author has chosen for the episode, or for one of its segments', () => {
  const document = storyboardOf(
    ...['01', '03', '03'].map((number, at) => `## 视频编号 ${number}｜第${at}段\n\n林晚走过第${at}级石阶。`),
  )
  const bare = aWorkspace({ chapterParallelDocuments: [document] as never })
  const { units } = compileScriptSplitProductionDocument(productionInput(bare.chapterParallelDocuments[0]!))
  const chosenFor = (name: string, at: number) => ({
    ...{ assetKey: 'character:lin', imagePath: image(name) },
    ...{ segmentText: units[at]!.rawBlock, documentId: 'd1' },
  })
  const imageOverrides = [{ assetKey: 'character:lin', imagePath: image('blue') }, chosenFor('red', 1)]
  const ordersWith = (...more: object[]) =>
    orderAll(
      aWorkspace({
        characters: [{ id: 'lin', name: '林晚', characterImages: ['grey', 'blue', 'red', 'green'].map(image) }],
        chapters: [aChapter({ assetAssociationOverrides: { imageOverrides: [...imageOverrides, ...more] } as never })],
        chapterParallelDocuments: [document] as never,
      }),
    ).orders
  expect(ordersWith()).toEqual([['blue'], ['red']])
  // The model has numbered two segments alike, and the canvas takes the first.
  expect(ordersWith(chosenFor('green', 2))).toEqual([['blue'], ['red']])
})

it.each([
  ['第8集', '第9集起：齐耳短发', '', []],
  ['第9集', '第9集起：齐耳短发', '', ['林禾（短发）']],
  ['第14集', '第9集起：齐耳短发', '', ['林禾（短发）']],
  ['第14集', '第9集婚礼上', '', []],
  ['第14集', '齐耳短发', '', []],
  ['第14集', '第9集起：齐耳短发', '（短发）', []],
  // Only this segment was made anew with it.
  ['第14集', '第9集起：齐耳短发', '（短发）', ['林禾（短发）'], '## 视频编号 02｜镇上\n- 人物：林禾'],
])(
  'of %s, a look since its storyboard was made is told where it is worn: %s',
  (title, deltaDescription, named, newLooks, originalOutput?: string) => {
    const look = { ...{ id: 'short', name: '短发', kind: 'other', images: [image('short')] }, createdAt: '2026-02-01' }
    const usual = {
      ...{ id: 'usual', name: '日常', kind: 'base', isBase: true, images: [image('lin')] },
      createdAt: '2026-01-01',
    }
    const workspace = aWorkspace({
      characters: cloneCharacters([
        {
          ...{ id: 'lin', name: '林禾', characterImages: [image('lin')], baseAppearanceId: 'usual' },
          appearanceVariants: [usual, { ...look, deltaDescription }],
        },
      ] as never),
      chapters: [aChapter({ title: `${title}：茶山` })],
      chapterParallelDocuments: [
        {
          ...storyboardOf('## 视频编号 01｜茶山\n- 人物：林禾', `## 视频编号 02｜镇上\n- 人物：林禾${named}`),
          generatedAt: '2026-01-15',
          storyboardSoftCheck: { version: 1, status: 'incomplete', originalOutput } as never,
        },
      ],
    })
    const { cards } = orderAll(workspace)
    const told = newLooks.map((name) => expect.stringContaining(`“${name}”比这份分镜新`))
    expect(cards.map(noticesOf)).toEqual([told, named ? [] : told])
  },
)

it('says whose pictures are of a former style, also after a new split, as far as their age is known', () => {
  const [former, present] = (['female-3d', 'nichuan'] as const).map(createBuiltInVisualStyleProfile)
  const drawn: Record<string, string> = {
    lin: '2026-01-01',
    zhou: '2026-01-20',
    cloak: '2026-01-20',
    pier: '2026-01-02',
  }
  const person = (id: string, name: string, more = {}) => ({ id, name, characterImages: [image(id)], ...more })
  // Of late, but from a picture of the former style.
  const look = { id: 'cloak', name: '蓑衣', images: [image('cloak')], drawnFrom: image('lin') }
  function noticesIn(visualStyleProfile: VisualStyleProfile | null) {
    const workspace = aWorkspace({
      characters: [
        person('lin', '林晚'),
        person('zhou', '周屿'),
        person('su', '苏然'),
        person('cloak', '顾言', { appearanceVariants: [look] }),
      ],
      sceneLocations: [{ id: 'pier', name: '码头', sceneImages: [image('pier')] }],
      visualStyleProfile,
      chapterParallelDocuments: [
        {
          ...storyboardOf('## 视频编号 01｜仓库\n- 人物：林晚、周屿、苏然、顾言\n- 场景：码头'),
          ...{ visualStyle: toldStyle(visualStyleProfile), generatedAt: '2026-02-01' },
        },
      ],
    })
    const { cards } = orderAll(workspace, (source) => drawn[/(\w+)\.png$/.exec(source)?.[1] ?? ''])
    const [card] = cards
    expect(noticesOf({ ...card!, references: card!.references.slice(1) })).toEqual([])
    const keyPicture = { kind: 'image', url: '/output/key.png', label: '' } as const
    return noticesOf({ ...card!, references: [...card!.references, keyPicture] })
  }
  vi.useFakeTimers({ now: Date.parse('2026-01-15') })
  const restyled = replaceStyle(former!, present!)
  const renamed = replaceStyle(restyled, createCustomVisualStyleProfile(restyled))
  vi.setSystemTime(Date.parse('2026-01-16'))
  const returned = replaceStyle(restyled, former!)
  vi.useRealTimers()
  const told = ['“林晚”“顾言”“码头”的图片是照换画风之前的样子画的，可能不合现在的画风。']
  expect([former!, restyled, renamed, returned].map(noticesIn)).toEqual([[], told, told, []])
})
