import { grouped } from './numbers'
import type { IpRecord } from './record'
import type { IpMonitorSettings } from './settings'

/** In the order of a report. The empty tier belongs to works that do not qualify. */
export const IP_TIERS = ['A', 'B', 'S', ''] as const
type IpTier = (typeof IP_TIERS)[number]

/** In the order of a report, which is also the order in which they are tried. */
export const IP_CATEGORIES = ['都市', '历史', '玄幻/脑洞', '其他'] as const
type IpCategory = (typeof IP_CATEGORIES)[number]

export interface IpClassification {
  tier: IpTier
  category: IpCategory
  /** Why, for the reader of the report. */
  reason: string
}

function categoryOf({ tags }: IpRecord): IpCategory {
  const isTagged = (genre: string) => tags.some((tag) => tag.includes(genre))
  return IP_CATEGORIES.find((category) => category.split('/').some(isTagged)) ?? '其他'
}

function judge(record: IpRecord, rules: IpMonitorSettings): Omit<IpClassification, 'category'> {
  const { kind, readers, selected, tags } = record
  const refuse = (reason: string) => ({ tier: '' as const, reason })
  const excluded = rules.excluded.find((genre) => tags.some((tag) => tag.includes(genre)))
  if (excluded !== undefined) return refuse(`排除题材：${excluded}`)
  if (readers === null || selected === null) return refuse('在读数或被挑选次数缺失，待核验')
  if (selected >= rules.selectedBelow) return refuse(`被挑选 ${selected} 次，未低于 ${rules.selectedBelow}`)
  if (kind === 'other') return refuse('非网文/短故事')
  const threshold = kind === 'novel' ? rules.novelReaders : rules.storyReaders
  if (readers < threshold) return refuse(`在读 ${grouped(readers)}，低于 ${threshold}`)
  const tier = kind === 'story' ? 'S' : readers >= rules.tierAReaders ? 'A' : 'B'
  const merit = kind === 'story' ? '短故事达标' : `${tier} 档 · 网文，不限字数`
  return { tier, reason: `${merit} · 在读 ${grouped(readers)} · 被挑选 ${selected} 次` }
}

export function classifyIp(record: IpRecord, rules: IpMonitorSettings): IpClassification {
  const { tier, reason } = judge(record, rules)
  return { tier, category: categoryOf(record), reason }
}
