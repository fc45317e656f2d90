import { temporaryDirectory } from '@main/support/testing'
import { deferred } from '@shared/async/waits'
import { expect, test } from 'vitest'
import { createHandover } from './handover'

test('a cloud that is ending itself leaves what the one before it has made to the next', async () => {
  const dataDir = temporaryDirectory()
  const [first, second, third] = [createHandover(dataDir), createHandover(dataDir), createHandover(dataDir)]
  const { signal } = new AbortController()
  const model = deferred<{ status: string }>()
  void first.make('picture', () => model.promise, signal)
  await first.announce()
  await second.announce()
  model.resolve({ status: 'completed' })
  await first.finished()

  await expect(second.take('picture', AbortSignal.abort())).rejects.toThrow()
  expect(await third.take('picture', signal)).toEqual({ status: 'completed' })
})
