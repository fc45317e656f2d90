/*
 * Takes in videos, starts analysis jobs on them and reports how the jobs stand, grouped into
 * archives. A client uploads each video first, receives an upload id, and then submits those ids
 * together with a prompt. The same POST path also carries the archive operations, told apart by
 * the `action` field in the body. Jobs and archives are held by the `VideoJobs` service and looked
 * up under the account that asks, while the handlers check the input and shape the answers.
 */
import { asText, clampedNumber, recordList, trimmedText } from '@shared/values'
import { MAX_DESKTOP_VIDEO_SIZE_BYTES } from '@shared/video-analysis/file-limits'
import { Refusal } from '../http'
import { type Exchange, type Route, route } from '../route'
import type { Account } from '../state'
import type { VideoJobs } from '../videos/jobs'
import { isUnfinished, type VideoArchive, type VideoJob } from '../videos/records'

const JOBS_PATH = '/api/desktop/video-analysis/jobs'

/**
 * Removes the account, the upload and the prompt from what is sent out. Any other field of a job
 * goes to the client, so a new private field must be named here too.
 */
const describeJob = ({ accountId, uploadId, prompt, ...job }: VideoJob) => job

export function videoAnalysisRoutes(videos: VideoJobs): Route[] {
  // The counts are worked out anew on each call. With four jobs, two succeeded and one unfinished,
  // the answer says 4, 2 and 1, and the fourth job has ended some other way.
  function describeArchive({ accountId, ...archive }: VideoArchive) {
    const jobs = videos.jobsOf(accountId).filter(({ archiveId }) => archiveId === archive.archiveId)
    return {
      ...archive,
      taskCount: jobs.length,
      completedCount: jobs.filter(({ status }) => status === 'succeeded').length,
      runningCount: jobs.filter(isUnfinished).length,
      isSystem: false,
    }
  }

  function requireJob(account: Account, id = ''): VideoJob {
    // Only the account's own jobs are searched, so an id that belongs to another account gets the
    // same 404 as one that does not exist.
    const job = videos.jobsOf(account.id).find(({ jobId }) => jobId === id)
    if (!job) throw new Refusal(404, '视频分析任务不存在或已被删除')
    return job
  }

  function requireName({ request }: Exchange): string {
    const name = trimmedText(request.body.name)
    if (!name) throw new Refusal(400, '缺少档案名称')
    return name
  }

  async function upload({ request: { query, headers }, body, answer }: Exchange, { id: accountId }: Account) {
    const archiveId = query.get('archiveId')
    // Called only for its refusal, before the body is read. The upload itself does not record the
    // archive, which is named again on submission.
    if (archiveId) videos.requireArchive(accountId, archiveId)
    // Both sizes are compared as text, so "1024" matches only "1024". A request without a declared
    // size is refused as well.
    if (!query.get('size') || query.get('size') !== headers['content-length']) {
      throw new Refusal(400, '视频的大小与声明的不一致')
    }
    const video = {
      accountId,
      fileName: query.get('fileName') || '未命名视频',
      projectId: query.get('projectId') ?? '',
    }
    const uploadId = await videos.receive(video, body(MAX_DESKTOP_VIDEO_SIZE_BYTES))
    await answer.json({ upload: { uploadId, objectKey: `videos/${uploadId}` } })
  }

  async function submit({ request: { body }, answer }: Exchange, account: Account) {
    const prompt = trimmedText(body.prompt)
    const uploadIds = recordList(body.files).map(({ uploadId }) => asText(uploadId))
    // Checked before the service is called, so a blank prompt or an empty file list creates no
    // job.
    if (!prompt || uploadIds.length === 0) throw new Refusal(400, '缺少提示词或视频')
    const jobs = await videos.submit(account.id, asText(body.archiveId), prompt, uploadIds)
    await answer.json({ jobs: jobs.map(describeJob) })
  }

  const actions: Record<string, (exchange: Exchange, account: Account) => Promise<void>> = {
    'list-archives': ({ answer }, account) =>
      answer.json({ archives: videos.archivesOf(account.id).map(describeArchive) }),
    // The name is checked while the arguments are evaluated, so no archive is created without one.
    async 'create-archive'(exchange, account) {
      const archive = await videos.createArchive(account.id, requireName(exchange))
      await exchange.answer.json({ archive: describeArchive(archive) })
    },
    async 'rename-archive'(exchange, account) {
      const archive = videos.requireArchive(account.id, asText(exchange.request.body.archiveId))
      // The same object is described afterwards, so the answer shows the new name only as long as
      // `renameArchive` changes it in place.
      await videos.renameArchive(archive, requireName(exchange))
      await exchange.answer.json({ archive: describeArchive(archive) })
    },
    async 'delete-archive'({ request, answer }, account) {
      await videos.deleteArchive(videos.requireArchive(account.id, asText(request.body.archiveId)))
      await answer.json({ failedBatchCancelCount: 0 })
    },
  }

  return [
    { method: 'POST', path: '/api/desktop/video-analysis/direct-upload', streamed: true, handle: upload },
    route('POST', JOBS_PATH, (exchange, account) => {
      const { action } = exchange.request.body
      // A missing action means a submission. A null action is not undefined and goes on to the
      // table below.
      if (action === undefined) return submit(exchange, account)
      // The own-property test keeps names every object inherits, such as "toString", from being
      // taken for actions.
      const act = Object.hasOwn(actions, asText(action)) && actions[asText(action)]
      if (!act) throw new Refusal(400, '未知的档案操作')
      return act(exchange, account)
    }),
    route('GET', JOBS_PATH, ({ request: { query }, answer }, account) => {
      // A filter that is absent from the query reads as null and lets every job through. One that
      // is present must equal the job's value exactly.
      const matching = videos
        .jobsOf(account.id)
        .filter((job) =>
          (['archiveId', 'projectId', 'status'] as const).every((name) => [null, job[name]].includes(query.get(name))),
        )
      // The cursor is the id of the last job seen.
      const start = matching.findIndex(({ jobId }) => jobId === query.get('cursor')) + 1
      // With jobs a, b, c, cursor a and limit 1, the cursor is found at 0, the start is 1 and the
      // page is b. A missing or unknown cursor gives -1 + 1 = 0, the first page. The cursor is
      // sought among the filtered jobs, so the filters must stay the same from page to page.
      const jobs = matching.slice(start, start + clampedNumber(query.get('limit'), 1, 500, 100))
      return answer.json({ jobs: jobs.map(describeJob) })
    }),
    route('GET', `${JOBS_PATH}/:id`, ({ params, answer }, account) =>
      answer.json(describeJob(requireJob(account, params.id))),
    ),
    route('POST', `${JOBS_PATH}/:id/cancel`, async ({ params, answer }, account) => {
      const job = requireJob(account, params.id)
      await videos.cancelJob(job)
      await answer.json(describeJob(job))
    }),
  ]
}
