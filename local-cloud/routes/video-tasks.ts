/*
 * Accepts orders for videos and finds the tasks that came of them. A loose request body is first
 * read into a checked order, which the `VideoTasks` service turns into a task. Every lookup starts
 * from the account's own tasks and answers with the service's description of them. Submitting and
 * reading by id work alike on two paths, while the search is served on the first only.
 */
import { VIDEO_TASKS_PATH } from '@main/cloud/tasks/status-reads'
import { asText, clampedNumber, numberInRange, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import { type Exchange, type Route, route } from '../route'
import type { Account } from '../state'
import type { VideoTasks } from '../video-tasks/jobs'
import type { VideoOrder } from '../video-tasks/task'

const WORKFLOW_TASKS_PATH = '/api/desktop/autodl-comfyui/tasks'
const LONGEST_SECONDS = 60
const PAGE_LENGTH = 50

function readOrder(body: UnknownRecord): VideoOrder {
  const field = (name: string) => trimmedText(body[name])
  // The lower bound is 1, so an accepted duration is never 0 and the falsy test below can stand
  // for an invalid one.
  const duration = numberInRange(body.duration, 1, LONGEST_SECONDS)
  // Only the prompt and the duration are required. The remaining fields go into the order without
  // a check of their own.
  if (!field('prompt')) throw new Refusal(400, '缺少视频提示词')
  if (!duration) throw new Refusal(400, '视频时长无效')
  return {
    projectId: field('projectId'),
    clientRequestId: field('clientRequestId'),
    line: field('line'),
    model: field('model'),
    prompt: field('prompt'),
    duration,
    ratio: field('ratio'),
    resolution: field('resolution'),
    generateAudio: body.generateAudio === true,
    references: recordList(body.references).map(({ kind, url }) => ({ kind: asText(kind), url: asText(url) })),
  }
}

export function videoTaskRoutes(videos: VideoTasks): Route[] {
  async function submit({ request, answer }: Exchange, account: Account) {
    // The order is read first, so an invalid one is refused before a task exists.
    const task = await videos.submit(account.id, readOrder(request.body))
    await answer.json({ success: true, task: videos.describe(task) })
  }

  function locate({ params, answer }: Exchange, account: Account) {
    const task = videos.ofAccount(account.id).find(({ id }) => id === params.id)
    if (!task) throw new Refusal(404, '视频任务不存在或已过期')
    return answer.json({ success: true, task: videos.describe(task) })
  }

  /** One task, for whoever has lost its id; a page of them, to choose from; or what a project has made. */
  function search({ request: { query }, answer }: Exchange, account: Account) {
    const all = videos.ofAccount(account.id)
    // A task without a project never matches, not even an empty `projectId` in the query. Without
    // that parameter the list is empty.
    const ofProject = all.filter(({ projectId }) => projectId && projectId === query.get('projectId'))
    // A search without a result answers with a null task, while `locate` refuses with 404.
    const answerTask = (task?: (typeof all)[number]) => answer.json({ task: videos.describe(task) ?? null })
    const requestId = query.get('clientRequestId')
    // The request id is sought among all the account's tasks, whereas a recovery id is sought only
    // within the named project.
    if (requestId) return answerTask(all.find(({ clientRequestId }) => clientRequestId === requestId))
    const taskId = query.get('recoveryTaskId')
    if (taskId) return answerTask(ofProject.find(({ id }) => id === taskId))

    if (query.get('recoveryList')) {
      // The cursor is the id of the last task seen.
      const start = ofProject.findIndex(({ id }) => id === query.get('cursor')) + 1
      const page = ofProject.slice(start, start + PAGE_LENGTH)
      // With 120 tasks the first page ends at 50 and the second at 100, both below 120, so each
      // hands on its last id. The third holds 20 tasks and ends at 120, so the cursor is null and
      // the client stops.
      const nextCursor = start + page.length < ofProject.length ? page.at(-1)?.id : null
      return answer.json({ tasks: page.map(videos.describe), nextCursor })
    }
    const items = ofProject.slice(0, clampedNumber(query.get('limit'), 1, 200, PAGE_LENGTH)).map((task) => {
      const described = videos.describe(task)
      // Gives the signed addresses a second time under the name `videoUrls`, next to the described
      // fields.
      return { ...described, videoUrls: described?.signedVideoUrls }
    })
    return answer.json({ items })
  }

  return [
    route('GET', VIDEO_TASKS_PATH, search),
    ...[VIDEO_TASKS_PATH, WORKFLOW_TASKS_PATH].flatMap((path): Route[] => [
      route('POST', path, submit),
      route('GET', `${path}/:id`, locate),
    ]),
  ]
}
