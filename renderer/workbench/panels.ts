import {
  Activity,
  Box,
  ChartNoAxesColumn,
  FileText,
  Gauge,
  Globe,
  LayoutGrid,
  Lightbulb,
  ListTree,
  MapPin,
  MessageSquareText,
  PenLine,
  Settings,
  Spline,
  UsersRound,
  Waypoints,
} from '@lucide/vue'
import type { AppStore } from '@renderer/store'
import { type ActivePanel, isWorkbenchPanel } from '@renderer/store/places'
import type { UnitWords } from '@shared/text/unit-words'
import { type Component, defineAsyncComponent } from 'vue'

const SIDEBAR_GROUPS = ['写作', '故事资料', '资产', '助手与工具', '设置'] as const

type Words = string | ((words: UnitWords) => string)

interface Panel {
  group: (typeof SIDEBAR_GROUPS)[number]
  label: Words
  description: Words
  icon: Component
  /** Absent where the entry leads out of the workbench. */
  component?: Component
  /** The panel takes the page's search text as `searchQuery`. */
  filters?: boolean
  /** The panel shows the store's focus target and clears it; for any other the page clears it. */
  showsFocus?: boolean
  /** What a team's work says of what reaches nobody else after the first upload. */
  staysHere?: Words
  /** That is the style of its pictures, which most clouds take along. */
  staysWithStyle?: true
}

/** The fusion board stands in the sidebar of a project that has one. */
export type SidebarId = ActivePanel | 'fusion'

export interface SidebarEntry {
  id: SidebarId
  label: string
  description: string
  icon: Component
}

const STAYS_HERE = '这一页在加入团队云之后的修改只留在本机，队友看不到'
const STYLE_STAYS_HERE = '视觉风格在加入团队云之后的修改只留在本机，队友按他自己的风格出图；图鉴卡片照常同步'

