import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { ProjectedModel } from '@shared/canvas/catalog/projected'
import { parseStoryboardVideos } from '@shared/canvas/storyboard-videos'
import type { Renamed } from '@shared/chapters/source-mark'
import { expect, test } from 'vitest'
import type { BoardContent, CanvasCard } from './card'
import { noticesOf } from './card-notices'
import { chooseFor } from './choices'
import { EMPTY_BOARD, newCard, referenceTo } from './new-card'
import type { BoardOutputs } from './outputs'
import { chosenPicture, hasFormerMedia, newerPictures } from './project-pictures'
import { followStoryboard, importStoryboard, successorOf } from './storyboard-import'
import { describeOrder } from './storyboard-wish'
import { mediaOf } from './voices'

const picture = (assetId: string, characterName: string, appearanceName = ''): CanvasAssetReference => ({
  assetId,
  kind: 'image',
  category: 'character',
  label: `${appearanceName ? '角色外观' : '角色'} · ${characterName}`,
  referenceUrl: `/api/vq/assets/${assetId}`,
  characterAppearances: [
    { characterId: characterName, characterName, appearanceName, role: appearanceName ? 'appearance' : 'unassigned' },
  ],
})
const ASSETS = [picture('grey', '林晚'), picture('blue', '林晚'), picture('winter', '林晚', '冬装')]
const TEXT = ['## 视频编号 01｜雨夜', '- **画幅**：9:16 竖屏', '- 总时长：30秒', '', '林晚和周屿走下石阶。'].join('\n')
/** Whom the first segment shows, as the host has found out. */
const shown = (...pictures: CanvasAssetReference[]) => ({
  segments: [{ video: 1, people: ['林晚', '周屿'], pictures, unclear: [] }],
})
const IMPORT = {
  videos: parseStoryboardVideos(TEXT).videos,
  source: { projectId: 'p1', chapterId: 'c1', documentId: 'd1' },
  episodeAssets: ASSETS,
  ...shown(ASSETS[0]!),
}
const VIDEO = { kind: 'video' as const, url: '/output/1.mp4', mimeType: 'video/mp4', createdAt: '' }

function catalogWith(model: Partial<ProjectedModel>) {
  const video = [{ value: 'model', label: '', durationRange: { min: 5, max: 15, default: 5 }, ...model }]
  const modelsByType = { agent: [], text: [], image: [], video, audio: [], lipsync: [] }
  return { success: true as const, updatedAt: null, mediaTools: {}, modelsByType }
}

const cardOf = (content: BoardContent) => content.cards[0]!

test('a card asks for what its storyboard wants, and says where the model falls short of it', () => {
  const card = cardOf(importStoryboard(EMPTY_BOARD, {}, IMPORT).content)
  const cases: [model: Partial<ProjectedModel>, wanted: number, ratio: string, duration: number, line: string][] = [
    [{ aspectRatios: ['16:9', '9:16'] }, 30, '9:16', 15, '9:16 · 15 秒（分镜 30 秒）· 1 人缺图'],
    [{ aspectRatios: ['16:9'] }, 12, '16:9', 12, '16:9（分镜 9:16）· 12 秒（分镜 30 秒）· 1 人缺图'],
    [{ allowedDurations: [15, 5, 10] }, 6, '9:16', 10, '9:16 · 10 秒（分镜 30 秒）· 1 人缺图'],
  ]
  for (const [model, wanted, ratio, duration, line] of cases) {
    const asked = { ...card, duration: wanted }
    const choices = chooseFor(asked, catalogWith(model))
    expect(choices).toMatchObject({ ratio, duration })
    expect(describeOrder(asked, choices, ASSETS)).toBe(line)
  }
  const offered = catalogWith({ resolutions: ['720p', '1080p'], defaultResolution: '1080p' })
  const resolutions = ['480p', '720p', ''].map((resolution) => chooseFor({ ...card, resolution }, offered).resolution)
  expect(resolutions).toEqual(['1080p', '720p', '1080p'])
})

