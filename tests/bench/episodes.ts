// Whether the audit of an episode's assets grows faster than its storyboard.
import { auditEpisodeStoryboard } from '@renderer/episodes/audit'
import type { EpisodeAssetInventoryItem } from '@shared/episodes/inventory'
import { ASSET_ENTITY_TYPES } from '@shared/images/types'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

const assets = Array.from({ length: 300 }, (_, index): EpisodeAssetInventoryItem => {
  const name = `资产${String.fromCharCode(0x4e00 + index)}`
  const [kind = 'prop'] = ASSET_ENTITY_TYPES.slice(index % 3)
  return { id: name, name, kind, hasImage: index % 4 > 0 }
})
const nameOf = (index: number) => assets[index % assets.length]?.name

function aSegment(index: number): string {
  const number = String(index + 1).padStart(2, '0')
  const shots = Array.from({ length: 8 }, (_, shot) => {
    const time = `${shot * 2}–${shot * 2 + 2}秒`
    return `### 镜头${String(shot + 1).padStart(2, '0')}（${time}｜近景）\n- ${time}｜${nameOf(index + shot)}在画面左侧停住，${nameOf(index * 7 + shot)}从门外进来。`
  })
  return [
    `## 视频编号 ${number}｜第${number}段`,
    `- **场景**：${nameOf(3 * index + 1)}`,
    `- **人物**：${nameOf(3 * index)}、${nameOf(3 * index + 3)}`,
    '总时长：16秒',
    ...shots,
  ].join('\n')
}

function timeAudit(count: number) {
  const contentText = Array.from({ length: count }, (_, index) => aSegment(index)).join('\n')
  const document = { documentId: 'd', sourceHash: 'h', skillId: 'director-storyboard-short-drama', contentText }
  return () =>
    timed(() => {
      const { segments } = auditEpisodeStoryboard({ assets, document, episode: {} })
      if (segments.length !== count) throw new Error(`Only ${segments.length} of ${count} segments were audited`)
    })
}

export async function measureEpisodes(): Promise<Figure[]> {
  const times = await sideBySide(9, { measured: timeAudit(200), reference: timeAudit(100) })
  return [{ name: 'auditing 200 segments against 300 assets', ...times, against: 'for 100 segments', atMost: 2.5 }]
}