// A panel is one entry here, and a chunk of its own. Within a group the sidebar keeps this order.
const PANELS: Record<SidebarId, Panel> = {
  overview: {
    group: '写作',
    label: '作品概览',
    description: '状态与规模',
    icon: Gauge,
    component: defineAsyncComponent(() => import('./overview/OverviewPanel.vue')),
    filters: true,
  },
  chapters: { group: '写作', label: ({ unit }) => `${unit}正文`, description: '进入写作', icon: PenLine },
  outline: {
    group: '写作',
    label: ({ outline }) => outline,
    description: ({ volume }) => `${volume}与剧情节点`,
    icon: ListTree,
    component: defineAsyncComponent(() => import('./outline/OutlinePanel.vue')),
    staysHere: ({ counter, volume }) =>
      `${STAYS_HERE}；${volume}名${counter === '集' ? '、分集的剧情描述，以及还没写的分集的标题，' : '和空白章节的剧情描述'}会随正文发布`,
    showsFocus: true,
  },
  fusion: {
    group: '写作',
    label: '融合画布',
    description: ({ unit }) => `剧情块排成${unit}`,
    icon: LayoutGrid,
    staysHere: `${STAYS_HERE}；写入作品的正文会随正文发布`,
  },
  workflow: {
    group: '故事资料',
    label: '开书资料',
    description: '流程文件与续建',
    icon: FileText,
    component: defineAsyncComponent(() => import('./workflow/WorkflowDocumentsPanel.vue')),
    staysHere: STAYS_HERE,
  },
  world: {
    group: '故事资料',
    label: '世界观',
    description: '地理、法则与势力',
    icon: Globe,
    component: defineAsyncComponent(() => import('./world/WorldviewPanel.vue')),
    staysHere: STAYS_HERE,
    filters: true,
    showsFocus: true,
  },
  relations: {
    group: '故事资料',
    label: '关系',
    description: '人物、组织与阵营',
    icon: Waypoints,
    component: defineAsyncComponent(() => import('../relations/RelationsPanel.vue')),
    staysHere: STAYS_HERE,
    showsFocus: true,
  },
  threads: {
    group: '故事资料',
    label: '剧情线索',
    description: '伏笔与回收',
    icon: Spline,
    component: defineAsyncComponent(() => import('./threads/PlotThreadsPanel.vue')),
    staysHere: STAYS_HERE,
    filters: true,
    showsFocus: true,
  },
  'project-knowledge': {
    group: '故事资料',
    label: '故事状态',
    description: '时间线与一致性',
    icon: Activity,
    component: defineAsyncComponent(() => import('../story-state/ProjectKnowledgePanel.vue')),
    staysHere: STAYS_HERE,
    showsFocus: true,
  },
  inspiration: {
    group: '故事资料',
    label: '灵感',
    description: '随手记下的素材',
    icon: Lightbulb,
    component: defineAsyncComponent(() => import('./inspiration/InspirationPanel.vue')),
    staysHere: STAYS_HERE,
    filters: true,
    showsFocus: true,
  },
  characters: {
    group: '资产',
    label: '角色图鉴',
    description: '形象、状态与声音',
    icon: UsersRound,
    component: defineAsyncComponent(() => import('../characters/CharactersPanel.vue')),
    staysHere: STYLE_STAYS_HERE,
    staysWithStyle: true,
    showsFocus: true,
  },
  scenes: {
    group: '资产',
    label: '场景图谱',
    description: '地点与画面',
    icon: MapPin,
    component: defineAsyncComponent(() => import('../scenes/SceneGraphPanel.vue')),
    staysHere: STYLE_STAYS_HERE,
    staysWithStyle: true,
    showsFocus: true,
  },
  props: {
    group: '资产',
    label: '道具图谱',
    description: '物件与线索',
    icon: Box,
    component: defineAsyncComponent(() => import('../props/PropGraphPanel.vue')),
    staysHere: STYLE_STAYS_HERE,
    staysWithStyle: true,
    showsFocus: true,
  },
  'global-assistant': {
    group: '助手与工具',
    label: '全局助手',
    description: '录入、修正与审计',
    icon: MessageSquareText,
    component: defineAsyncComponent(() => import('@renderer/assistant/global/GlobalAssistantPage.vue')),
  },
  market: {
    group: '助手与工具',
    label: '市场扫榜',
    description: '榜单与开篇拆解',
    icon: ChartNoAxesColumn,
    component: defineAsyncComponent(() => import('../market/scan/MarketPanel.vue')),
    filters: true,
  },
  settings: {
    group: '设置',
    label: '项目设置',
    description: '写作风格与归档',
    icon: Settings,
    component: defineAsyncComponent(() => import('./settings/ProjectSettingsPanel.vue')),
    staysHere: '写作风格在加入团队云之后的修改只留在本机，队友看不到',
  },
}

export function sidebarGroups(words: UnitWords, hasFusionBoard = false): { name: string; entries: SidebarEntry[] }[] {
  const say = (text: Words) => (typeof text === 'string' ? text : text(words))
  const ids = Object.keys(PANELS)
    .filter((id) => id === 'chapters' || id === 'fusion' || isWorkbenchPanel(id))
    .filter((id) => id !== 'fusion' || hasFusionBoard)
  return SIDEBAR_GROUPS.map((name) => ({
    name,
    entries: ids.flatMap((id) => {
      const panel = PANELS[id]
      if (panel.group !== name) return []
      return { id, label: say(panel.label), description: say(panel.description), icon: panel.icon }
    }),
  })).filter(({ entries }) => entries.length > 0)
}

export const panelOf = (id: SidebarId): Panel => PANELS[id]

/** The library of reference works is a page of its own, to which the opening material leads. */
type OpenablePanel = SidebarId | 'deconstruction'

export function openPanel(store: AppStore, id: OpenablePanel): void {
  if (id === 'chapters') store.openChapterStudio()
  else if (id === 'fusion') store.openFusionStudio()
  else if (id === 'deconstruction') store.showView('deconstruction-library')
  else store.setPanel(id)
}