test('a card tells the model what the storyboard fixes for the film and for its people', () => {
  const locks = [
    '## 视觉与连续性锁定',
    '画幅：9:16 竖屏',
    '载体：真人实拍质感',
    '',
    '| 对象 | 固定状态 |',
    '| --- | --- |',
    '| 林晚 | 左眉有疤 |',
    '| 路人 | 撑伞 |',
  ]
  const { videos } = parseStoryboardVideos(
    [...locks, '', TEXT.replace('- 总时长', '- 人物：林晚\n- 总时长')].join('\n'),
  )
  const { prompt } = cardOf(importStoryboard(EMPTY_BOARD, {}, { ...IMPORT, videos }).content)
  expect(prompt).toMatch(/^载体：真人实拍质感\n固定状态：林晚：左眉有疤\n\n- \*\*画幅/)

  // A card that has made something is not joined by a second one.
  const earlier = importStoryboard(
    EMPTY_BOARD,
    {},
    { ...IMPORT, videos: videos.map(({ look, ...rest }) => rest) },
  ).content
  const worked = { ...earlier, cards: earlier.cards.map((card) => ({ ...card, isUntouched: false })) }
  expect(importStoryboard(worked, {}, { ...IMPORT, videos }).content.cards).toMatchObject([
    { id: cardOf(earlier).id, prompt },
  ])
})

test('a segment gets the picture that was chosen for it, also when the choice came later', () => {
  const first = importStoryboard(EMPTY_BOARD, {}, IMPORT).content
  const labels = (content: BoardContent) => cardOf(content).references.map(({ url, label }) => [url.slice(-4), label])
  expect(labels(first)).toEqual([['grey', '角色 · 林晚']])
  expect(importStoryboard(first, {}, IMPORT).content).toEqual(first)
  const chosen = shown(ASSETS[2]!)
  const second = importStoryboard(first, {}, { ...IMPORT, ...chosen }).content
  expect(second.cards).toHaveLength(1)
  expect(labels(second)).toEqual([['nter', '角色外观 · 林晚 · 冬装']])
  const { id } = cardOf(first)
  const filmed = importStoryboard(first, { [id]: { results: [VIDEO] } }, { ...IMPORT, ...chosen }).content
  expect([cardOf(filmed).id, labels(filmed)]).toEqual([id, labels(second)])

  const own = { kind: 'image' as const, url: '/library/own.png', label: '定妆' }
  const card = {
    ...cardOf(first),
    isUntouched: undefined,
    ratio: '1:1',
    references: [...cardOf(first).references, own],
  }
  const worked = importStoryboard({ ...first, cards: [card] }, {}, { ...IMPORT, ...chosen })
  expect(cardOf(worked.content)).toMatchObject({
    id,
    ratio: '1:1',
    references: [{ url: expect.stringContaining('winter') }, own],
  })
})

