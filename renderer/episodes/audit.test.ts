import type { EpisodeAssetInventoryItem } from '@shared/episodes/inventory'
import type { AssetKind } from '@shared/episodes/types'
import { buildRecoveryCopy } from '@shared/storyboard/split-notices'
import { shotlistUnit } from '@shared/storyboard/units/testing'
import { aParallelDocument } from '@shared/testing/builders'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { auditEpisodeStoryboard } from './audit'
import { requestEpisodeAssetAudit } from './audit-client'
import { auditedDocument } from './panel/audit-input'
import { countFindings } from './panel/count-findings'

function asset(name: string, kind: AssetKind, more?: Partial<EpisodeAssetInventoryItem>): EpisodeAssetInventoryItem {
  return { id: name, name, kind, hasImage: true, ...more }
}

const looks = ['风衣', '红风衣'].map((name, index) => ({ id: name, name, isBaseAppearance: !index, hasImage: false }))
const assets = [
  asset('林晚', 'character', { aliases: ['阿晚'], looks }),
  asset('林晚晚', 'character', { aliases: ['阿晚'] }),
  asset('周屿', 'character', { hasImage: false }),
  asset('旧书店', 'scene'),
  asset('怀表', 'prop'),
]

function segmentsOf(skillId: string, contentText: string) {
  const document = { documentId: 'doc', sourceHash: 'hash', skillId, contentText }
  return auditEpisodeStoryboard({ assets, document, episode: {} }).segments
}

