import type { AnswerOf } from '@shared/channels'
import type { TrendsFetchResult } from '@shared/channels/trends'
import { asRecord, trimmedText } from '@shared/values'
import { answerTo } from './core/actions'
import type { WebContext } from './core/context'
import type { WebMembers } from './members'

const NOVELS = '/api/vq-web/market-novels'

/** What the host has stored of the market, and the trend boards. */
export function createMarketMembers(context: WebContext) {
  const { request, dataOf, failure, required, queryString } = context

  return {
    async listMarketNovels(payload) {
      const plain = Object.entries(asRecord(payload)).filter(([, value]) => typeof value !== 'object')
      const query = queryString(Object.fromEntries(plain))
      const answer = await request(NOVELS + (query && `?${query}`), 'GET', undefined, null)
      return answerTo<'listMarketNovels'>(context, answer)
    },
    async getMarketNovelDetail(payload) {
      const { id, novelId, bookId } = asRecord(payload)
      const query = queryString({ action: 'detail', id: id ?? novelId ?? bookId })
      return answerTo<'getMarketNovelDetail'>(context, await request(`${NOVELS}?${query}`, 'GET', undefined, null))
    },

    async fetchFanqieTrends({ path: file, force }) {
      const path = trimmedText(file)
      if (!path) return required('path')
      const query = queryString({ path, force: force && '1' })
      const answer = await request(`/api/vq-web/fanqie-trends?${query}`)
      const inner = dataOf(answer.data)
      const envelope = [answer.data, inner].map(asRecord).find(({ success }) => typeof success === 'boolean')
      if (!envelope)
        return answer.ok ? ({ success: true, data: inner } as AnswerOf<'fetchFanqieTrends'>) : failure(answer)
      const { data, fromCache, fetchedAt, mirror, error } = envelope
      return {
        success: answer.ok && envelope.success === true,
        data,
        fromCache,
        fetchedAt,
        mirror,
        error: error ?? (answer.ok ? undefined : failure(answer).error),
      } as TrendsFetchResult
    },
  } satisfies WebMembers
}
