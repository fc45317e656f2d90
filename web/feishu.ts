/*
 * Turns the interface's Feishu calls into requests below one backend path, and the answers into
 * envelopes for the page. Short calls go through ask, which takes and checks its own fence.
 * Publishing and importing go through run, for which the member takes the fence itself, because it
 * needs it again to check the answer and to send its progress. A success that arrives after its
 * fence has lapsed is handed over as a stale result. What an import reports is checked and turned
 * into numbers before the page sees it.
 */
import type { AnswerOf, Envelope } from '@shared/channels'
import type { FeishuAssetImportSummary, FeishuPublishJob } from '@shared/feishu/types'
import { asList, asRecord, isRecord, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import type { WebContext } from './core/context'
import { reserveWindow } from './core/open-external'
import type { Fence } from './core/session-scope'
import type { WebMembers } from './members'
import { getWebBillingProjectContext } from './transport/billing'

const FEISHU = '/api/desktop/feishu'

const TABLE_COUNTS = ['rows', 'created', 'updated', 'images', 'skippedImages', 'failedImages']
const REMOVAL_COUNTS = [
  'removedCharacters',
  'removedCharacterVariants',
  'removedCharacterRelationships',
  'removedOrganizationMemberships',
  'removedScenes',
  'removedSceneFamilies',
  'removedProps',
  'removedEmptySceneFamilies',
]
const COUNTS = [...TABLE_COUNTS, ...REMOVAL_COUNTS]

/**
 * Whatever is no finite number from zero up counts as 0: '12' gives 12, while -3, undefined and
 * 'abc' give 0.
 */
function countOf(value: unknown): number {
  const count = Number(value)
  return Number.isFinite(count) && count >= 0 ? count : 0
}

/**
 * Only a text can be broken: 'abc' is, '12' is not, and a missing count passes and later becomes 0
 * in countOf. Blank texts need the trim, since Number(' ') is 0 and would pass for a real count.
 */
const isBrokenCount = (value: unknown) =>
  typeof value === 'string' && (!value.trim() || !Number.isFinite(Number(value)))

/** With all of `always`, and whichever other counts there are, as numbers. */
function withCounts(record: UnknownRecord, always: readonly string[]): UnknownRecord {
  // With TABLE_COUNTS, { rows: '3', removedProps: 1 } keeps rows as 3 and removedProps as 1, gains
  // the other five table counts as 0, and gets no removedScenes.
  const names = COUNTS.filter((name) => always.includes(name) || name in record)
  return { ...record, ...Object.fromEntries(names.map((name) => [name, countOf(record[name])])) }
}

/** Throws when a table's count is a text that is no number. */
function readImportSummary(value: unknown): FeishuAssetImportSummary {
  if (!isRecord(value)) throw new Error('Feishu asset import returned an invalid summary')
  const given = asRecord(value.tables)
  // Just these three tables reach the summary; one of another name in the answer is left out.
  const tables = ['character', 'scene', 'prop'].map((type) => [type, asRecord(given[type])] as const)
  if (tables.some(([, table]) => COUNTS.some((name) => isBrokenCount(table[name]))))
    throw new Error('Feishu asset import returned an invalid table counter')
  // The order matters: withCounts copies the whole record, so the tables and lists must follow it
  // to replace their raw forms.
  const summary = {
    ...withCounts(value, REMOVAL_COUNTS),
    tables: Object.fromEntries(tables.map(([type, table]) => [type, withCounts(table, TABLE_COUNTS)])),
    unmatchedRows: asList(value.unmatchedRows),
    deletedRows: asList(value.deletedRows),
    warnings: asList(value.warnings),
  }
  return summary as unknown as FeishuAssetImportSummary
}

/**
 * Vouches for a record with a textual status and no more; the job's other fields are as the
 * backend sent them.
 */
const isJob = (value: unknown): value is FeishuPublishJob & UnknownRecord =>
  isRecord(value) && typeof value.status === 'string'

/** A project's assets out to a Feishu Base and back. Accounts and bindings are the cloud's; the host does the work. */
export function createFeishuMembers(context: WebContext) {
  const { request, runLong, captureFence, isFenceValid, notify } = context
  const { dataOf, failed, failure, ok, required, staleResult, queryString } = context

  async function ask<Answer extends Envelope>(
    path: string,
    method = 'GET',
    body?: unknown,
    projectId?: string,
  ): Promise<Answer> {
    // Taken before the request, so that a change of account during the wait shows in the check
    // below.
    const fence = captureFence()
    const answer = await request(FEISHU + path, method, body, projectId, fence)
    const told = answer.ok ? ok(dataOf(answer.data)) : failure(answer)
    // A failed answer keeps its own error even when the fence has lapsed; only a success is
    // replaced.
    return (answer.ok && !isFenceValid(fence) ? staleResult() : told) as Envelope as Answer
  }
  // Hands back the raw answer, unlike ask, so the caller must check both the fence and the
  // outcome.
  const run = (path: string, body: object, projectId: string, fence: Fence) =>
    runLong('', () => request(FEISHU + path, 'POST', body, projectId, fence))
  // Members may be called with a bare id or with a record: 'p1' and { projectId: 'p1' } both give
  // 'p1'.
  const projectIdOf = (payload: unknown) => trimmedText(isRecord(payload) ? payload.projectId : payload)

  return {
    getFeishuAuthSession: () => ask('/auth/session'),
    async startFeishuAuth(payload) {
      // Must stay before the first await: browsers let a page open a window only in response to a
      // click, and the address is known only after the answer.
      const page = reserveWindow()
      const answer = await ask<AnswerOf<'startFeishuAuth'>>(
        '/auth/start',
        'POST',
        payload ?? {},
        trimmedText(payload?.projectId),
      )
      // From here on, each way out either shows the page or closes the window, so that no empty
      // one stays behind.
      try {
        if (!answer.success) {
          page.close()
          return answer
        }
        // Both are needed: without the address there is nothing to show, and without the id nobody
        // could ask getFeishuAuthResult for the outcome.
        const { authRequestId, authorizeUrl } = asRecord(answer.result)
        for (const [name, value] of Object.entries({ authRequestId, authorizeUrl }))
          if (!trimmedText(value)) throw new Error(`Feishu authorization response is missing ${name}`)
        page.show(authorizeUrl)
        return answer
      } catch (error) {
        page.close()
        return failed(error)
      }
    },
    async getFeishuAuthResult({ authRequestId }) {
      if (!authRequestId) return required('authRequestId')
      return ask(`/auth/result?${queryString({ authRequestId })}`)
    },
    async logoutFeishuAuth() {
      const answer = await ask('/auth/logout', 'POST', {})
      return answer.success ? { success: true } : answer
    },

    async getFeishuPublishingStatus(payload) {
      const projectId = projectIdOf(payload)
      if (!projectId) return required('projectId')
      return ask(`/publishing/status?${queryString({ projectId })}`, 'GET', undefined, projectId)
    },
    async bindFeishuPublishingBase({ projectId, baseUrl }) {
      const open = getWebBillingProjectContext()
      // The title goes along only when the project being bound is the open one; otherwise the
      // binding would carry another project's name.
      const projectTitle = open.projectId === projectId ? open.projectName : ''
      return ask(`/bindings/${encodeURIComponent(projectId)}`, 'PUT', { baseUrl, projectTitle }, projectId)
    },
    async unbindFeishuPublishingBase(payload) {
      const projectId = projectIdOf(payload)
      if (!projectId) return required('projectId')
      const answer = await ask(`/bindings/${encodeURIComponent(projectId)}`, 'DELETE', undefined, projectId)
      return answer.success ? { success: true } : answer
    },

    async publishFeishuGraphAssets(payload) {
      const projectId = projectIdOf(payload)
      if (!projectId) return required('projectId')
      const fence = captureFence()
      const answer = await run('/publishing/publish', payload, projectId, fence)
      // Stands before any look at the outcome, so here a late failure is told as stale too. The
      // import below looks at the failure first.
      if (!isFenceValid(fence)) return staleResult()
      const data = dataOf(answer.data)
      // The job may stand under its own key or be the data itself.
      const job = isRecord(data) && 'job' in data ? data.job : data
      // A refused request may still carry a job, which then goes on below; the answer's own error
      // counts only when there is none.
      if (!isJob(job)) return answer.ok ? failed('Feishu asset publishing returned an invalid job') : failure(answer)
      // Sent before the status is judged, so listeners hear of a failed job as well. The projectId
      // comes last to win over one inside the job.
      notify('onFeishuPublishingProgress', { ...job, projectId }, fence)
      // As the desktop answers it: the page would take a success for one.
      if (job.status === 'failed') return { success: false, result: job, error: job.errorMessage }
      return ok(job)
    },
    async importFeishuAssets(payload) {
      const { projectId, sourceUrl } = payload
      if (!projectId) return required('projectId')
      if (!sourceUrl) return required('sourceUrl')
      const fence = captureFence()
      const answer = await run('/assets/import', payload, projectId, fence)
      if (!answer.ok) return failure(answer)
      if (!isFenceValid(fence)) return staleResult()
      const data = dataOf(answer.data)
      const { progress, sourceWarnings } = asRecord(data)
      try {
        const summary = readImportSummary(isRecord(data) && 'summary' in data ? data.summary : data)
        // Follows the reading of the summary, so a broken one throws before any progress is told.
        if (progress !== undefined) notify('onFeishuAssetImportProgress', progress, fence)
        return { success: true, summary, sourceWarnings: trimmedList(sourceWarnings) }
      } catch (error) {
        return failed(error)
      }
    },
  } satisfies WebMembers
}