test('a card stays with its segment, whatever the author has made of it and wherever the segment goes', () => {
  const bring = (content: BoardContent, outputs: BoardOutputs, people: string[], documentId = 'd1') => {
    const segments = people.map(
      (name, at) => `## 视频编号 ${at + 1}｜${name}\n\n${name}走下石阶。\n←衔接至视频${at + 2}`,
    )
    const text = segments.join('\n\n')
    const source = { ...IMPORT.source, documentId }
    const { videos } = parseStoryboardVideos(text)
    return importStoryboard(content, outputs, { ...IMPORT, source, duration: 15, videos })
  }
  const titles = ({ cards }: BoardContent) => cards.map(({ title }) => title)
  const own = newCard('image', { title: '定妆' })
  const { content } = bring(EMPTY_BOARD, {}, ['林晚', '周屿', '路人'])
  expect(content.cards.map(({ duration }) => duration)).toEqual([15, 15, 15])
  const [first, second, third] = content.cards as [CanvasCard, CanvasCard, CanvasCard]
  const edited = { ...second, prompt: '周屿停下。', isUntouched: undefined }
  const board = { ...content, cards: [first, edited, third, own] }
  const outputs = { [first.id]: { results: [VIDEO] } }

  const again = bring(board, outputs, ['林晚', '周屿', '路人'])
  expect(again).toMatchObject({ content: board, result: { warnings: [] } })

  const moved = bring(board, outputs, ['船夫', '林晚', '周屿'])
  expect(moved.result.warnings).toEqual([])
  expect(titles(moved.content)).toEqual(['视频 1 · 船夫', '视频 2 · 林晚', '视频 3 · 周屿', '定妆'])
  expect(moved.content.cards.slice(1)).toMatchObject([{ id: first.id }, { id: second.id, prompt: '周屿停下。' }, own])

  const swapped = bring(board, outputs, ['周屿', '林晚', '路人'])
  expect(titles(swapped.content)).toEqual(['视频 1 · 周屿', '视频 2 · 林晚', '视频 3 · 路人', '定妆'])

  const chosen = { ...third, model: 'chosen', isUntouched: undefined }
  const changed = bring({ ...board, cards: [first, edited, chosen] }, outputs, ['林晚', '周屿', '船夫'])
  expect(changed.result.warnings).toEqual([])
  expect(changed.content.cards.slice(2)).toMatchObject([
    { id: third.id, model: 'chosen', prompt: expect.stringContaining('船夫') },
  ])

  const other = bring(board, outputs, ['林晚', '船夫'], 'd2')
  expect(titles(other.content)).toEqual(['视频 1 · 林晚', '视频 2 · 周屿', '视频 2 · 船夫', '定妆'])
  expect(other.result.warnings).toEqual(['视频 2 的分镜已改动或删去，原卡片保留'])
  const replaced = ({ cards }: BoardContent) => cards.map(({ segment }) => segment?.isReplaced)
  expect(replaced(other.content)).toEqual([undefined, true, undefined, undefined])
  expect(other.content.cards.map((card) => noticesOf(card).length)).toEqual([0, 1, 0, 0])
  expect(bring(other.content, outputs, ['林晚', '船夫']).result.warnings).toEqual([])
  const back = bring(other.content, outputs, ['林晚', '周屿'])
  expect(replaced(back.content)).toEqual([undefined, undefined, undefined])
})

test('a clip outlives a new name in its storyboard, unless somebody says the old one', () => {
  const names: Renamed = [['林晚', '林婉']]
  const bring = (content: BoardContent, outputs: BoardOutputs, name: string, said: string, renamed = names) => {
    const text = `## 视频编号 01\n\n人物：${name}、周屿\n周屿拦住${name}。周屿：“${said}，你下来。”`
    return importStoryboard(content, outputs, { ...IMPORT, videos: parseStoryboardVideos(text).videos, renamed })
      .content
  }
  const first = bring(EMPTY_BOARD, {}, '林婉', '林婉')
  const { id } = cardOf(first)
  const outputs = { [id]: { results: [VIDEO] } }
  const prompt = expect.stringContaining('拦住林晚')
  expect(bring(first, outputs, '林晚', '林婉').cards).toMatchObject([{ id, prompt }])
  expect(bring(first, outputs, '林晚', '林晚').cards).toMatchObject([{ id, segment: { isReplaced: true } }, { prompt }])
  // Who has paid for another one before the character had the new name keeps that in its place.
  const second = bring(first, outputs, '林晚', '林婉', [])
  const paid = second.cards[1]!.id
  const both = { ...outputs, [paid]: { results: [VIDEO] } }
  const segments = bring(second, both, '林晚', '林婉').cards.map(({ segment }) => segment?.isReplaced)
  expect(segments).toEqual([true, undefined])
  // Words of the author's own go on with the former name, and so does the picture.
  const label = '角色 · 林婉'
  const card = { ...cardOf(first), prompt: '林婉冷笑。', isUntouched: undefined }
  const own = { ...card, references: card.references.map((reference) => ({ ...reference, label })) }
  const labels = [own, { ...own, prompt: '林晚冷笑。' }].map((each) => {
    const followed = cardOf(bring({ ...first, cards: [each] }, outputs, '林晚', '林婉'))
    return followed.references.map((reference) => reference.label)
  })
  expect(labels).toEqual([[label], ['角色 · 林晚']])
})

