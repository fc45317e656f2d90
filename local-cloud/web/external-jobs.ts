/*
 * Hands out the jobs of canvas nodes to pages and records how they end. A claim stores the job
 * with a new fencing token and a lease, and heartbeat, commit and cancel begin by comparing the
 * caller's token with the stored one. An earlier holder therefore learns of a takeover from its
 * next call. A commit ties the job to an uploaded medium, which the GET route reports along with
 * the state of the node's newest job. Jobs lie as JSON in one table, whose rows for a project go
 * when it ends.
 */
import { randomUUID } from 'node:crypto'
import { EXECUTION_MODES } from '@shared/external-jobs/types'
import { asText, isOneOf, trimmedText } from '@shared/values'
import type { ExternalJobClaim, ExternalJobNode, ExternalJobState } from '@shared/web-edition/external-jobs'
import { Refusal } from '../http'
import { type WebBackend, type WebFamily, type WebHandler, type WebRequest, webRoute } from './backend'
import type { UploadedMedia } from './uploaded-media'

/** A job that a page has taken for the author's own machine. Only the newest token may speak for it. */
type ExternalJob = Omit<ExternalJobNode, 'projectId'> &
  ExternalJobClaim &
  Pick<ExternalJobState, 'state'> & { mediaId?: string }

/**
 * The limit applies after trimming: 256 characters pass, 257 are refused like an empty field.
 */
function requiredText(fields: WebRequest['fields'], name: string): string {
  const text = trimmedText(fields[name])
  if (!text || text.length > 256) throw new Refusal(400, `缺少 ${name}`)
  return text
}

function createJobStore({ db, projectEnds }: Pick<WebBackend, 'db' | 'projectEnds'>) {
  db.exec(`
    CREATE TABLE IF NOT EXISTS web_external_jobs (
      account_id TEXT NOT NULL, project_id TEXT NOT NULL, job_id TEXT NOT NULL, job_json TEXT NOT NULL,
      PRIMARY KEY (account_id, project_id, job_id)
    ) STRICT`)
  const ofProject = 'account_id = ? AND project_id = ?'
  const one = db
    .prepare<string[], string>(`SELECT job_json FROM web_external_jobs WHERE ${ofProject} AND job_id = ?`)
    .pluck()
  // The node is looked up inside the JSON. Each save replaces the row and gives it the highest
  // rowid, so the job saved last comes first.
  const newestOfNode = db
    .prepare<string[], string>(`
      SELECT job_json FROM web_external_jobs WHERE ${ofProject} AND job_json ->> '$.nodeId' = ?
      ORDER BY rowid DESC LIMIT 1`)
    .pluck()
  const write = db.prepare('INSERT OR REPLACE INTO web_external_jobs VALUES (?, ?, ?, ?)')
  const forget = db.prepare(`DELETE FROM web_external_jobs WHERE ${ofProject}`)
  // Changing the stored token is enough to shut out the present holders, since theirs no longer
  // match. This covers the open jobs of all accounts.
  const supersede = db.prepare<[string]>(`
    UPDATE web_external_jobs SET job_json = json_set(job_json, '$.fencingToken', ?) WHERE job_json ->> '$.state' = 'open'`)
  projectEnds.push(({ id }, projectId) => forget.run(id, projectId))
  const read = (json: string | undefined): ExternalJob | undefined =>
    json === undefined ? undefined : JSON.parse(json)

  return {
    find: (accountId: string, projectId: string, jobId: string) => read(one.get(accountId, projectId, jobId)),
    newestOf: (accountId: string, projectId: string, nodeId: string) =>
      read(newestOfNode.get(accountId, projectId, nodeId)),
    save(accountId: string, projectId: string, job: ExternalJob): ExternalJob {
      write.run(accountId, projectId, job.jobId, JSON.stringify(job))
      return job
    },
    /** Another machine takes every open job. For tests. */
    supersede: () => void supersede.run(randomUUID()),
  }
}

