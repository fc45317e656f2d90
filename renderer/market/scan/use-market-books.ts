/*
 * Supplies the stored books of a desk, as a filtered list or as the one that is open. Both go
 * through one helper, which asks again when its question changes and keeps only the latest answer.
 * The desk's version is part of both questions, so raising it reloads the data though no filter
 * has changed.
 */
import { platformApi } from '@renderer/platform/api'
import type { MarketNovelDetail, MarketNovelRecord } from '@shared/market/types'
import { errorMessage } from '@shared/values'
import { shallowRef, watch } from 'vue'
import type { MarketDesk } from './desk'

/** The answer to the latest question; one that was overtaken is dropped. */
function useLatest<Question, Result>(ask: () => Question, read: (question: Question) => Promise<Result | undefined>) {
  const result = shallowRef<Result>()
  const failure = shallowRef('')
  watch(
    ask,
    async (question, _before, onCleanup) => {
      let isCurrent = true
      // Vue calls this before the next question is read and when the watcher stops, so a slow
      // answer finds its flag down.
      onCleanup(() => (isCurrent = false))
      try {
        const found = await read(question)
        if (isCurrent) [result.value, failure.value] = [found, '']
      } catch (error) {
        // The last good result stays beside the failure.
        if (isCurrent) failure.value = errorMessage(error)
      }
    },
    { immediate: true },
  )
  return { result, failure }
}

export function useMarketBooks(desk: MarketDesk, keyword: () => string) {
  return useLatest(
    () => ({
      version: desk.version,
      request: { projectId: desk.projectId, platform: desk.site, sortBy: desk.order, keyword: keyword() },
    }),
    async ({ request }): Promise<MarketNovelRecord[]> => {
      const answer = await platformApi.listMarketNovels(request)
      // Thrown so that the helper turns it into the failure text.
      if (!answer.success) throw new Error(answer.error)
      return answer.result
    },
  )
}

/** The book that is open; nothing while none is. */
export function useMarketBook(desk: MarketDesk) {
  return useLatest(
    () => ({ version: desk.version, novelId: desk.openNovelId }),
    async ({ novelId }): Promise<MarketNovelDetail | undefined> => {
      // The host isn't asked, and the undefined result clears the book shown before.
      if (novelId === undefined) return undefined
      const answer = await platformApi.getMarketNovelDetail({ novelId })
      if (!answer.success) throw new Error(answer.error)
      return answer.result
    },
  )
}