test('a card that the author has removed stays away while its segment is the same', () => {
  let outputs: BoardOutputs = {}
  const bring = (content: BoardContent, ...lines: string[]) => {
    const text = lines.map((line, at) => `## 视频编号 ${at + 1}\n\n${line}`).join('\n\n')
    return importStoryboard(content, outputs, { ...IMPORT, videos: parseStoryboardVideos(text).videos })
  }
  const lines = ['林晚下石阶。', '周屿点灯。', '空镜：海。'] as const
  const { content } = bring(EMPTY_BOARD, ...lines)
  const [first, lamp, sea] = content.cards as [CanvasCard, CanvasCard, CanvasCard]
  const board = { ...content, cards: [first, sea], removed: [lamp] }
  const again = bring(board, ...lines)
  expect(again).toMatchObject({ content: board, result: { count: 2, warnings: [expect.stringContaining('视频 2 ')] } })
  const moved = bring(board, '船靠岸。', ...lines).content.cards
  expect(moved.map(({ segment }) => segment?.video)).toEqual([1, 2, 4])
  expect(bring(board, lines[0], '船靠岸。', lines[2]).content.cards).toHaveLength(3)

  // Whoever has cleared the board gets all back, with what is paid for.
  outputs = { [lamp.id]: { results: [VIDEO] } }
  const cleared = { ...content, cards: [], removed: content.cards.map((card) => ({ ...card, removedAt: '2031' })) }
  const back = bring(cleared, ...lines).content
  expect([back.cards.map(({ segment }) => segment?.video), back.cards[1]]).toEqual([[1, 2, 3], lamp])
  expect(back.removed.map(({ id }) => id)).toEqual([first.id, sea.id])
})

test('a changed head of the film reaches the prompts that nobody has changed, and sets no card aside', () => {
  const bring = (content: BoardContent, outputs: BoardOutputs, look: string) => {
    const text = ['## 视觉与连续性锁定', `画风：${look}`, '', TEXT, '', '## 视频编号 02｜灯', '', '周屿点灯。'].join(
      '\n',
    )
    return importStoryboard(content, outputs, { ...IMPORT, videos: parseStoryboardVideos(text).videos })
  }
  const { content } = bring(EMPTY_BOARD, {}, '冷色')
  const [filmed, second] = content.cards as [CanvasCard, CanvasCard]
  const edited = { ...second, prompt: '周屿吹灯。', isUntouched: undefined }
  const outputs = { [filmed.id]: { results: [VIDEO] } }
  const now = bring({ ...content, cards: [filmed, edited] }, outputs, '冷色调')
  expect(now.content.cards).toMatchObject([
    { id: filmed.id, prompt: expect.stringMatching(/^画风：冷色调\n\n/) },
    { id: second.id, prompt: '周屿吹灯。' },
  ])
  expect(now.result.warnings).toEqual(['视频 2 保留了画布上改过的设置'])
  expect(bring(now.content, outputs, '冷色调').result.warnings).toEqual([])

  const reworded = { ...filmed, prompt: filmed.prompt.replace('走下', '跑下'), isUntouched: undefined }
  const followed = bring({ ...content, cards: [reworded, second] }, outputs, '水墨')
  expect(cardOf(followed.content).prompt).toBe(reworded.prompt.replace('冷色', '水墨'))
  expect(followed.result.warnings).toEqual([])
})

