import { deleteProjectLocalRecords } from '@main/projects/purge-records'
import { openSeededWorkspace } from '@main/workspace/testing'
import { storedMark } from '@shared/chapters/source-mark'
import { settleInterruptedWork } from '@shared/review/resume'
import type {
  ChapterReviewSession,
  ShortDramaReviewBatchReport as Report,
  ReviewExecutionCheck,
  ReviewRepairBundle,
  ShortDramaReviewAuditEvent,
} from '@shared/review/types'
import { aChapter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { mergeConcurrentBatchReport, reportJsonWithinLimit } from './report-merge'
import { startReviewStore } from './start'
import { anOpenDiagnostic, aReport } from './testing'

const projectId = 'p1'
const at = (second: number) => new Date(second * 1000).toISOString()
const TIMES = { createdAt: at(0), updatedAt: at(0) }

function aSession(chapterId: string, reviewBatchId?: string): ChapterReviewSession {
  const verdict = { qualityStatus: 'pass' as const, dimensionScores: [], findings: [], truncated: false }
  const hashes = { sourceContentHash: storedMark('h'), lastObservedContentHash: storedMark('h') }
  return { ...TIMES, ...verdict, ...hashes, projectId, chapterId, reviewBatchId }
}

const anEvent = (id: string, chapterId = 'c1') =>
  ({ id, chapterId, reason: 'invalid-output', channel: 'language', unverified: true }) as ShortDramaReviewAuditEvent

async function open() {
  const workspace = await openSeededWorkspace(
    aPayload(undefined, {
      projects: [aProject(), aProject({ id: 'p2' })],
      workspaces: {
        p1: aWorkspace({ chapters: [aChapter(), aChapter({ id: 'c2' })] }),
        p2: aWorkspace({ chapters: [aChapter({ id: 'foreign' })] }),
      },
    }),
  )
  const artifacts = startReviewStore(workspace.channels, workspace.store.ensureWorkspaceDb)
  const db = await workspace.store.ensureWorkspaceDb()
  const { invoke } = workspace.channels
  return {
    ...workspace,
    ...artifacts,
    db,
    invoke,
    column: (table: string, name: string) => db.prepare(`SELECT ${name} FROM ${table} ORDER BY 1`).pluck().all(),
    saveReport: (report: Report) => invoke('saveLocalChapterReviewBatch', { projectId, report }),
    saveSession: (session: ChapterReviewSession, chapterId = session.chapterId) =>
      invoke('saveLocalChapterReview', { projectId, chapterId, session }),
    saveCheckpoint: (batchId: string, stage: string, chapterId = '') =>
      invoke('saveLocalChapterReviewCheckpoint', {
        projectId,
        batchId,
        chapterId,
        stage: stage as 'batch:snapshot',
        checkpointPayload: { stage },
      }),
  }
}

test('what does not belong together is refused, and nothing is written', async () => {
  const { saveReport, saveSession, saveCheckpoint, invoke, column } = await open()
  await saveReport(aReport('b'))
  const all = { projectId, batchId: 'b', allForChapter: true as const, chapterId: '' }
  for (const [answer, error] of [
    [saveSession(aSession('foreign')), '分集不存在或不属于当前项目'],
    [saveSession(aSession('c1'), 'c2'), '审阅记录与目标项目或分集不匹配'],
    [saveSession({ ...aSession('c1'), createdAt: '' }), '审阅记录结构无效'],
    [saveReport(aReport('x', { projectId: 'p2' })), '审阅批次报告与目标项目不匹配'],
    [saveCheckpoint('b', 'episode:other', 'c1'), '审阅检查点阶段无效'],
    [saveCheckpoint('b', 'episode:story'), '逐集检查点必须指定分集'],
    [saveCheckpoint('b', 'range:x', 'c1'), '范围检查点不能指定分集'],
    [saveCheckpoint('b', 'episode:story', 'c2'), '分集不属于当前审阅批次'],
    [saveCheckpoint('none', 'batch:snapshot'), '审阅批次不存在或不属于当前项目'],
    [invoke('deleteLocalChapterReviewCheckpoint', all), '删除分集的检查点时必须指定分集'],
  ] as const) {
    expect(await answer).toMatchObject({ success: false, error })
  }
  expect([
    ...column('chapter_review_sessions', 'chapter_id'),
    ...column('chapter_review_checkpoints', 'stage'),
  ]).toEqual([])
})

test('a save that was built on an older review is refused, on a damaged one it is not', async () => {
  const { db, invoke } = await open()
  const save = (second: number, replaces: string) =>
    invoke('saveLocalChapterReview', {
      projectId,
      chapterId: 'c1',
      session: { ...aSession('c1'), updatedAt: at(second) },
      replaces,
    })
  expect(await save(1, '')).toMatchObject({ success: true })
  expect(await save(2, at(1))).toMatchObject({ success: true })
  expect(await save(3, at(1))).toMatchObject({ code: 'REVIEW_OUTDATED' })
  db.exec("UPDATE chapter_review_sessions SET review_json = '{}'")
  expect(await save(4, '')).toMatchObject({ success: true })
})

test('saving a review removes the reports that nothing needs, with their checkpoints', async () => {
  const { saveReport, saveSession, saveCheckpoint, invoke, column } = await open()
  for (const report of [
    aReport('old'),
    aReport('deep-undecided', {
      mode: 'deep',
      chapterIds: ['c1', 'c2', 'c3'],
      diagnostics: [anOpenDiagnostic('开场')],
    }),
    aReport('named'),
    aReport('own', { state: 'running' }),
    aReport('running', { state: 'running' }),
    aReport('deep-repeated', { mode: 'deep', state: 'stopped' }),
    aReport('deep-open', { mode: 'deep', state: 'stopped', chapterIds: ['c1', 'c2'] }),
    aReport('deep-old', { mode: 'deep', updatedAt: at(1) }),
    aReport('deep', { mode: 'deep', specialty: 'dialogue-doctor', updatedAt: at(2) }),
  ]) {
    await saveReport(report)
    await saveCheckpoint(report.batchId, 'batch:snapshot')
  }
  const undecidedDeep = await invoke('getUndecidedLocalDeepChapterReviewBatch', { projectId })
  expect(undecidedDeep).toMatchObject({ result: { batchId: 'deep-undecided' } })
  const latestDeep = await invoke('getLatestLocalDeepChapterReviewBatch', { projectId })
  expect(latestDeep).toMatchObject({ result: { batchId: 'deep-old' } })
  const unfinishedDeep = await invoke('getUnfinishedLocalDeepChapterReviewBatch', { projectId })
  expect(unfinishedDeep).toMatchObject({ result: { batchId: 'deep-open' } })
  await saveSession(aSession('c2'))
  expect(column('chapter_review_batches', 'batch_id')).toHaveLength(9)

  await saveSession(aSession('c2', 'named'))
  await saveReport(aReport('own'))
  await saveSession(aSession('c1', 'own'))
  for (const table of ['chapter_review_batches', 'chapter_review_checkpoints']) {
    expect(column(table, 'batch_id')).toEqual(['deep', 'deep-open', 'deep-undecided', 'named', 'own', 'running'])
  }
})

test('checkpoints outlive saves of their report, and go by episode or all at once', async () => {
  const { saveReport, saveCheckpoint, invoke } = await open()
  const key = { projectId, batchId: 'b' }
  await saveReport(aReport('b'))
  for (const stage of ['episode:story', 'episode:story', 'episode:language']) await saveCheckpoint('b', stage, 'c1')
  await saveCheckpoint('b', 'range:filmability')
  await saveReport(aReport('b'))

  const ofEpisode = { ...key, chapterId: 'c1', allForChapter: true as const }
  expect(await invoke('deleteLocalChapterReviewCheckpoint', ofEpisode)).toMatchObject({ deletedCount: 2 })
  expect(await invoke('listLocalChapterReviewCheckpoints', key)).toMatchObject({
    result: [{ chapterId: '', payload: { stage: 'range:filmability' } }],
  })
  const ofBatch = { ...key, allForBatch: true as const }
  expect(await invoke('deleteLocalChapterReviewCheckpoint', ofBatch)).toMatchObject({ deletedCount: 1 })
})

test("a diagnostic dismissed during a run stays dismissed through the run's saves", async () => {
  const { saveReport, invoke } = await open()
  const titled = (title: string) => aReport('b', { diagnostics: [anOpenDiagnostic(title)] })
  const key = { projectId, batchId: 'b', diagnosticId: 'd' }
  const dismiss = (comment: string) =>
    invoke('updateLocalChapterReviewDiagnostic', {
      ...key,
      status: 'dismissed',
      disposition: { reason: 'other', comment, updatedAt: at(1) },
    })
  await saveReport(titled('旧'))

  expect(await dismiss(' ')).toMatchObject({ error: '选择其他理由时必须填写说明' })
  await dismiss('有意为之')
  expect(await saveReport(titled('新'))).toMatchObject({
    result: { diagnostics: [{ title: '新', status: 'dismissed', disposition: { comment: '有意为之' } }] },
  })
  const reopened = await invoke('updateLocalChapterReviewDiagnostic', { ...key, status: 'open' })
  expect(reopened).toMatchObject({ result: { diagnostics: [{ status: 'open' }] } })
  expect(JSON.stringify(reopened)).not.toContain('disposition')
})

test.each([
  ['completed', 'running', 't1', 'completed'],
  ['failed', 'running', 't1', 'failed'],
  ['failed', 'running', 't2', 'running'],
  ['failed', 'cancelled', '', 'cancelled'],
] as const)('a check stored %s and sent %s as task "%s" is %s', (stored, sent, taskId, status) => {
  const withCheck = (more: Partial<ReviewExecutionCheck>) =>
    aReport('b', {
      checks: [{ id: 'k', checkedChapterIds: [], missingChapterIds: [], ...more } as ReviewExecutionCheck],
    })
  const before = withCheck({ status: stored, taskId: 't1', checkedChapterIds: ['c1'], candidateCount: 3 })
  const after = withCheck({ status: sent, taskId, missingChapterIds: ['c1', 'c2'], candidateCount: 1 })
  expect(mergeConcurrentBatchReport(before, after).checks).toMatchObject([
    { status, taskId: taskId || 't1', checkedChapterIds: ['c1'], missingChapterIds: ['c2'], candidateCount: 3 },
  ])
})

test('a report that was read during the run and saved after it leaves the run completed', () => {
  const merged = mergeConcurrentBatchReport(aReport('b'), aReport('b', { state: 'running' }))
  expect(merged.state).toBe('completed')
})

test.each([
  ['one that was read during the run', 'stopped', 'running', 'running', 'stopped'],
  ['one that was read before the run went on', 'running', 'stopped', 'stopped', 'running'],
  ['one whose run goes on', 'stopped', 'stopped', 'running', 'running'],
] as const)(
  'of the reports that a tab saves, %s leaves the run %s',
  async (_, stored, stateBefore, state, expected) => {
    const { saveReport, invoke } = await open()
    await saveReport(aReport('b', { state: stored }))
    const report = aReport('b', { state })
    const saved = await invoke('saveLocalChapterReviewBatch', { projectId: 'p1', report, stateBefore })
    expect(saved).toMatchObject({ success: true, result: { state: expected } })
  },
)

test('what became of a repair is kept, though the clock has been set back since it began', () => {
  const bundle = { id: 'r', status: 'generating-findings', childFindingIds: [], updatedAt: '2999-01-01T00:00:00.000Z' }
  const stored = aReport('b', { repairBundles: [bundle as unknown as ReviewRepairBundle] })
  const settled = structuredClone(stored)
  settleInterruptedWork(settled)
  expect(mergeConcurrentBatchReport(stored, settled).repairBundles[0]?.status).toBe('planning')
})

test('no audit event is lost but to the size limit, and then it is counted', () => {
  const stored = aReport('b', { auditEvents: [anEvent('1')], actionableFindingIdsByChapter: { c1: ['f1'] } })
  const events = [anEvent('1', 'c2'), anEvent('1'), anEvent('2')]
  const sent = aReport('b', { auditEvents: events, actionableFindingIdsByChapter: { c1: ['f2'] } })
  const merged = mergeConcurrentBatchReport(stored, sent)
  expect(merged.summary).toMatchObject({ suppressedCount: 3, actionableCount: 2, candidateCount: 5 })

  expect(JSON.parse(reportJsonWithinLimit(merged, JSON.stringify(merged).length - 10))).toMatchObject({
    auditEvents: [{ chapterId: 'c2' }, { id: '2' }],
    retention: { detailTruncated: true, retainedAuditEventCount: 2, omittedAuditEventCount: 1 },
  })
  expect(() => reportJsonWithinLimit(merged, 100)).toThrow('审阅批次报告超过本地保存上限')
})

test('a review goes with its episode, and everything with its project', async () => {
  const store = await open()
  const { column, saveSession, createScreenplayArtifact, createScreenplayArtifactVersion } = store
  await store.saveReport(aReport('b'))
  await store.saveCheckpoint('b', 'batch:snapshot')
  for (const chapterId of ['c1', 'c2']) await saveSession(aSession(chapterId, 'b'))
  const source = { projectId, sourceHash: 'h' }
  const draft = {
    ...source,
    kind: 'draft' as const,
    title: '稿',
    skillId: 's',
    skillVersion: '1',
    payload: { a: 1 },
    markdown: '一',
  }
  const { id: artifactId } = await createScreenplayArtifact(draft)
  const second = await createScreenplayArtifactVersion({ ...source, artifactId, markdown: '二' })
  expect(second).toMatchObject({ payload: { a: 1 }, markdown: '二' })
  expect(column('screenplay_artifact_versions', 'version_number || markdown')).toEqual(['1一', '2二'])
  await expect(createScreenplayArtifactVersion({ ...source, artifactId, projectId: 'p2' })).rejects.toThrow('不存在')

  const payload = await store.load()
  const own = payload.workspaces.p1!
  const chapters = own.chapters.slice(0, 1).map((chapter) => ({ ...chapter, title: '改名' }))
  await store.save({ ...payload, workspaces: { ...payload.workspaces, p1: { ...own, chapters } } })
  expect(column('chapter_review_sessions', 'chapter_id')).toEqual(['c1'])

  deleteProjectLocalRecords(store.db, projectId)
  await expect(createScreenplayArtifact(draft)).rejects.toThrow('项目不存在')
  const reviewTables = ['sessions', 'batches', 'checkpoints'].map((name) => `chapter_review_${name}`)
  for (const table of [...reviewTables, 'screenplay_artifacts', 'screenplay_artifact_versions']) {
    expect(column(table, 'project_id'), table).toEqual([])
  }
})
