/*
 * Lets one address, `/reviews`, serve many kinds of records by turning the query's `kind` into a
 * member of the account's host. `byKind` builds the handlers once, when the routes are made, and a
 * request then only looks its own up. Reading and deleting go through it with a table each, while
 * saving has a single member and hands on the fields as they are. Handlers that the caller brings
 * join the reads alone.
 */
import type { RequestMember } from '@shared/channels'
import { asText } from '@shared/values'
import { Refusal } from '../http'
import { relayQuery, type WebHandler, type WebRoute, webRoute } from './backend'

/** By their `kind`. That of a chapter has none. */
const READS: Record<string, RequestMember> = {
  '': 'getLocalChapterReview',
  batch: 'getLocalChapterReviewBatch',
  'latest-batch': 'getLatestLocalChapterReviewBatch',
  'latest-deep-batch': 'getLatestLocalDeepChapterReviewBatch',
  'unfinished-deep-batch': 'getUnfinishedLocalDeepChapterReviewBatch',
  'undecided-deep-batch': 'getUndecidedLocalDeepChapterReviewBatch',
  checkpoint: 'getLocalChapterReviewCheckpoint',
  checkpoints: 'listLocalChapterReviewCheckpoints',
  'adaptation-runs': 'listAdaptationRuns',
  'adaptation-run': 'getAdaptationRun',
  'adaptation-checkpoints': 'listAdaptationCheckpoints',
}

const DELETIONS: Record<string, RequestMember> = {
  '': 'deleteLocalChapterReview',
  'adaptation-run': 'deleteAdaptationRun',
  'adaptation-checkpoints': 'deleteAdaptationCheckpoints',
}

function byKind(members: Record<string, RequestMember>, own: Record<string, WebHandler> = {}): WebHandler {
  // A map finds nothing under a name like `constructor`, where a plain object would answer an
  // inherited member.
  const handlers = new Map(Object.entries(members).map(([kind, member]) => [kind, relayQuery(member)]))
  // Entered last, so that an own handler replaces the relay of the same kind.
  for (const [kind, handler] of Object.entries(own)) handlers.set(kind, handler)
  return async (request) => {
    const handler = handlers.get(asText(request.request.query.get('kind')))
    if (!handler) throw new Refusal(400, '网页版没有这种记录')
    await handler(request)
  }
}

/** Records of work on texts. `ownReads` are of those that the host does not keep. */
export const reviewRoutes = (ownReads: Record<string, WebHandler>): WebRoute[] => [
  webRoute('GET', '/reviews', byKind(READS, ownReads)),
  webRoute('PUT', '/reviews', ({ relay, fields }) => relay('saveLocalChapterReview', fields)),
  webRoute('DELETE', '/reviews', byKind(DELETIONS)),
]