test('new pictures of the project take the places of the old ones, also on an open canvas, but not of the own ones', () => {
  const dock = { ...picture('dock', '石阶'), label: '场景 · 石阶' }
  const zhou = picture('zhou', '周屿')
  const [grey, blue, winter] = ASSETS as [CanvasAssetReference, CanvasAssetReference, CanvasAssetReference]
  const { content } = importStoryboard(EMPTY_BOARD, {}, { ...IMPORT, ...shown(grey, dock) })
  const prompt = '@图片1 站在 @图片2 的石阶上'
  const edited = (more: Partial<CanvasCard> = {}) => ({
    ...content,
    cards: [{ ...cardOf(content), prompt, isUntouched: undefined, ...more }],
  })
  const ids = (board: BoardContent) => cardOf(board).references.map(({ url }) => url.split('/').at(-1))
  const storyboard = { videos: IMPORT.videos, ...shown(zhou, blue, dock) }
  const assets = [...ASSETS, dock, zhou]

  // A portrait of 周屿 has been drawn, and another face of 林晚 was chosen.
  const followed = followStoryboard(edited(), {}, 'd1', storyboard, assets)
  expect([ids(followed), cardOf(followed).prompt]).toEqual([['blue', 'dock', 'zhou'], prompt])
  expect(followStoryboard(followed, {}, 'd1', storyboard, assets)).toBe(followed)
  const imported = importStoryboard(edited(), {}, { ...IMPORT, ...storyboard })
  expect([ids(imported.content), cardOf(imported.content).prompt]).toEqual([['blue', 'dock', 'zhou'], prompt])

  const own = [winter, dock].flatMap((asset) => referenceTo(asset) ?? [])
  const clip = { kind: 'video' as const, url: 'clip', label: '视频 1 · 周屿' }
  const kept = followStoryboard(edited({ references: [...own, clip] }), {}, 'd1', storyboard, assets)
  expect(ids(kept)).toEqual(['winter', 'dock', 'clip', 'zhou'])
  expect(newerPictures(cardOf(kept), assets).map(({ label }) => label)).toEqual(['角色 · 林晚'])
  const without = followStoryboard(edited({ references: own.slice(1) }), {}, 'd1', storyboard, assets)
  expect([ids(without), newerPictures(cardOf(without), assets)]).toEqual([['dock', 'zhou'], []])
})

test('an open board follows a corrected line, and what was filmed of the old one stays beside it', () => {
  const contextOf = (...lines: string[]) => {
    const text = lines.map((line, at) => `## 视频编号 ${at + 1}\n\n${line}`).join('\n\n')
    return { ...shown(), videos: parseStoryboardVideos(text).videos }
  }
  const { content } = importStoryboard(EMPTY_BOARD, {}, { ...IMPORT, ...contextOf('林晚：你走吧。', '周屿：走。') })
  const [first, second] = content.cards as [CanvasCard, CanvasCard]
  const outputs = { [second.id]: { results: [VIDEO] } }
  const now = contextOf('林晚：留下来。', '周屿：不走。')
  const { cards } = followStoryboard(content, outputs, 'd1', now, [])
  expect(cards).toMatchObject([
    { id: first.id, prompt: expect.stringContaining('留下来') },
    { id: second.id, prompt: expect.stringContaining('：走'), segment: { isReplaced: true } },
    { prompt: expect.stringContaining('不走') },
  ])
  expect([first, second].map((card) => successorOf(card, cards))).toEqual([cards[0], cards[2]])

  // A card that was put back is of another storyboard, which does not return with it.
  const foreign = newCard('video', { segment: { documentId: 'd0', video: 1 } })
  const mixed = { ...content, cards: [foreign, ...content.cards] }
  expect(followStoryboard(mixed, outputs, 'd0', now, [])).toBe(mixed)
})

