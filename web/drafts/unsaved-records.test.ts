import { aCharacter, aPayload } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import { stageRecords, withUnsavedRecords } from './unsaved-records'

test('what was put aside in a field that others have filled since is told with the rest', async () => {
  const identity = { tenantKey: 't', userId: 'u' }
  const library = (fields: object) => aPayload({ characters: [aCharacter({ id: 'hero', name: '林晚', ...fields })] })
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
