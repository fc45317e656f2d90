/*
 * Takes orders to generate, edit or upscale a picture, and lets an account follow its tasks and
 * fetch what they made. An order becomes a task in `jobs`; the delivery switch then decides
 * whether the caller gets the task's id at once or waits for the picture, inline or as an address.
 * The other routes read tasks from `store`, one account at a time, and `readOutput` is the shared
 * way to a picture's bytes and type.
 */
import { makeThumbnail, thumbnailDataUrl } from '@main/assets/worker/make-thumbnail'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { asText, clampedNumber, finiteNumber } from '@shared/values'
import { Refusal } from '../http'
import type { ImageJobs } from '../images/jobs'
import { readImageOrder } from '../images/order'
import { describeImageTask, type ImageTask } from '../images/task'
import type { ImageTaskStore } from '../images/task-store'
import { type Exchange, type Route, route } from '../route'
import type { Account } from '../state'

const PICTURES_PATH = `${IMAGE_GATEWAY_PATH}/pictures`
const NO_SUCH_TASK = '图片任务不存在或已过期'

/**
 * Tasks of a project, in the order in which they were completed, and then those that were not.
 * A cursor is the sequence number of the last completed task seen. Whoever asks what came after one gets completed ones only.
 */
function listTasks(tasks: ImageTask[], query: URLSearchParams) {
  const after = finiteNumber(query.get('cursor') ?? query.get('after')) ?? 0
  // Decides where a task without a sequence number stands. Take tasks numbered 3 and 7 and one
  // without a number: `cursor=3` gives 7 and then the unnumbered one, placed last by the huge
  // number, while `after=3` counts it as 0 and gives only 7.
  const missing = query.has('after') ? 0 : Number.MAX_SAFE_INTEGER
  const place = ({ sequence = missing }: ImageTask) => sequence
  // Tasks that belong to no project are left out. `filter` makes a new array, so the sort does not
  // reorder the list that was passed in.
  const matching = tasks
    .filter((task) => task.projectId && task.projectId === query.get('projectId') && place(task) > after)
    .sort((a, b) => place(a) - place(b))
  const page = matching.slice(0, clampedNumber(query.get('limit'), 1, 200, 50))
  // Only a numbered task can serve as a cursor, so a page of 4, 9 and an unnumbered task gives
  // “9”. The next cursor is offered only when the limit has cut something off.
  const checkpointCursor = page.findLast(({ sequence }) => sequence)?.sequence?.toString()
  const nextCursor = page.length < matching.length ? checkpointCursor : undefined
  return { page, nextCursor, checkpointCursor }
}

export function imageRoutes(store: ImageTaskStore, jobs: ImageJobs): Route[] {
  // Searches only the tasks of this account, so another account's id looks the same as one that
  // does not exist.
  const findTask = (account: Account, id: unknown) => store.ofAccount(account.id).find((task) => task.id === id)

  function requireTask(account: Account, id: unknown): ImageTask {
    const task = findTask(account, id)
    if (!task) throw new Refusal(404, NO_SUCH_TASK)
    return task
  }

  async function readOutput(task: ImageTask, index: number) {
    const output = task.result?.outputs[index]
    const bytes = output && (await store.readPicture(task, index))
    // 409 says that the task is still running and may be asked again; 404 covers an ended task
    // without output, an index beyond the outputs and a picture that cannot be read.
    if (!output || !bytes) throw new Refusal(task.status === 'processing' ? 409 : 404, '该任务没有可领取的图片')
    return { bytes, mimeType: output.mimeType }
  }

  /** A data URL, since a page could not send the token that an address of this cloud needs. */
  async function describeWithPreview(task: ImageTask) {
    const bytes = await store.readPicture(task, 0)
    // A picture that cannot be made into a thumbnail leaves its preview undefined. A rejection
    // would fail the whole list, which awaits its tasks with `Promise.all`.
    const previewUrl = bytes && (await makeThumbnail(bytes).then(thumbnailDataUrl, () => undefined))
    return { ...describeImageTask(task), result: { ...task.result, previewUrl } }
  }

  const submission = (name: 'generate' | 'edit' | 'upscale'): Route => ({
    method: 'POST',
    path: `${IMAGE_GATEWAY_PATH}/${name}`,
    async handle({ request, answer }: Exchange, account: Account) {
      const task = jobs.submit(account.id, readImageOrder(request, { needsImage: name !== 'generate' }))
      // The studio never waits for the task of an upscale.
      if (jobs.switches.delivery === 'task' && name !== 'upscale') {
        // 202 means accepted but not finished; the caller follows the task by this id.
        return answer.json({ success: true, async: true, taskId: task.id, status: task.status }, 202)
      }
      // An upscale waits here under any delivery. With `task` delivery it then gets base64, since
      // only `address` yields a link.
      await jobs.ended(task)
      if (task.error) throw new Refusal(task.error.httpStatus, task.error.message)
      const { bytes, mimeType } = await readOutput(task, 0)
      const { revisedPrompt, providerTrace } = task.result ?? {}
      // Built from the request's Host header, so that the link leads back to the host and port by
      // which the caller came.
      const address = `http://${request.headers.host}${PICTURES_PATH}/${account.id}/${task.id}`
      await answer.json({
        success: true,
        ...(jobs.switches.delivery === 'address' ? { imageUrl: address } : { imageBase64: bytes.toString('base64') }),
        mimeType,
        revisedPrompt,
        providerTrace,
      })
    },
  })

  return [
    submission('generate'),
    submission('edit'),
    submission('upscale'),
    {
      method: 'GET',
      path: `${PICTURES_PATH}/:account/:task`,
      open: true,
      // An open route has no account from a token, so the address carries the account's id beside
      // the task's.
      async handle({ params, answer }) {
        const task = store.ofAccount(params.account ?? '').find(({ id }) => id === params.task)
        if (!task) throw new Refusal(404, NO_SUCH_TASK)
        const { bytes, mimeType } = await readOutput(task, 0)
        await answer.send(200, mimeType, bytes)
      },
    },
    route('GET', '/api/tasks/:id', ({ params, answer }, account) =>
      answer.json({ task: describeImageTask(requireTask(account, params.id)) }),
    ),
    route('GET', `${IMAGE_GATEWAY_PATH}/tasks`, async ({ request: { query }, answer }, account) => {
      const { page, ...cursors } = listTasks(store.ofAccount(account.id), query)
      const tasks =
        query.get('includePreview') === '1'
          ? await Promise.all(page.map(describeWithPreview))
          : page.map(describeImageTask)
      await answer.json({ tasks, ...cursors })
    }),
    route('GET', `${IMAGE_GATEWAY_PATH}/tasks/:id/result`, async ({ request, params, answer }, account) => {
      const index = finiteNumber(request.query.get('index')) ?? 0
      const { bytes, mimeType } = await readOutput(requireTask(account, params.id), index)
      await answer.send(200, mimeType, bytes)
    }),
    // The local cloud loses no output, so a repair only tells what is there.
    route('POST', `${IMAGE_GATEWAY_PATH}/tasks/:id/repair`, ({ request, params, answer }, account) => {
      const { id, projectId, result } = requireTask(account, params.id)
      // A task of another project is answered just like an unknown one.
      if (projectId !== asText(request.body.projectId)) throw new Refusal(404, NO_SUCH_TASK)
      if (!result) throw new Refusal(409, '图片任务尚未成功，无法修复')
      const { outputs } = result
      // A local task has no separate upstream task, so its own id fills both fields.
      return answer.json({ taskId: id, upstreamTaskId: id, outputCount: outputs.length, outputs })
    }),
  ]
}
