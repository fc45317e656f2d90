import { isPageOffered } from '@renderer/store/offered-pages'
import type { AppView } from '@renderer/store/places'
import { type Component, defineAsyncComponent } from 'vue'
import ProjectCenter from '../project-center/ProjectCenter.vue'
import UnavailablePage from './UnavailablePage.vue'

// Each page is a chunk of its own, loaded when it is first shown; the first page of every start is at hand.
const PAGES: Record<Exclude<AppView, 'skills'>, Component> = {
  'bgm-guide': defineAsyncComponent(() => import('../bgm-guide/BgmGuidePage.vue')),
  'chapter-studio': defineAsyncComponent(() => import('../chapter-studio/ChapterStudioPage.vue')),
  'cover-workbench': defineAsyncComponent(() => import('../cover-workbench/CoverWorkbenchPage.vue')),
  'deconstruction-adaptation': defineAsyncComponent(() => import('../adaptation/DeconstructionAdaptationPage.vue')),
  'deconstruction-library': defineAsyncComponent(() => import('../reference-library/ReferenceLibraryPage.vue')),
  'fanqie-trends': defineAsyncComponent(() => import('../market/trends/FanqieTrendsPage.vue')),
  'fusion-setup': defineAsyncComponent(() => import('../fusion/FusionSetupPage.vue')),
  'fusion-studio': defineAsyncComponent(() => import('../fusion/FusionStudioPage.vue')),
  'ip-monitor': defineAsyncComponent(() => import('../ip-monitor/IpMonitorPage.vue')),
  projects: ProjectCenter,
  'video-analysis': defineAsyncComponent(() => import('../video-analysis/VideoAnalysisPage.vue')),
  workbench: defineAsyncComponent(() => import('../workbench/WorkbenchPage.vue')),
  wizard: defineAsyncComponent(() => import('../wizard/ProjectWizard.vue')),
}

/** The names of the pages that keep their editors and scroll positions while another page is shown. */
const LASTING_PAGES: Partial<Record<AppView, string>> = {
  'chapter-studio': 'ChapterStudioPage',
  skills: 'WorkbenchPage',
  workbench: 'WorkbenchPage',
}

/** Those that start anew at each visit, but not when the gate comes during one: what was typed is there after it. */
const FORM_PAGES: Partial<Record<AppView, string>> = {
  'cover-workbench': 'CoverWorkbenchPage',
  'fusion-setup': 'FusionSetupPage',
  'fusion-studio': 'FusionStudioPage',
  wizard: 'ProjectWizard',
}

/** The names of the pages that live on behind what is shown at `view`. */
export const keptPagesAt = (view: AppView): string[] =>
  [...Object.values(LASTING_PAGES), FORM_PAGES[view]].filter((name) => name !== undefined)

export function pageOf(view: AppView): Component {
  return isPageOffered(view) ? PAGES[view === 'skills' ? 'workbench' : view] : UnavailablePage
}