test('a card that takes the place of a clip is made as its author has chosen, whatever becomes of the line', () => {
  const bring = (board: BoardContent, outputs: BoardOutputs, ...lines: string[]) => {
    const text = lines.map((line, at) => `## 视频编号 ${at + 1}\n\n${line}`).join('\n\n')
    const { videos } = parseStoryboardVideos(text)
    return importStoryboard(board, outputs, { ...IMPORT, ratio: '9:16', duration: 10, videos })
  }
  const lines = ['林晚推门。', '周屿：不卖。', '空镜：海。'] as const
  const { content } = bring(EMPTY_BOARD, {}, ...lines)
  const [first, sold, sea] = content.cards as [CanvasCard, CanvasCard, CanvasCard]
  const own = { kind: 'image' as const, url: '/library/own.png', label: '定妆' }
  const chosen = { model: 'own', mode: 'multimodal', resolution: '480p', ratio: '1:1', params: { seed: 1 } }
  const made = { ...sold, ...chosen, references: [own], prompt: '周屿摇头。', isUntouched: undefined }
  const board = { ...content, cards: [first, made, sea] }
  const outputs = { [made.id]: { results: [VIDEO] } }
  const expected = (line: string) => ({ ...chosen, duration: 10, references: [own], prompt: line })

  const once = bring(board, outputs, lines[0], '周屿：给多少', lines[2]).content
  expect(once.cards).toMatchObject([{ id: first.id }, { id: made.id }, expected('周屿：给多少'), { id: sea.id }])
  const twice = bring(once, outputs, lines[0], '周屿：给多少都不卖。', lines[2]).content
  expect(twice.cards).toMatchObject([{}, {}, { ...expected('周屿：给多少都不卖。'), id: once.cards[2]!.id }, {}])
  expect(bring(twice, outputs, ...lines).content.cards.map(({ id }) => id)).toEqual([first.id, made.id, sea.id])

  const removed = { ...board, cards: [first, sea], removed: [made] }
  expect(bring(removed, outputs, lines[0], '周屿：给多少', lines[2]).content.cards[1]).toMatchObject(
    expected('周屿：给多少'),
  )
  const before = bring(removed, outputs, lines[0], '船靠岸。', ...lines.slice(1)).content.cards
  expect(before.map(({ prompt, model }) => [prompt, model])).toEqual([
    [lines[0], ''],
    ['船靠岸。', ''],
    [lines[2], ''],
  ])

  const moved = bring(board, outputs, '船靠岸。', lines[0], '周屿：送你。', lines[2]).content
  expect(moved.cards.find(({ prompt }) => prompt === '周屿：送你。')).toMatchObject(chosen)
  expect(moved.cards.find(({ prompt }) => prompt === '船靠岸。')).toMatchObject({ model: '', ratio: '9:16' })
})

test.each([
  ['clip', [VIDEO]],
  ['open card', []],
])(
  'a face that the author has chosen goes on from a %s only where the next segment shows whom it is of',
  (_, results) => {
    const of = (graphEntityIds: string[], asset: CanvasAssetReference) => ({ ...asset, graphEntityIds })
    const [grey, blue, zhou] = [of(['lin'], ASSETS[0]!), of(['lin'], ASSETS[1]!), of(['zhou'], picture('zhou', '周屿'))]
    const both = of(['lin', 'zhou'], picture('both', '两人'))
    const episodeAssets = [grey, blue, zhou, both]
    const bring = (board: BoardContent, line: string, ...pictures: CanvasAssetReference[]) => {
      const outputs = Object.fromEntries(board.cards.map(({ id }) => [id, { results }]))
      const { videos } = parseStoryboardVideos(`## 视频编号 1\n\n${line}`)
      const segments = [{ video: 1, people: [], pictures, unclear: [] }]
      return importStoryboard(board, outputs, { ...IMPORT, episodeAssets, videos, segments }).content
    }
    const whole = bring(EMPTY_BOARD, '林晚和周屿对峙。', grey, zhou)
    const boardWith = (...chosen: CanvasAssetReference[]) => {
      const references = chosen.map((asset) => referenceTo(asset)!)
      return { ...whole, cards: [{ ...cardOf(whole), references, isUntouched: undefined }] }
    }
    const board = boardWith(blue, zhou)
    const urlsOf = ({ cards }: BoardContent) => cards.at(-1)?.references.map(({ url }) => url)
    expect(urlsOf(bring(board, '林晚盯着他。', grey))).toEqual([blue.referenceUrl])
    expect(urlsOf(bring(board, '周屿转身。', zhou))).toEqual([zhou.referenceUrl])
    expect(urlsOf(bring(boardWith(both), '林晚盯着他。', grey))).toEqual([both.referenceUrl])
    // There are two of that name by now, of whom the author has chosen one.
    expect(urlsOf(bring(board, '林晚转身。'))).toEqual([blue.referenceUrl])
  },
)

test('a clip keeps its shape when the storyboard names one only now, and an open card takes it', () => {
  const open = { ...IMPORT, videos: IMPORT.videos.map((video) => ({ ...video, ratio: undefined })) }
  const { content } = importStoryboard(EMPTY_BOARD, {}, open)
  const { id } = cardOf(content)
  const ratioWith = (outputs: BoardOutputs) => cardOf(importStoryboard(content, outputs, IMPORT).content).ratio
  expect([ratioWith({ [id]: { results: [VIDEO] } }), ratioWith({})]).toEqual(['', '9:16'])
})

