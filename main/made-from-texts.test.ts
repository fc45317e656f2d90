import { sourceFieldsOf, sourceMarkOf } from '@shared/chapters/source-mark'
import { AssetExtractionEngine } from '@shared/extraction/run/engine'
import type { AssetExtractionRun } from '@shared/extraction/run/types'
import { buildAssetExtractionRecord, mergeAssetExtractionRecords, unreadChapters } from '@shared/extraction/state'
import { startSession } from '@shared/review/sessions'
import { isCheckedAgainst } from '@shared/storyboard/check-text'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { createFinalStaticReport } from '@shared/storyboard/static-report'
import { aChapter, aParallelDocument, aPayload, aVersion } from '@shared/testing/builders'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { expect, it } from 'vitest'
import { saveLocalChapterReview } from './review/sessions'
import { findUntoldChapters } from './story-state/follow-chapters'
import { listOutdated } from './workspace/outdated'
import { openSeededWorkspace } from './workspace/testing'

const KEY = { projectId: 'p1', chapterId: 'c1' }
const AS_SEVENTH = '<p>第7集：赵妈的证词</p><p>7-1 面馆 夜 内</p><p>赵妈：夫人不是病死的。</p>'
const AS_EIGHTH = '<p>第8集：病历本</p><p>8-1 面馆 夜 内</p><p>赵妈：夫人不是病死的。</p>'
const REWRITTEN = AS_EIGHTH.replace('病死的', '摔死的')
const text = getPlainTextFromEditorContent(AS_SEVENTH)
const SUMMARY = { summary: '赵妈开了口。', summarySource: sourceMarkOf(text) }

/** What the host need not tell: whether it still is of the text. */
const HELD: Record<string, (now: string) => boolean> = {
  'a reading for characters': (now) => {
    const read = mergeAssetExtractionRecords(undefined, 'characters', [
      buildAssetExtractionRecord({ id: 'c1', title: '', text }),
    ])
    return unreadChapters(read, 'characters', [{ id: 'c1', text: now }], []).length === 0
  },
  'a paused reading': (now) => {
    let run: AssetExtractionRun | undefined
    const engine = new AssetExtractionEngine({ read: () => run, write: (saved) => void (run = saved) })
    const chapters = [{ id: 'c1', title: '', text }]
    engine.start({ projectId: 'p1', assetType: 'props', mode: 'full', chapters, context: {} })
    engine.pause('p1', 'props')
    try {
      return engine.resume('p1', 'props', [{ id: 'c1', title: '', text: now }]).status === 'running'
    } catch {
      return false
    }
  },
  'the check of a storyboard': (now) => {
    const report = createFinalStaticReport({
      ...{ source: text, output: '', modelKey: '', options: normalizeStoryboardOptions({}) },
    })
    return isCheckedAgainst(report, now)
  },
}

it('is of today under another number and title, and old once a sentence has changed', async () => {
  const { store } = await openSeededWorkspace(
    aPayload({
      chapters: [aChapter({ ...SUMMARY, content: AS_SEVENTH, humanizedContent: '<p>改过</p>' })],
      chapterParallelDocuments: [aParallelDocument({ ...sourceFieldsOf(text), chapterId: 'c1' })],
    }),
  )
  const db = await store.ensureWorkspaceDb()
  saveLocalChapterReview(db, KEY, startSession({ ...KEY, sourceContentHash: sourceMarkOf(text) }, {}))
  db.exec(`INSERT INTO story_timeline (id, project_id, chapter_id, chapter_index, text_length, updated_at)
    SELECT 'read', project_id, id, 1, word_count, '' FROM chapters`)

  async function outdatedBy(content: string) {
    await store.writeChapter('p1', 'c1', { content })
    const now = getPlainTextFromEditorContent(content)
    const held = Object.entries(HELD).flatMap(([kind, isOfToday]) => (isOfToday(now) ? [] : kind))
    return { ...listOutdated(db, 'p1'), states: findUntoldChapters(db, 'p1').map(({ place }) => place), held }
  }
  const none = { humanized: [], outgrown: [], storyboards: [], states: [], reviews: [], summaries: [], held: [] }
  expect(await outdatedBy(AS_EIGHTH)).toEqual(none)
  expect(await outdatedBy(REWRITTEN)).toEqual({
    ...none,
    ...{ humanized: ['c1'], storyboards: ['c1'], states: [1], reviews: ['c1'], summaries: ['c1'] },
    held: Object.keys(HELD),
  })
})

it('takes a de-AI version that returns for one of the text that it was made from', async () => {
  const [first, second] = ['<p>他走了。</p>', '<p>他留下了。</p>']
  const chapterVersions = [
    aVersion({ chapterId: 'c1', content: '<p>他走啦。</p>', sourceMark: sourceMarkOf('他走了。') }),
  ]
  const { store } = await openSeededWorkspace(
    aPayload({ chapters: [aChapter({ content: second, humanizedContent: '<p>他没走。</p>' })], chapterVersions }),
  )
  const db = await store.ensureWorkspaceDb()
  await store.writeChapter('p1', 'c1', { humanizedContent: '<p>他走啦。</p>' })
  expect(listOutdated(db, 'p1').humanized).toEqual(['c1'])
  await store.writeChapter('p1', 'c1', { content: first })
  expect(listOutdated(db, 'p1').humanized).toEqual([])
})
