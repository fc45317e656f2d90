/*
 * Runs one image deletion against recording ports and checks the order of the calls, what they
 * receive and the error that reaches the caller.
 */
import { expect, test } from 'vitest'
import { commitWorkspaceImageDeletionOptimistically } from './image-deletion'

test('a removal is noted before it is sent, and a refusal is a failure', async () => {
  const steps: unknown[] = []
  const deletion = commitWorkspaceImageDeletionOptimistically(
    { projectId: 'p1', targetType: 'character', targetId: 'c1', removedImages: ['a.png'] },
    {
      noteGeneratedImageRemovals: (_, images) => steps.push(images),
      queueWorkspaceImageEntityOperation: async (operation) => {
        steps.push(operation)
        // Without an `error` text here, the rejection has to carry the built-in message.
        return { success: false }
      },
    },
  )
  await expect(deletion).rejects.toThrow('图片删除本机增量保存失败')
  // The random `operationId` may be left out of this match, but an extra step would fail it.
  expect(steps).toMatchObject([['a.png'], { entityId: 'c1', imagePatchOperation: 'remove', removedImages: ['a.png'] }])
})
