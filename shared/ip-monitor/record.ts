export const IP_KINDS = ['novel', 'story', 'other'] as const
export type IpKind = (typeof IP_KINDS)[number]

export const IP_KIND_LABELS: Record<IpKind, string> = { novel: '网文', story: '短故事', other: '其他' }

/** One work of the listing site. Its JSON text is stored and hashed, so the order of the fields counts. */
export interface IpRecord {
  /** Decimal digits. */
  id: string
  bookId: string
  title: string
  author: string
  kind: IpKind
  words: number | null
  /** Readers and listeners of the last 14 days. */
  readers: number | null
  score: number | null
  /** Records from before the site gave these two lack them. */
  ratingCount?: number | null
  /** How often the work was picked for an adaptation. */
  selected: number | null
  tags: string[]
  /** The first month on the shelf, or empty. */
  month: string
  description: string
  tierLevel?: IpTierLevel | null
}

export const IP_TIER_LEVELS = [0, 1, 2, 3] as const
export type IpTierLevel = (typeof IP_TIER_LEVELS)[number]

/** The level that the premium filter acts on. */
export const PREMIUM_TIER_LEVEL: IpTierLevel = 2

const TIER_LABELS: Record<IpTierLevel, string> = { 0: '未评级', 1: '典藏 IP', 2: '精品 IP', 3: '潜力 IP' }

export function ipTierLabel(level: IpTierLevel | null | undefined): string {
  return (level !== null && level !== undefined && TIER_LABELS[level]) || '待同步'
}

export const IP_PREMIUM_LABELS = { include: '包含精品', exclude: '排除精品', only: '仅看精品' } as const
export type IpPremium = keyof typeof IP_PREMIUM_LABELS
