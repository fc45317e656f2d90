import type { DramaMode, NovelLength, ProjectKind, ProjectRecord } from './types'

type GenreGroupKey = 'common' | 'female' | 'male' | 'custom'

interface GenreOption {
  key: string
  /** What a project stores as its `genre`. */
  label: string
  group: GenreGroupKey
  isCustom?: boolean
}

export interface DescribedOption<Value> {
  value: Value
  label: string
  description: string
}

export const PROJECT_GENRE_GROUPS: readonly { key: GenreGroupKey; label: string }[] = [
  { key: 'common', label: '常见题材' },
  { key: 'female', label: '女频细分' },
  { key: 'male', label: '男频细分' },
]

function genresOf(group: GenreGroupKey, labels: Record<string, string>): GenreOption[] {
  return Object.entries(labels).map(([key, label]) => ({ key, label, group }))
}

export const PROJECT_GENRE_OPTIONS: readonly GenreOption[] = [
  ...genresOf('common', {
    'sci-fi': '科幻',
    fantasy: '奇幻',
    xianxia: '仙侠',
    urban: '都市',
    mystery: '悬疑',
    historical: '历史',
    romance: '言情',
    horror: '恐怖',
    campus: '校园',
    'light-novel': '轻小说',
    apocalypse: '末世',
    esports: '游戏竞技',
  }),
  ...genresOf('female', {
    'ancient-romance': '古言',
    'modern-romance': '现言',
    wealthy: '豪门',
    transmigration: '穿越',
    palace: '宫斗',
    farming: '种田',
    bl: '双男主',
  }),
  ...genresOf('male', {
    xuanhuan: '玄幻',
    wuxia: '武侠',
    officialdom: '官场',
    business: '商战',
    hongkong: '港综',
    espionage: '谍战',
    military: '军事',
    fanfiction: '同人',
  }),
  { key: 'custom', label: '自定义', group: 'custom', isCustom: true },
]

/** The genres offered as values of a project's `genre`. */
export const PROJECT_GENRE_LABELS = PROJECT_GENRE_OPTIONS.filter(({ isCustom }) => !isCustom).map(({ label }) => label)

export const NOVEL_LENGTH_OPTIONS: readonly DescribedOption<NovelLength>[] = [
  { value: 'long', label: resolveNovelLengthLabel('long'), description: '适合连载推进，允许多线铺陈与持续升级。' },
  { value: 'short', label: resolveNovelLengthLabel('short'), description: '更聚焦单线冲突，强调完整闭环与集中爆发。' },
]

export const PROJECT_KIND_OPTIONS: readonly DescribedOption<ProjectKind>[] = [
  { value: 'novel', label: resolveProjectKindLabel('novel'), description: '使用长篇/短篇小说开书与章节正文流程。' },
  {
    value: 'short-drama',
    label: resolveProjectKindLabel('short-drama'),
    description: '使用微短剧开书、分集集纲和单集剧本格式。',
  },
]

export const PLATFORM_SUGGESTIONS = ['番茄小说', '起点中文网', '晋江文学城', '知乎盐言', '七猫小说', '刺猬猫'] as const

export function resolveProjectKindLabel(kind: unknown): string {
  return kind === 'short-drama' ? '微短剧剧本' : '小说'
}

export function resolveNovelLengthLabel(length: unknown): string {
  return length === 'short' ? '短篇' : '长篇'
}

/** Of a drama the kind, of a novel the length. */
export function formLabelOf({ projectKind, novelLength }: Pick<ProjectRecord, 'projectKind' | 'novelLength'>): string {
  return projectKind === 'short-drama' ? resolveProjectKindLabel(projectKind) : resolveNovelLengthLabel(novelLength)
}

export function normalizeProjectKind(value: unknown): ProjectKind {
  return value === 'short-drama' ? value : 'novel'
}

export function normalizeNovelLength(value: unknown): NovelLength {
  return value === 'short' ? value : 'long'
}

export function normalizeDramaMode(value: unknown): DramaMode {
  return value === 'overseas' ? value : 'domestic'
}
