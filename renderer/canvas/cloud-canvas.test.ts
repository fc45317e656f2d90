/*
 * Runs sendToWebCanvas with a fake tab, a stubbed BroadcastChannel and a backend adapter chosen
 * per case, and checks where a storyboard ends up: with the backend, in localStorage, or nowhere
 * when it is refused. The clock stands at 1000, so expiry times compare exactly. The cases share
 * one localStorage and one posted mock, which is why both are cleared before each.
 */
import { registerWebPlatformAdapter } from '@renderer/platform/api'
import { MAX_STORYBOARD_TEXT, STORYBOARD_HANDOFF_TTL } from '@shared/canvas/storyboard-handoff'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { sendToWebCanvas } from './cloud-canvas'

const PREFIX = 'vq-cloud-canvas-v7:storyboard:'
const request = { projectId: 'p:1', chapterId: 'c1', documentId: 'd1', text: '分镜' }
const posted = vi.fn()

beforeEach(() => {
  localStorage.clear()
  vi.spyOn(Date, 'now').mockReturnValue(1000)
  posted.mockClear()
  vi.stubGlobal(
    'BroadcastChannel',
    class {
      postMessage = posted
      close() {}
    },
  )
  onTestFinished(() => {
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
  })
})

/**
 * Without an answer the adapter has no importCanvasStoryboard at all, so storeStoryboard skips the
 * backend and goes straight to the storage.
 */
function openTab(answer?: { success: boolean; status: number; error?: string }) {
  registerWebPlatformAdapter(answer ? { importCanvasStoryboard: async () => answer } : {})
  const replace = vi.fn()
  const tab = { closed: false, location: { replace } } as unknown as Window
  return { tab, address: () => String(replace.mock.lastCall?.[0]) }
}

it.each([undefined, { success: false, status: 0 }, { success: false, status: 404 }])(
  'leaves the storyboard in the storage when the backend answers %j, and clears away old ones',
  async (answer) => {
    // Expired by one: 999 lies before the mocked now of 1000. The count of 1 below proves that it
    // was removed.
    localStorage.setItem(`${PREFIX}p1:c1:old`, JSON.stringify({ expiresAt: 999 }))
    const { tab, address } = openTab(answer)
    await sendToWebCanvas(tab, request)
    expect(address()).toMatch(/\/canvas\/\?projectId=p%3A1&chapterId=c1$/)
    const [key = ''] = Object.keys(localStorage)
    const { expiresAt, ...record } = JSON.parse(localStorage.getItem(key) ?? '')
    // The colon within p:1 is encoded as %3A, which keeps it apart from the colons between the
    // parts of the key.
    expect([localStorage.length, key]).toEqual([1, `${PREFIX}p%3A1:c1:${record.handoffId}`])
    expect(record).toMatchObject({ type: 'inject-storyboard', ...request })
    expect(expiresAt).toBe(1000 + STORYBOARD_HANDOFF_TTL)
    expect(posted).toHaveBeenCalledExactlyOnceWith(record)
  },
)

it('leaves nothing behind when the backend has the storyboard, or refuses it', async () => {
  const stored = openTab({ success: true, status: 200 })
  await sendToWebCanvas(stored.tab, request)
  expect(posted).toHaveBeenCalledExactlyOnceWith({ type: 'inject-storyboard', ...request, persisted: true })
  // 500 is not in NOT_SERVED, so the backend's own error is thrown and the storage is not tried.
  const refused = openTab({ success: false, status: 500, error: '磁盘已满' })
  await expect(sendToWebCanvas(refused.tab, request)).rejects.toThrow('磁盘已满')
  const absent = openTab()
  const text = '镜'.repeat(MAX_STORYBOARD_TEXT + 1)
  await expect(sendToWebCanvas(absent.tab, { ...request, text })).rejects.toThrow(
    '分镜导入超出大小限制（500,000 字符）',
  )
  expect(localStorage.length).toBe(0)
})
