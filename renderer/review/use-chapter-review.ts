import { useAppStore } from '@renderer/store'
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { createCardActions } from './cards/actions'
import { createLoading } from './loading'
import { createReportActions } from './report/actions'
import { createReports } from './reports'
import { createRunControl } from './run/control'
import { createSessions } from './sessions'
import { createReviewState } from './state'

/** All that the page knows of reviews. A store, so that a run outlives the page that shows it. */
export const useChapterReview = defineStore('chapter-review', () => {
  const state = createReviewState()
  const parts = { store: useAppStore(), state, sessions: createSessions(state), reports: createReports(state) }

  return {
    ...state,
    running: computed(() => state.runningProjectId.value !== ''),
    pending: computed(() => state.session.value?.findings.filter(({ status }) => status === 'pending').length ?? 0),
    /** Which half of the rail's panel is shown. */
    view: ref<'cards' | 'report'>('cards'),
    isSetupShown: ref(false),
    ...createLoading(parts),
    ...createRunControl(parts),
    ...createCardActions(parts),
    ...createReportActions(parts),
  }
})
