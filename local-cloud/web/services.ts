/*
 * Builds the routes through which a page reaches team production, the novel market, trends and two
 * asset calls, which the account's host carries out. Two of the reads choose their host member by
 * the query's `action`, and the posts hand on their fields whole. Nothing is kept between
 * requests.
 */
import type { RequestMember } from '@shared/channels'
import { asText } from '@shared/values'
import { Refusal } from '../http'
import { relayQuery, type WebFamily, type WebHandler, webRoute } from './backend'

/**
 * Starts with `/api/`, so `createWebEdition` counts these routes as gateway routes and adds no
 * prefix.
 */
const FEISHU = '/api/desktop/feishu'

const PRODUCTION_READS = new Map<string, RequestMember>([
  ['board', 'teamProductionBoard'],
  ['comments', 'teamProductionComments'],
  ['members', 'teamProductionMembers'],
])

const readProduction: WebHandler = async (request) => {
  const member = PRODUCTION_READS.get(asText(request.request.query.get('action')))
  if (!member) throw new Refusal(400, '网页版没有这个操作')
  await relayQuery(member)(request)
}

const readMarket: WebHandler = (request) => {
  const { query } = request.request
  // An unknown or absent action gives the list, and is not refused as in `readProduction`.
  if (query.get('action') !== 'detail') return relayQuery('listMarketNovels')(request)
  // A query holds text only: `action=detail&id=42` asks for `{ novelId: 42 }`.
  return request.relay('getMarketNovelDetail', { novelId: Number(query.get('id')) })
}

/**
 * Just `force=1` forces, so `force=true` does not.
 */
const readTrends: WebHandler = ({ relay, request: { query } }) =>
  relay('fetchFanqieTrends', { path: query.get('path'), force: query.get('force') === '1' })

export function servicesFamily(): WebFamily {
  return {
    routes: [
      webRoute('GET', '/team-production', readProduction),
      webRoute('GET', '/market-novels', readMarket),
      webRoute('GET', '/fanqie-trends', readTrends),
      // The host has the project's assets. All else of Feishu the cloud answers itself.
      webRoute('POST', `${FEISHU}/publishing/publish`, ({ relay, fields }) =>
        relay('publishFeishuGraphAssets', fields),
      ),
      webRoute('POST', `${FEISHU}/assets/import`, ({ relay, fields }) => relay('importFeishuAssets', fields)),
    ],
  }
}
