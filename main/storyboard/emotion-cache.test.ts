import { deleteProjectLocalRecords } from '@main/projects/purge-records'
import { openSeededWorkspace } from '@main/workspace/testing'
import type { StoryboardEmotionAnalysis } from '@shared/storyboard/emotions/analysis'
import { aChapter, aParallelDocument, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { registerStoryboardEmotionChannels } from './emotion-channels'

const KEY = { projectId: 'p1', chapterId: 'c1', documentId: 'd1' }

function anAnalysis(unitId: string, more: Partial<StoryboardEmotionAnalysis> = {}): StoryboardEmotionAnalysis {
  return {
    ...KEY,
    schemaVersion: 1,
    unitId,
    sourceHash: 's',
    unitHash: 'h',
    catalogVersion: '1',
    status: 'ready',
    primaryEmotionId: 'brisa-extended-100',
    primaryEmotionLabel: '释然',
    intensity: 'L2',
    dominantTrack: 'breath',
    durationSec: null,
    transitions: [],
    evidence: [],
    confidence: 1,
    whiteLanguageDirective: '长出一口气。',
    forbiddenItems: [],
    modelKey: 'm',
    analyzedAt: '2031-01-01T00:00:00.000Z',
    ...more,
  }
}

async function open() {
  const { channels, store } = await openSeededWorkspace(
    aPayload({
      chapters: [aChapter(), aChapter({ id: 'c2' })],
      chapterParallelDocuments: [aParallelDocument({ id: 'd1' }), aParallelDocument({ id: 'd2', chapterId: 'c2' })],
    }),
  )
  registerStoryboardEmotionChannels(channels, store.ensureWorkspaceDb)
  const db = await store.ensureWorkspaceDb()
  return {
    db,
    invoke: channels.invoke,
    save: (analyses: StoryboardEmotionAnalysis[], key = KEY) =>
      channels.invoke('saveStoryboardEmotionProfiles', { ...key, analyses }),
    list: () => channels.invoke('listStoryboardEmotionProfiles', KEY),
    column: (name: string) =>
      db.prepare(`SELECT ${name} FROM storyboard_emotion_profiles ORDER BY rowid`).pluck().all(),
  }
}

test('a unit keeps one row per text, and the one written last is listed', async () => {
  const { db, save, list, column } = await open()
  await save([anAnalysis('u1'), anAnalysis('u1', { unitHash: 'edited' })])
  expect(await list()).toMatchObject({ result: { u1: { unitHash: 'edited' } } })

  db.exec("UPDATE storyboard_emotion_profiles SET created_at = '2001', updated_at = '2001'")
  const rows = column('id || created_at')
  const again = anAnalysis('u1', { whiteLanguageDirective: '长'.repeat(12_000) })
  await save([again])
  expect(column('id || created_at')).toEqual(rows)
  expect(await list()).toEqual({ success: true, result: { u1: again } })
})

test('a refused analysis ends the save, and those before it stay', async () => {
  const { save, column } = await open()
  for (const [fault, error] of [
    [{ catalogVersion: '0' }, '情绪资料版本不匹配'],
    [{ evidence: ['长'.repeat(44_000)] }, '情绪分析结果过大，未写入缓存'],
  ] satisfies [Partial<StoryboardEmotionAnalysis>, string][]) {
    expect(await save([anAnalysis('u1'), anAnalysis('u2', fault), anAnalysis('u3')])).toMatchObject({ error })
  }
  for (const foreign of [{ documentId: 'd2' }, { projectId: 'p2' }]) {
    expect(await save([anAnalysis('u4')], { ...KEY, ...foreign })).toMatchObject({ success: false })
  }
  expect(column('unit_id')).toEqual(['u1'])
})

test('what a retry, an invalidation and the deletion of the project remove', async () => {
  const { db, invoke, save, list, column } = await open()
  const unfinished = [anAnalysis('u1', { status: 'failed' }), anAnalysis('u2', { status: 'manual' })]
  await save([...unfinished, anAnalysis('old'), anAnalysis('damaged'), anAnalysis('good')])
  await save([anAnalysis('other', { status: 'manual' })], { ...KEY, chapterId: 'c2', documentId: 'd2' })
  db.exec(`UPDATE storyboard_emotion_profiles SET catalog_version = '0' WHERE unit_id = 'old';
    UPDATE storyboard_emotion_profiles SET payload_json = '{' WHERE unit_id = 'damaged'`)

  expect(await invoke('retryStoryboardEmotionProfiles', KEY)).toMatchObject({ deletedCount: 2 })
  expect(await list()).toEqual({ success: true, result: { good: anAnalysis('good') } })
  expect(await invoke('invalidateStoryboardEmotionProfiles', KEY)).toMatchObject({ deletedCount: 3 })
  expect(column('unit_id')).toEqual(['other'])
  deleteProjectLocalRecords(db, 'p1')
  expect(column('unit_id')).toEqual([])
})
