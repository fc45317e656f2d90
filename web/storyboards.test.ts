import { expect, it, onTestFinished, vi } from 'vitest'
import { safeCanvasLaunchPath } from './canvas/launch-path'
import { createCanvasMembers } from './canvas/members'
import { createWebContext } from './core/context'
import { createStoryboardTaskMembers } from './storyboard-tasks'

const TASK = {
  ...{ protocol: 'vq-storyboard-v1', id: 't1', chapterId: 'c1', operationId: 'first', lastOperationId: 'op' },
  ...{ status: 'running', completed: 0, total: 5, model: 'm', createdAt: '', retryable: false },
}
const RETRY = { action: 'retry', projectId: 'p1', chapterId: 'c1', taskId: 't1', operationId: 'op' } as const

const answering = (status: number, body: object) =>
  createWebContext({ fetchImpl: async () => Response.json(body, { status }) })

const MISMATCH = '云端分镜响应无法核对'

it.each([
  [200, { success: true, result: TASK }, { success: true, result: TASK }],
  [200, { success: true, result: { ...TASK, lastOperationId: 'another' } }, { error: MISMATCH, unknown: true }],
  [200, { success: true, result: { ...TASK, chapterId: 'c2' } }, { error: MISMATCH, unknown: true }],
  [409, { success: false, error: '冲突' }, { error: '冲突' }],
  [404, { success: false, error: '没有' }, { error: '没有', accessLost: true }],
  [500, { success: false, error: '故障' }, { error: '故障', unknown: true }],
])('takes an answer of %i with %j for %j', async (status, body, outcome) => {
  expect(await createStoryboardTaskMembers(answering(status, body)).mutateStoryboard(RETRY)).toEqual({
    success: false,
    ...outcome,
  })
})

it.each([
  ['/canvas/?a=1#part', '/canvas/?a=1'],
  [`${location.origin}/canvas/`, '/canvas/'],
  ['//elsewhere.test/', undefined],
  ['https://elsewhere.test/canvas/', undefined],
  [location.origin.replace('//', '//user@'), undefined],
  ['/%5Celsewhere.test', undefined],
  ['/%252F%252Felsewhere.test', undefined],
  ['javascript:alert(1)', undefined],
])('launches %s at %s', (address, path) => {
  expect(safeCanvasLaunchPath(address)).toBe(path)
})

class TestChannel extends EventTarget {
  postMessage() {}
  close() {}
}

it('hears of the canvas that it has opened, and of nothing after a change of account', async () => {
  let channel = new TestChannel()
  const context = createWebContext({
    fetchImpl: async () => Response.json({ success: true, result: { projectId: 'p1', chapterId: 'c1' } }),
    createBroadcastChannel: () => (channel = new TestChannel()) as unknown as BroadcastChannel,
  })
  const members = createCanvasMembers(context)
  vi.spyOn(window, 'open').mockReturnValue({ close() {} } as Window)
  onTestFinished(() => void vi.restoreAllMocks())
  const heard = vi.fn()
  const say = (projectId: string, type: string, scopeKey = context.getSessionScopeKey()) => {
    const data = { type, projectId, count: '3', revision: 2, scopeKey }
    channel.dispatchEvent(new MessageEvent('message', { data }))
  }

  context.setDraftIdentity({ user: { id: 'u1' } })
  members.onVqCanvasEvent(heard)
  await members.openVqCanvas({ projectId: 'p1', chapterId: 'c1' })
  say('p2', 'saved')
  say('p1', 'inject-storyboard')
  say('p1', 'saved', 'of another account')
  say('p1', 'saved')
  expect(heard.mock.calls).toEqual([[{ type: 'saved', projectId: 'p1', revision: 2 }]])

  context.setDraftIdentity({ user: { id: 'u2' } })
  say('p1', 'saved')
  expect(heard).toHaveBeenCalledOnce()
  await members.openVqCanvas({ projectId: 'p1', chapterId: 'c1' })
  say('p1', 'saved')
  expect(heard).toHaveBeenCalledTimes(2)
})

it('takes the canvas window in the click itself, as a browser opens none at the end of a slow line', async () => {
  const opened = { location: { href: 'about:blank' }, document: { title: '' }, close: vi.fn() }
  const open = vi.spyOn(window, 'open').mockReturnValue(opened as unknown as Window)
  onTestFinished(() => void vi.restoreAllMocks())
  const members = createCanvasMembers(answering(200, { success: true, result: { projectId: 'p1', chapterId: 'c1' } }))
  const release = members.reserveCanvasWindow()
  await members.openVqCanvas({ projectId: 'p1', chapterId: 'c1' })
  expect(open.mock.calls.map(([address]) => address)).toEqual(['', expect.stringContaining('chapterId=c1')])
  expect(new Set(open.mock.calls.map(([, name]) => name)).size).toBe(1)
  release()
  expect(opened.close).toHaveBeenCalledOnce()
  opened.location.href = 'http://127.0.0.1/canvas/'
  members.reserveCanvasWindow()()
  expect(opened.close).toHaveBeenCalledOnce()
})