/** The jobs of canvases that run on the authors' own machines. Each belongs to whoever has claimed it last. */
export function createExternalJobs(
  backend: Pick<WebBackend, 'db' | 'projectEnds'>,
  media: Pick<UploadedMedia, 'find'>,
) {
  const store = createJobStore(backend)
  // leaseMs is read anew for each lease, so a test can change it on this object while the handlers
  // are in use.
  const switches = { leaseMs: 60_000, supersede: store.supersede }
  const newLease = () => new Date(Date.now() + switches.leaseMs).toISOString()

  /** An open job keeps its operation, so that whoever goes on with it finds what was made for it already. */
  const claim: WebHandler = async ({ account, fields, answer }) => {
    const projectId = requiredText(fields, 'projectId')
    const nodeId = requiredText(fields, 'nodeId')
    const { executionMode } = fields
    if (!isOneOf(executionMode, EXECUTION_MODES)) throw new Refusal(400, '不支持的执行方式')
    const earlier = store.newestOf(account.id, projectId, nodeId)
    // A takeover does not wait for the lease to end. A committed or cancelled job is left alone,
    // and the node gets new ids.
    const { jobId, operationId } =
      earlier?.state === 'open' ? earlier : { jobId: randomUUID(), operationId: randomUUID() }
    const claimed: ExternalJobClaim = { jobId, fencingToken: randomUUID(), leaseUntil: newLease(), operationId }
    // For an open job the jobId is the same, so this overwrites the previous holder's token, and
    // with it that holder's right to speak.
    store.save(account.id, projectId, {
      ...claimed,
      ...{ nodeId, executionMode, toolKind: asText(fields.toolKind), state: 'open' },
    })
    await answer.json({ success: true, result: claimed })
  }

  /** For whoever holds the job, and nobody else. */
  function requireJob({ account, fields }: WebRequest) {
    const projectId = requiredText(fields, 'projectId')
    const job = store.find(account.id, projectId, asText(fields.jobId))
    if (!job || job.nodeId !== fields.nodeId) throw new Refusal(404, '没有这个任务')
    // The code tells a page that it lost the job to another claim, as distinct from a job that
    // does not exist or has ended.
    if (job.fencingToken !== fields.fencingToken)
      throw new Refusal(409, '任务已被另一台设备接手', { code: 'LEASE_SUPERSEDED' })
    // Changes are laid over the job as read above. The handlers must not await anything between
    // requireJob and save, or a claim made meanwhile would be overwritten with the old token.
    const save = (changes: Partial<ExternalJob>) => store.save(account.id, projectId, { ...job, ...changes })
    return { job, projectId, save }
  }

  const heartbeat: WebHandler = async (request) => {
    const { job, save } = requireJob(request)
    if (job.state !== 'open') throw new Refusal(410, '任务已结束')
    const { leaseUntil } = save({ leaseUntil: newLease() })
    await request.answer.json({ success: true, result: { leaseUntil } })
  }

  /** Also after the lease has run out, as long as nobody else has the job. */
  const commit: WebHandler = async (request) => {
    const { account, fields, answer } = request
    const { job, projectId, save } = requireJob(request)
    if (job.state === 'cancelled') throw new Refusal(410, '任务已取消')
    // A committed job gets this far too. Its own medium goes before the one in the request, so a
    // repeated commit gives the first result and cannot exchange it.
    const result = media.find(account.id, projectId, job.mediaId ?? asText(fields.mediaId))
    // The operation stays the same across takeovers, so a later holder can still commit under the
    // id that an earlier one was given.
    if (!result || fields.operationId !== job.operationId) throw new Refusal(400, '提交的结果不属于这个任务')
    save({ state: 'committed', mediaId: result.mediaId })
    await answer.json({ success: true, result })
  }

  const cancel: WebHandler = async (request) => {
    const { job, save } = requireJob(request)
    if (job.state === 'open') save({ state: 'cancelled' })
    // `job` still has the state from before the save. Cancelling an open or already cancelled job
    // answers true, a committed one false.
    await request.answer.json({ success: true, result: { cancelled: job.state !== 'committed', jobId: job.jobId } })
  }

  // Leaves out the fencing token, so that looking at a node's job does not enable a page to speak
  // for it.
  const describe = (accountId: string, projectId: string, job: ExternalJob): ExternalJobState => ({
    ...{ jobId: job.jobId, state: job.state, leaseUntil: job.leaseUntil },
    medium: job.mediaId === undefined ? undefined : media.find(accountId, projectId, job.mediaId),
  })

  const family: WebFamily = {
    routes: [
      webRoute('GET', '/canvas/external-jobs', async ({ account, request: { query }, answer }) => {
        // A node without a job is no error here: the result is null.
        const projectId = asText(query.get('projectId'))
        const job = store.newestOf(account.id, projectId, asText(query.get('nodeId')))
        await answer.json({ success: true, result: job ? describe(account.id, projectId, job) : null })
      }),
    ],
    actions: { '/canvas/external-jobs': { claim, heartbeat, commit, cancel } },
  }
  return { family, switches }
}
