/*
 * Wraps the backend's calls for humanizing text, story state, storyboard emotions and model lists.
 * A member sends at most one request through the shared context and turns the answer into the
 * shape that the page expects. A project named in the payload goes along with the request, and the
 * story state refuses a missing one before anything is sent. The list of writing models also
 * serves as the test of the connection.
 */
import type { ModelListEntry } from '@shared/ai/types'
import type { AnswerOf, RequestOf } from '@shared/channels'
import { asRecord, asText, finiteNumber, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { answerTo } from '../core/actions'
import type { WebContext } from '../core/context'
import type { WebMembers } from '../members'

const STORY_STATE = '/api/vq-web/story-state'
const EMOTIONS = '/api/vq-web/storyboard-emotions'

/** What the backend knows and does by itself: the state of the story, emotions, the account's models. */
export function createAiCloudMembers(context: WebContext) {
  const { request, runLong, notify, captureFence, ok, failed, failure, required, dataOf, queryString } = context

  // The id is used as it came, untrimmed, and anything but a string counts as no project.
  const projectOf = (payload: unknown) => {
    const { projectId } = asRecord(payload)
    return typeof projectId === 'string' ? projectId : undefined
  }
  const act = (path: string, action: string, payload: object) =>
    request(path, 'POST', { action, ...payload }, projectOf(payload))

  const discardEmotions =
    (action: 'invalidate' | 'retry') =>
    async (
      payload: RequestOf<'retryStoryboardEmotionProfiles'>,
    ): Promise<AnswerOf<'retryStoryboardEmotionProfiles'>> => {
      const answer = await act(EMOTIONS, action, payload)
      if (!answer.ok) return failure(answer)
      // A success that brings no finite number counts as 0 deleted.
      return { success: true, deletedCount: finiteNumber(asRecord(dataOf(answer.data)).deletedCount) ?? 0 }
    }

  async function readCatalogue(): Promise<UnknownRecord | undefined> {
    const answer = await request('/api/user/models')
    return answer.ok ? asRecord(dataOf(answer.data)) : undefined
  }

  const listModels =
    (...names: string[]) =>
    async () => {
      // The catalogue is read anew for each call, and a failed read is told with this one message
      // whatever its cause.
      const catalogue = await readCatalogue()
      if (!catalogue) return failed('Unable to load models')
      // The first name that holds an array is taken, so `llm` serves only when `models` is no
      // array. An entry goes by its `value`, or by its `id` if that gives no text.
      const entries = recordList(names.map((name) => catalogue[name]).find(Array.isArray))
      return ok(
        entries.map(
          ({ value, id, providerName, provider }): ModelListEntry => ({
            id: asText(value) || asText(id),
            ownedBy: asText(providerName) || asText(provider) || null,
          }),
        ),
      )
    }
  const fetchModels = listModels('models', 'llm')

  return {
    async humanizeTextCloud(payload) {
      const answer = await runLong(asText(payload.clientTaskId), () =>
        request('/api/desktop/humanize', 'POST', payload, projectOf(payload)),
      )
      if (answer.ok) return ok(dataOf(answer.data)) as AnswerOf<'humanizeTextCloud'>
      const { error, status, data } = answer
      // A code in the body goes before that of the error itself, and the status is kept beside it,
      // so the page can tell failures apart.
      return { ...failed(error), code: asText(asRecord(data).code) || error.code, status }
    },

    async readStoryState(id) {
      const projectId = trimmedText(id)
      // An id of nothing but spaces is trimmed away and counts as missing.
      if (!projectId) return required('projectId')
      const answer = await request(`${STORY_STATE}?${queryString({ projectId })}`, 'GET', undefined, projectId)
      return answerTo<'readStoryState'>(context, answer)
    },
    async backfillProjectState(payload) {
      const projectId = trimmedText(asRecord(payload).projectId)
      if (!projectId) return required('projectId')
      // Taken before the long run and used for both the request and the progress, which ties the
      // two to the session that asked.
      const fence = captureFence()
      const body = { action: 'backfill', ...payload }
      const answer = await runLong('', () => request(STORY_STATE, 'POST', body, projectId, fence))
      if (!answer.ok) return failure(answer)
      const data = dataOf(answer.data)
      const { progress } = asRecord(data)
      // Progress comes with the finished answer, so it is told once, just before the result is
      // returned.
      if (progress) notify('onBackfillStateProgress', progress, fence)
      return ok(data) as AnswerOf<'backfillProjectState'>
    },

    async listStoryboardEmotionProfiles(payload) {
      const { projectId, chapterId, documentId } = asRecord(payload)
      const query = queryString({ projectId, chapterId, documentId })
      // With none of the three ids there is no query, and the payload goes in a POST with the
      // action `list` instead.
      const answer = query
        ? await request(`${EMOTIONS}?${query}`, 'GET', undefined, projectOf(payload))
        : await act(EMOTIONS, 'list', payload)
      return answerTo<'listStoryboardEmotionProfiles'>(context, answer)
    },
    async saveStoryboardEmotionProfiles(payload) {
      return answerTo<'saveStoryboardEmotionProfiles'>(context, await act(EMOTIONS, 'save', payload))
    },
    invalidateStoryboardEmotionProfiles: discardEmotions('invalidate'),
    retryStoryboardEmotionProfiles: discardEmotions('retry'),

    async testAiConnection() {
      // Loading the list is the whole test, and no model is run. An empty list still counts as
      // connected, with a count of 0.
      const answer = await fetchModels()
      return answer.success ? ok({ connected: true, count: answer.result.length }) : answer
    },
    fetchModels,
    fetchImageModels: listModels('imageModels', 'image'),
  } satisfies WebMembers
}
