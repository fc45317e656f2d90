// What the right rail can show. A subject joins with one entry.
import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import { ASSETS_TAB, ASSISTANT_TAB, REVIEW_TAB, SEGMENTS_TAB } from '@renderer/store/right-rail'
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import { type Component, defineAsyncComponent } from 'vue'

export interface RailTab {
  key: string
  label: string
  /**
   * Loaded when its tab is first chosen, and kept from then on. What it puts into an element of the class
   * `rail-actions` stands at the right of the tab strip. It may raise `generateDraft`.
   */
  component: Component
  /** Without it the tab is always there. */
  isOffered?(store: AppStore): boolean
}

export const RAIL_TABS: readonly RailTab[] = [
  {
    key: ASSISTANT_TAB,
    label: '创作助理',
    component: defineAsyncComponent(() => import('@renderer/assistant/chapter/ChapterAiPanel.vue')),
  },
  {
    key: REVIEW_TAB,
    label: '审阅',
    component: defineAsyncComponent(() => import('@renderer/review/ReviewPanel.vue')),
    isOffered: (store) => store.currentProject?.projectKind === 'short-drama',
  },
  {
    key: ASSETS_TAB,
    label: '资产',
    component: defineAsyncComponent(() => import('@renderer/episodes/panel/EpisodeAssetPanel.vue')),
    isOffered: (store) => store.currentProject?.projectKind === 'short-drama',
  },
  {
    key: SEGMENTS_TAB,
    label: '分段精修',
    component: defineAsyncComponent(() => import('@renderer/storyboard/segments/SegmentsPanel.vue')),
    isOffered: (store) => isAutomaticStoryboardSkillId(store.selectedChapterParallelDocument?.skillId),
  },
  {
    key: 'cloud-storyboards',
    label: '云端分镜',
    component: defineAsyncComponent(() => import('@renderer/storyboard/cloud/CloudStoryboardTab.vue')),
    isOffered: (store) =>
      store.currentProject?.projectKind === 'short-drama' && !!getPlatformBridgeOrNull()?.listStoryboards,
  },
]