test('a card of its own says when the project shows another face than the one that it took', () => {
  const faces = (...ids: string[]) => ids.map((id) => ({ ...picture(id, '林晚'), graphEntityIds: ['lin'] }))
  const [before, now] = [faces('grey', 'blue'), faces('blue', 'grey')]
  const card = newCard('image')
  const newerOf = (asset: CanvasAssetReference) =>
    newerPictures({ ...card, references: [chosenPicture(referenceTo(asset)!, card, before)] }, now).map(
      ({ url }) => url,
    )
  expect(before.map(newerOf)).toEqual([['/api/vq/assets/blue'], []])
})

test('a picture that the author chooses is told by the name by which its storyboard still calls whom it shows', () => {
  const [face, coat] = [picture('grey', '沈昭'), picture('winter', '沈昭', '冬装')].map((asset) => ({
    ...asset,
    graphEntityIds: ['lin'],
  })) as [CanvasAssetReference, CanvasAssetReference]
  const brought = { ...face, label: '角色 · 林晚' }
  const card = cardOf(importStoryboard(EMPTY_BOARD, {}, { ...IMPORT, ...shown(brought) }).content)
  const labelFor = (prompt: string) => chosenPicture(referenceTo(coat)!, { ...card, prompt }, [face, coat]).label
  expect([card.prompt, '沈昭走下石阶。'].map(labelFor)).toEqual(['角色外观 · 林晚 · 冬装', '角色外观 · 沈昭 · 冬装'])
})

test('a clip is of former pictures once its card shows the same person by another one', () => {
  const zhou = picture('zhou', '周屿')
  const [grey, blue, winter] = ASSETS as [CanvasAssetReference, CanvasAssetReference, CanvasAssetReference]
  const referencesTo = (...assets: CanvasAssetReference[]) => assets.flatMap((asset) => referenceTo(asset) ?? [])
  const madeWith = referencesTo(grey, zhou)
  const cases: [now: CanvasAssetReference[], isFormer: boolean][] = [
    [[grey, zhou], false],
    [[blue, zhou], true],
    [[winter, zhou], true],
    [[zhou], false],
    [[zhou, grey, winter], false],
  ]
  for (const [now, isFormer] of cases) {
    // What was replaced is often deleted.
    for (const assets of [[...ASSETS, zhou], now])
      expect(
        hasFormerMedia(referencesTo(...now), { ...VIDEO, madeWith }, assets),
        `${now.map(({ assetId }) => assetId)}`,
      ).toBe(isFormer)
    expect(hasFormerMedia(referencesTo(...now), VIDEO, ASSETS)).toBe(false)
  }
})

test('a clip speaks with a former voice once its character has another one', () => {
  const face = { ...picture('grey', '林晚'), graphEntityIds: ['林晚'] }
  const voice = (assetId: string): CanvasAssetReference => ({
    ...{ assetId, kind: 'audio', category: 'character', label: '角色声音 · 林晚' },
    ...{ referenceUrl: `/api/vq/assets/${assetId}`, graphEntityIds: ['林晚'] },
  })
  const card = newCard('video', { references: [referenceTo(face)!] })
  const videoModes = [{ value: 'multimodal', allowedInputs: { image: 9, audio: 3 } }]
  const mediaWith = (...voices: CanvasAssetReference[]) =>
    mediaOf(card, chooseFor(card, catalogWith({ videoModes })), [face, ...voices])
  const clip = { ...VIDEO, madeWith: mediaWith(voice('deep')) }
  const cases = [voice('deep'), voice('high')].map((now) => hasFormerMedia(mediaWith(now), clip, [face, now]))
  expect(cases).toEqual([false, true])
  // Earlier versions did not note it.
  expect(hasFormerMedia(mediaWith(voice('high')), { ...VIDEO, madeWith: mediaWith() }, [face])).toBe(false)
})
