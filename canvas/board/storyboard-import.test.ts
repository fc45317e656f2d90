import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { ProjectedModel } from '@shared/canvas/catalog/projected'
import { parseStoryboardVideos } from '@shared/canvas/storyboard-videos'
import { expect, test } from 'vitest'
import type { BoardContent } from './card'
import { chooseFor } from './choices'
import { EMPTY_BOARD } from './new-card'
import { importStoryboard } from './storyboard-import'
import { describeOrder } from './storyboard-wish'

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
const IMPORT = {
  videos: parseStoryboardVideos(TEXT).videos,
  source: { projectId: 'p1', chapterId: 'c1', documentId: 'd1' },
  episodeAssets: ASSETS,
  people: ['林晚', '周屿', '路人'],
}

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
  const { prompt, segment } = cardOf(importStoryboard(EMPTY_BOARD, {}, { ...IMPORT, videos }).content)
  expect(prompt).toMatch(/^载体：真人实拍质感\n固定状态：林晚：左眉有疤\n\n- \*\*画幅/)
  expect(segment?.people).toEqual(['林晚', '周屿'])

  // A card that has made something is not joined by a second one.
  const earlier = importStoryboard(
    EMPTY_BOARD,
    {},
    { ...IMPORT, videos: videos.map(({ look, ...rest }) => rest) },
  ).content
  const worked = { ...earlier, cards: earlier.cards.map((card) => ({ ...card, isUntouched: false })) }
  expect(importStoryboard(worked, {}, { ...IMPORT, videos }).content.cards).toEqual(worked.cards)
})

test('a segment gets the picture that was chosen for it, also when the choice came later', () => {
  const first = importStoryboard(EMPTY_BOARD, {}, IMPORT).content
  const labels = (content: BoardContent) => cardOf(content).references.map(({ url, label }) => [url.slice(-4), label])
  expect(labels(first)).toEqual([['grey', '角色 · 林晚']])
  expect(cardOf(importStoryboard(first, {}, IMPORT).content)).toBe(cardOf(first))
  const chosenImages = [{ video: 1, assetId: 'winter' }]
  const second = importStoryboard(first, {}, { ...IMPORT, chosenImages }).content
  expect(second.cards).toHaveLength(1)
  expect(labels(second)).toEqual([['nter', '角色外观 · 林晚 · 冬装']])
})
