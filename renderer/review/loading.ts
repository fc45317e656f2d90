// Loads the review of the open episode and the report that belongs to it.

import type { AppStore } from '@renderer/store'
import type { SavedReview } from '@shared/channels/review'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import { selectChapterReviewBatchForLoad } from '@shared/review/resume'
import { errorMessage } from '@shared/values'
import { nextTick } from 'vue'
import type { Reports } from './reports'
import type { Sessions } from './sessions'
import type { ReviewState } from './state'
import { readLatestReport, readSession } from './stored'

export interface ReviewParts {
  store: AppStore
  state: ReviewState
  sessions: Sessions
  reports: Reports
}

type Dated = { updatedAt: string } | null | undefined

const isNewer = (stored: Dated, held: Dated) => !!stored && stored.updatedAt > (held?.updatedAt ?? '')

export function createLoading({ store, state, sessions, reports }: ReviewParts) {
  let loads = 0
  let newest = Promise.resolve()
  let latestSeen: Dated

  async function read(episode: ChapterAddress, isNewest: () => boolean): Promise<void> {
    const { projectId, chapterId } = episode
    // Cards that met an editor still waiting for its text would all become stale.
    await store.ensureChapterBodyLoaded(chapterId, projectId)
    await nextTick()
    // The host looks for the episode's row, which one that was just added does not have yet.
    if (store.hasUnsavedWork) await store.persistWorkspace()
    await sessions.open(episode, isNewest)
    const latest = isNewest() ? await readLatestReport(projectId) : null
    if (!isNewest()) return
    latestSeen = latest
    const { recalledBatchId, session } = state
    if (reports.shown()?.key.batchId !== recalledBatchId.value) recalledBatchId.value = ''
    const batchId =
      recalledBatchId.value || selectChapterReviewBatchForLoad(chapterId, session.value?.reviewBatchId, latest)
    const live = batchId ? await reports.open({ projectId, batchId }) : undefined
    if (!isNewest()) return
    reports.show(live)
    await reports.offerResume(projectId)
  }

  /** Takes the marks out of the text. A run goes on. */
  function leave(): void {
    loads++
    sessions.close()
    state.error.value = ''
    state.loading.value = false
  }

  /** Resolves when no load is under way, however many have overtaken each other. */
  async function whenLoaded(): Promise<void> {
    for (let awaited: unknown; awaited !== newest; await awaited) awaited = newest
  }

  function load(): Promise<void> {
    leave()
    const episode = { projectId: store.selectedProjectId, chapterId: store.selectedChapterId }
    const own = loads
    const isNewest = () => own === loads
    // A report that holds the new episode stays up, so that following its evidence does not lose the place in it.
    const shown = state.batchReport.value
    if (shown?.projectId !== episode.projectId || !shown.chapterIds.includes(episode.chapterId)) reports.show(undefined)
    if (!episode.projectId || !episode.chapterId) return whenLoaded()

    state.loading.value = true
    newest = read(episode, isNewest)
      .catch((error) => {
        if (isNewest()) state.error.value = errorMessage(error, '读取本地审阅记录失败')
      })
      .finally(() => {
        if (isNewest()) state.loading.value = false
      })
    return whenLoaded()
  }

  /** Another window may have reviewed the episode meanwhile, or decided on its cards. */
  async function refresh(): Promise<void> {
    const episode = { projectId: store.selectedProjectId, chapterId: store.selectedChapterId }
    const isBusy = state.loading.value || state.runningProjectId.value || state.acceptingFindingIds.size > 0
    if (!episode.chapterId || isBusy) return
    const own = loads
    const reading = Promise.all([readSession(episode), readLatestReport(episode.projectId)])
    const [review, latest] = await reading.catch(() => [])
    if (own !== loads) return
    const { session, batchReport, recalledBatchId } = state
    const hasReport = !recalledBatchId.value && isNewer(latest, latestSeen) && isNewer(latest, batchReport.value)
    if (!hasReport && !isNewer(review, session.value)) return
    if (hasReport) reports.show(undefined)
    await load()
  }

  /** Another page has decided on a card, or reviewed the episode. */
  async function keepUp({ projectId, chapterId, updatedAt }: SavedReview): Promise<void> {
    const isShown = projectId === store.selectedProjectId && chapterId === store.selectedChapterId
    if (!isShown || updatedAt === state.session.value?.updatedAt) return
    await sessions.catchUp({ projectId, chapterId })
    await refresh()
  }

  /** Shows the hidden report, or with an empty id the one that belongs to the open episode again. */
  async function recallReport(batchId: string): Promise<void> {
    state.recalledBatchId.value = batchId
    const key = { projectId: store.selectedProjectId, batchId }
    if (batchId) reports.show(await reports.open(key).catch(() => undefined))
    await load()
  }

  return { load, whenLoaded, leave, refresh, keepUp, recallReport }
}
