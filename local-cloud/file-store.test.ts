import { writeFileAtomic } from '@main/support/atomic-file'
import { temporaryDirectory } from '@main/support/testing'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createFileStore } from './file-store'

vi.mock('@main/support/atomic-file', { spy: true })

test('what a model was paid to make waits for a disk that is full', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const isFull = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
  vi.mocked(writeFileAtomic).mockRejectedValueOnce(isFull)
  const files = createFileStore(temporaryDirectory(), 'images')
  const written = files.writePaid('moon', Buffer.from('月'), new AbortController().signal)
  await vi.runAllTimersAsync()
  await written
  expect(String(await files.read('moon'))).toBe('月')
})
