import { mkdir, readdir, readFile, rmdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, test } from 'vitest'
import { createImageLedger } from './ledger'
import { createImageTaskListings } from './listings'
import { listDesktopCloudMediaHistory } from './media-history'

const claim = (taskId: string, projectId = 'p1') => ({ taskId, projectId, targetType: 'prop_item', targetId: 'x' })

test('a ledger that cannot be read fails the change, and is read again for the next', async () => {
  const file = join(temporaryDirectory(), 'ledger.json')
  await mkdir(file)
  const ledger = createImageLedger(file)
  await expect(ledger.markRecoverableDesktopImageTaskClaimed(claim('lost'))).rejects.toThrow()
  await rmdir(file)
  await writeFile(file, JSON.stringify({ claimed: { old: { projectId: 'p2', suppressed: true } } }))

  await Promise.all([
    ledger.markRecoverableDesktopImageTaskClaimed(claim('a')),
    ledger.setRecoverableDesktopImageScanCursor('p1', '7'),
    ledger.setRecoverableDesktopImageScanCursor(' p2 ', '9'),
    ledger.markRecoverableDesktopImageTaskClaimed(claim('b', 'p2')),
    ledger.noteImageOrder({ taskId: 'c', sentId: 'c', content: '', isDrawn: false }, 'p1'),
  ])
  const { ordered, claimed, scanCursors } = await createImageLedger(file).loadLedger()
  expect([ordered, Object.keys(claimed), claimed.old?.suppressed, scanCursors]).toEqual([
    { c: 'p1' },
    ['old', 'a', 'b'],
    true,
    { p1: '7', p2: '9' },
  ])
})

test('a picture that has reached its card leaves nothing in the ledger', async () => {
  const ledger = createImageLedger(join(temporaryDirectory(), 'ledger.json'))
  await ledger.noteImageOrder({ taskId: 'own', sentId: 'own', content: '', isDrawn: false }, 'p1')
  await ledger.markRecoverableDesktopImageTaskClaimed({ ...claim('of the cloud'), sentId: 'own' })
  await ledger.settleImageOrder('own')
  expect(await ledger.loadLedger()).toMatchObject({ ordered: {}, open: [], claimed: {} })
})

test('a broken ledger is set aside before a new one begins', async () => {
  const directory = temporaryDirectory()
  await writeFile(join(directory, 'ledger.json'), '{"claimed":')
  await createImageLedger(join(directory, 'ledger.json')).markRecoverableDesktopImageTaskClaimed(claim('a'))
  const [fresh, broken = ''] = (await readdir(directory)).sort()
  expect([fresh, await readFile(join(directory, broken), 'utf8')]).toEqual(['ledger.json', '{"claimed":'])
})

test('a listing keeps the tasks that have a target, and ends at a repeated cursor', async () => {
  const { listRecoverableDesktopImageTasks } = createImageTaskListings(async (path) =>
    Response.json({
      nextCursor: 'again',
      tasks: [{ id: path.split('&').at(-1), targetType: 'character' }, { id: 'cover' }],
    }),
  )
  expect((await listRecoverableDesktopImageTasks('p1')).map(({ id }) => id)).toEqual(['limit=200', 'cursor=again'])
})

test('the media history joins images with a preview and every video, newest first', async () => {
  const tasks = [{ id: 'image', finishedAt: '2026-02-01', result: { previewUrl: 'u' } }, { id: 'no-preview' }]
  const items = [
    { id: 'old', videoUrls: ['u'] },
    { id: 'video', createdAt: '2026-03-01', videoUrls: ['u', 'v'] },
  ]
  const history = await listDesktopCloudMediaHistory(async () => Response.json({ tasks, items }), 'p1')
  expect(history.map(({ id }) => id)).toEqual(['video', 'video:1', 'image', 'old'])
})
