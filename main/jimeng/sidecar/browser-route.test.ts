import { existsSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { closeBrowserRoute, jimengBrowserFetch } from './browser-route'
import { requestUpstreamVideoCancellation } from './cancellation'
import { GENERATE_PATH } from './requests'
import type { JimengSidecarTask } from './task'
import { serveJimeng } from './testing'

const CANCEL_PATH = '/mweb/v1/aigc_draft/cancel_generate'

const service = await serveJimeng()
afterAll(closeBrowserRoute)

const post = (path: string, body: object = {}, sessionId = service.sessionId) =>
  jimengBrowserFetch(sessionId, `${service.origin}${path}?webId=1`, body)
const requests = () => service.requests.splice(0).filter((request) => !request.endsWith('favicon.ico'))

it('sends requests from one page of the service, in their order, until the session changes', async () => {
  // No process has this number.
  const leftByKilledOwner = mkdtempSync(join(tmpdir(), 'hidden-pages-99999999-'))
  const answers = await Promise.all([post(GENERATE_PATH), post(CANCEL_PATH, { history_id: 'h' })])
  expect(answers).toEqual([{ ret: '0', data: { aigc_data: { history_record_id: '7000000' } } }, { ret: 0 }])
  expect(service.submissions).toMatchObject([
    { isFromPage: true, query: { webId: expect.stringMatching(/^7\d{18}$/) } },
  ])
  await expect.poll(() => existsSync(leftByKilledOwner)).toBe(false)
  expect(requests()).toEqual(['GET /', `POST ${GENERATE_PATH}`, `POST ${CANCEL_PATH}`])

  expect(await post(CANCEL_PATH, {}, 'another')).toMatchObject({ errmsg: 'login required' })
  await expect(post('/none')).rejects.toThrow('JIMENG_LOCAL_BROWSER_INVALID_RESPONSE: HTTP 404')
  expect(requests()).toEqual(['GET /', `POST ${CANCEL_PATH}`, 'GET /', 'POST /none'])
})

it('asks again after a lost answer, but never for what may be charged', async () => {
  service.cutPath = GENERATE_PATH
  await expect(post(GENERATE_PATH)).rejects.toThrow('没有自动重新提交')
  expect(service.submissions).toHaveLength(1)
  service.cutPath = CANCEL_PATH
  await expect(post(CANCEL_PATH, { history_id: 'h' })).rejects.toThrow()
  expect(service.cancelled).toEqual(['h', 'h'])
})

it('cancels a video once', async () => {
  const log = vi.spyOn(console, 'info')
  const { sessionId } = service
  const task = { submitId: 's', type: 'video', upstreamHistoryId: ' h ', sessionId } as JimengSidecarTask
  requestUpstreamVideoCancellation(task)
  requestUpstreamVideoCancellation(task)
  await task.upstreamCancelPromise
  expect(service.cancelled).toEqual(['h'])
  expect(log).toHaveBeenLastCalledWith('[jimeng-local] 即梦上游已确认取消 [s] history=h')
})

it('sends nothing that was waiting when it was closed', async () => {
  const waiting = [post(CANCEL_PATH), post(GENERATE_PATH)]
  const outcomes = Promise.allSettled(waiting)
  await closeBrowserRoute()
  expect(await outcomes).toMatchObject([{ status: 'rejected' }, { reason: new Error('JIMENG_LOCAL_BROWSER_SHUTDOWN') }])
  expect(service.submissions).toEqual([])
})