describe('the asset audit', () => {
  it('reports each unknown or ambiguous reference of the script once', () => {
    const chapterPlainText =
      '人物：林晚、宾客若干、文武百官、同学们、两名保镖、警察两名、司机、学生甲、同学B\n林晚：你来了\r\n 苏然：是我\n苏然：走吧\n阿晚：好\n护士：签字\n众人：好！\n电话：嘟\n△电话里传来老陈的声音'
    expect(auditEpisodeStoryboard({ assets, episode: { chapterPlainText } })).toEqual({
      issues: [
        { kind: 'character', name: '苏然', evidence: ' 苏然：是我', reason: 'not-found', candidateAssetIds: [] },
        {
          kind: 'character',
          name: '阿晚',
          evidence: '阿晚：好',
          reason: 'ambiguous',
          candidateAssetIds: ['林晚', '林晚晚'],
        },
      ],
      warnings: [],
      segments: [],
    })
  })

  it('takes a field for nobody where the script lists its people', () => {
    const missing = (chapterPlainText: string) =>
      auditEpisodeStoryboard({ assets, episode: { chapterPlainText } }).issues.map(({ name }) => name)
    expect(missing('人物：林晚\n集数：3\n顾言（冷笑）：走\n结尾卡点：门外站着律师')).toEqual(['顾言'])
    expect(missing('护士：签字')).toEqual(['护士'])
    expect(missing('CLARA\n(quietly)\nCome in.\n\nSMASH CUT TO:')).toEqual(['CLARA'])
  })

  it.each([
    ['@林晚 进门\n人物：林晚；场景：旧书店；道具：n/a', ['林晚:风衣 explicit-at', '旧书店:__asset__ typed-field'], []],
    ['人物：林晚（黑裙，湿发）', ['林晚:风衣 typed-field'], ['missing-image 人物：林晚（黑裙，湿发）']],
    ['人物：林晚（湿发，冷笑）', ['林晚:风衣 typed-field'], []],
    ['场景：旧书店门口', [], ['not-found 场景：旧书店门口']],
    ['林晚晚回头', ['林晚晚:__asset__ exact-name'], []],
    ['| 角色 | 服装 |\n| --- | --- |\n| 林晚晚 | 灰裙 |', ['林晚晚:__asset__ exact-name'], []],
    ['人物：C1、无\n指代：C1=林晚', ['林晚:风衣 typed-field'], []],
    ['【资产引用】\n@怀表\n【分镜】\n林晚走进旧书店', ['怀表:__asset__ explicit-at'], []],
    [
      '人物：侍卫数名\n【固定台词】\n旁白：雨夜\n电话：嘟\n阿晚：走\n周屿：好\n苏然：等等',
      [],
      ['ambiguous 阿晚：走', 'missing-image 周屿：好', 'not-found 苏然：等等'],
    ],
  ])('binds %j', (text, bound, unresolved) => {
    const [segment] = segmentsOf('tarvik-director', `第1镜\n${text}`)
    expect(segment?.suggestedAssetBindings.map(({ bindingId, evidence }) => `${bindingId} ${evidence}`)).toEqual(
      bound.map((binding) => `${segment?.id}:${binding}`),
    )
    expect(segment?.unresolvedAssetMentions.map(({ reason, excerpt }) => `${reason} ${excerpt}`)).toEqual(unresolved)
  })

  it('reads the finished storyboard, not the fragment of a later run', () => {
    const made = (id: string, generatedAt: string, content: string) =>
      aParallelDocument({ id, generatedAt, content, skillId: 'fine-storyboard-v1' })
    const documents = [
      made('whole', '2026-01-01', '<p>分镜</p>'),
      made('fragment', '2026-01-02', buildRecoveryCopy('分')),
      made('older', '2025-01-01', '<p>分镜</p>'),
    ]
    expect(auditedDocument(documents, 'c1')?.id).toBe('whole')
    expect(auditedDocument(documents, 'c1', 'fragment')?.id).toBe('fragment')
  })

  it('counts somebody who is missing once', () => {
    const contentText = '第1镜\n【固定台词】\n苏然：等等\n周屿：好\n第2镜\n【固定台词】\n苏然：走'
    const document = { documentId: 'doc', sourceHash: 'hash', skillId: 'tarvik-director', contentText }
    const audit = auditEpisodeStoryboard({ assets, document, episode: { chapterPlainText: '苏然：等等' } })
    expect(audit.segments.map(({ unresolvedAssetMentions }) => unresolvedAssetMentions.length)).toEqual([2, 1])
    expect(countFindings(audit)).toBe(2)
  })

  it('names changes of appearance and holder, except after a change of scene', () => {
    const text = [
      `${shotlistUnit('SL01')}风衣`,
      `${shotlistUnit('SL02', { holder: '周屿' })}红风衣`,
      `${shotlistUnit('SL03')}风衣\n连续性：转场`,
    ].join('\n')
    expect(segmentsOf('industrial-shotlist-seedance-v1', text).map(({ changes }) => changes)).toEqual([
      [],
      ['林晚 的形象从 风衣 变为 红风衣，核对换装镜头。', '怀表 的持有人从 林晚 变为 周屿，核对交接镜头。'],
      [],
    ])
  })
})

describe('the audit client', () => {
  afterEach(() => vi.unstubAllGlobals())

  type Act = (worker: Record<string, (event?: unknown) => void>, stop: AbortController) => void
  const throwing: Act = () => {
    throw new Error('clone')
  }

  it.each<[string, Act, unknown]>([
    ['a reply', (worker) => worker.onmessage?.({ data: { error: '坏' } }), { error: '坏' }],
    ['a failure', (worker) => worker.onerror?.(), '无法运行资产核对'],
    ['a failed start', throwing, '无法启动资产核对'],
    ['an abort', (_, stop) => stop.abort(), expect.any(String)],
  ])('ends its worker after %s', async (_, act, outcome) => {
    const stop = new AbortController()
    const terminate = vi.fn()
    vi.stubGlobal(
      'Worker',
      class {
        [handler: string]: (event?: unknown) => void
        terminate = terminate
        postMessage = () => act(this, stop)
      },
    )
    const reply = requestEpisodeAssetAudit({ assets, episode: {} }, stop.signal)
    expect(await reply.catch((error: Error) => error.message)).toEqual(outcome)
    expect(terminate).toHaveBeenCalledOnce()
  })
})
