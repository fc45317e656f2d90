/*
 * Stages changes as a page without a backend would, then merges them into a freshly loaded payload
 * and checks what is shown, what is saved and what is left over. An in-memory IndexedDB stands in
 * for the browser's.
 */
import 'fake-indexeddb/auto'
import { aCharacter, aPayload } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import { booksWithUnsavedRecords, stageRecords, withUnsavedRecords } from './unsaved-records'

test('what was put aside in a field that others have filled since is told with the rest', async () => {
  const identity = { tenantKey: 't', userId: 'u' }
  const library = (fields: object) => aPayload({ characters: [aCharacter({ id: 'hero', name: '林晚', ...fields })] })
  // Own changes fill two empty fields. The role is still empty in the loaded payload and goes in,
  // while the description has been filled there and stays.
  stageRecords(identity, { base: library({}), own: library({ role: '反派', description: '断网时写的' }) })
  const save = vi.fn(async () => true)
  const merged = await withUnsavedRecords(identity, library({ description: '队友的简介' }), save)
  expect(merged.workspaces.p1?.characters).toMatchObject([{ role: '反派', description: '队友的简介' }])
  expect(save).toHaveBeenCalledWith({
    ...merged,
    __overwrittenTexts: [{ projectId: 'p1', name: '林晚', text: '断网时写的' }],
  })
  expect(merged).not.toHaveProperty('__overwrittenTexts')
})

test('a browser that is killed before page storage is on the disk keeps what was put aside', async () => {
  const identity = { tenantKey: 't', userId: 'u' }
  const library = (name: string) => aPayload({ characters: [aCharacter({ id: 'hero', name })] })
  stageRecords(identity, { base: library('林晚'), own: library('林晚秋') })
  // The read behind this poll is queued after the write that staging began, so the row is in the
  // database before page storage is cleared.
  await expect.poll(() => booksWithUnsavedRecords(identity)).toEqual(['p1'])
  localStorage.clear()
  const save = vi.fn(async () => true)
  const restore = async () => (await withUnsavedRecords(identity, library('林晚'), save)).workspaces.p1?.characters
  expect(await restore()).toMatchObject([{ name: '林晚秋' }])
  // The first restore was saved and so removed the row. This one finds nothing waiting and answers
  // the payload as it came.
  expect(await restore()).toMatchObject([{ name: '林晚' }])
  expect(save).toHaveBeenCalledTimes(1)
})
