/*
 * Exercises the channels that save, merge, list and delete adaptation runs and their checkpoints,
 * and that carry a run through the cloud to another account. The open helper registers the cloud
 * channels first, because startAdaptation takes what they return, and hands back the channels
 * together with the database behind them. Tests act through invoke, whose answers tell success or
 * an error text, and touch the database directly only to set up what a channel would not write,
 * such as wrong dates or broken JSON.
 */
import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import type { CloudClient } from '@main/cloud/client'
import { startSignedIn } from '@main/cloud/testing'
import { deleteProjectLocalRecords } from '@main/projects/purge-records'
import { registerDeconstructionCloudChannels } from '@main/reference-library/cloud/channels'
import { temporaryDirectory } from '@main/support/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import { readableRun } from '@shared/adaptation/readable-run'
import { createAdaptationRun } from '@shared/adaptation/run'
import type { AdaptationPlotCard, AdaptationRun, AdaptationStage } from '@shared/adaptation/run-types'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { aPayload } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import { startAdaptation } from './start'

/**
 * The members replace whole fields of a fresh run. Unless a test says otherwise, runs share the id
 * r1 and the work w1, so a second save meets the first.
 */
function aRun(members: Partial<AdaptationRun> = {}): AdaptationRun {
  const run = createAdaptationRun({ id: 'r1', referenceWorkId: 'w1', sourceTitle: '灯船', sourceContentHash: 'h' })
  return { ...run, ...members }
}

const aStage = { id: 's' } as AdaptationStage

/**
 * Without a client the cloud fetch is an empty mock, which is enough for tests that stay on this
 * machine.
 */
async function open(client?: Pick<CloudClient, 'duskmereCloudFetch'>) {
  const { channels, store } = await openSeededWorkspace(aPayload())
  const deconstructionCloud = registerDeconstructionCloudChannels(channels, {
    workspace: store,
    cloudFetch: client?.duskmereCloudFetch ?? vi.fn(),
    appVersion: '1.2.3',
  })
  startAdaptation({ channels, ensureWorkspaceDb: store.ensureWorkspaceDb, deconstructionCloud })
  const listedIds = async (referenceWorkId?: string) => {
    const answer = await channels.invoke('listAdaptationRuns', { referenceWorkId })
    // expect.fail throws, so a refused listing ends the test with its error instead of passing for
    // an empty list.
    return answer.success ? answer.result.map(({ id }) => id) : expect.fail(answer.error)
  }
  return { ...channels, db: await store.ensureWorkspaceDb(), listedIds }
}

test('the runs of a work are listed newest first, and stay when a project goes', async () => {
  const { db, invoke, listedIds } = await open()
  for (const run of [aRun(), aRun({ id: 'r2' }), aRun({ id: 'r3', referenceWorkId: 'w2' })]) {
    await invoke('saveAdaptationRun', { run })
  }
  // The clock was wrong when they were saved.
  db.exec("UPDATE adaptation_deconstruction_runs SET updated_at = '2101-01-01T00:00:00.000Z', created_at = '2001'")
  // The stored dates lie in 2101, far ahead of the clock that this save reads. The run is still
  // expected to come out ahead of r3, so order cannot rest on the present time alone.
  const saved = await invoke('saveAdaptationRun', { run: aRun({ status: 'running', stages: [aStage, aStage] }) })
  expect(saved).toMatchObject({ result: { status: 'running' } })
  // One unreadable row must not spoil the listing: r2 is missing from the ids below, while the
  // others still arrive.
  db.exec("UPDATE adaptation_deconstruction_runs SET run_json = '{' WHERE id = 'r2'")
  deleteProjectLocalRecords(db, 'p1')
  expect(await invoke('listAdaptationRunSummaries', undefined)).toMatchObject({
    result: [
      { referenceWorkId: 'w1', status: 'running', cardCount: 0, stageCount: 2 },
      { referenceWorkId: 'w2', status: 'draft' },
    ],
  })

  // A blank work id counts as no filter.
  expect(await listedIds(' ')).toEqual(['r1', 'r3'])
  expect(await listedIds('w1')).toEqual(['r1'])
  expect(await invoke('getAdaptationRun', { runId: 'r1' })).toEqual(saved)
  // An unknown run is a success with null, not an error.
  expect(await invoke('getAdaptationRun', { runId: 'r9' })).toEqual({ success: true, result: null })
  const created = db.prepare("SELECT created_at FROM adaptation_deconstruction_runs WHERE id = 'r1'").pluck().get()
  // The later save of r1 has kept the creation date that was set by hand before it.
  expect(created).toBe('2001')
})

// Each save passes the run as the page first read it. Comparing the two tells what that page
// changed, and only this may override what another page has stored since.
test('pages that have read the same run keep what each of them changes', async () => {
  const { invoke, events } = await open()
  const save = async (run: AdaptationRun, base?: AdaptationRun) => {
    const answer = await invoke('saveAdaptationRun', { run, base })
    return answer.success ? answer.result : expect.fail(answer.error)
  }
  const card = (id: string, title: string) => ({ id, title, status: 'candidate' }) as AdaptationPlotCard
  const base = await save(
    aRun({
      stages: [{ id: 's', title: '入局' } as AdaptationStage],
      plotCards: [card('a', '夺船'), card('b', '归港')],
      longTextJobId: 'job-1',
    }),
  )
  const [a, b] = base.plotCards
  // The first page renames the stage and adds a note to card b.
  await save(
    { ...base, stages: [{ ...base.stages[0]!, title: '上船' }], plotCards: [a!, { ...b!, userNote: '雨' }] },
    base,
  )
  // The second page still holds the old stage title, adds card c and does not list b. The merge
  // must keep the new title and the noted b, and put c after a as this page has it.
  const passed = { plotCards: [a!, card('c', '暗流')], longTextAppliedResultId: 'result-1' }
  const merged = await save({ ...base, ...passed }, base)
  expect(merged).toMatchObject({
    stages: [{ title: '上船' }],
    plotCards: [{ id: 'a' }, { id: 'c' }, { id: 'b', userNote: '雨' }],
    selectedCardIds: ['a', 'c', 'b'],
  })
  // The event carries the id and the date only, so a listener has to fetch the run to see its
  // content.
  expect(events('onAdaptationRunSaved').at(-1)).toEqual({ id: 'r1', updatedAt: merged.updatedAt })

  // The next job has brought nothing yet. Who comes late with the result of the last one does not answer for it.
  const { longTextAppliedResultId, ...others } = merged
  // With the merged run as base, leaving out the applied result counts as removing it.
  await save({ ...others, longTextJobId: 'job-2' }, merged)
  // This page still starts from job-1. As it did not change the job itself, job-2 stays, and its
  // outdated c and result-1 must not replace what is stored.
  const late = await save({ ...base, ...passed, plotCards: [a!, card('c', '旧的暗流')] }, base)
  expect(late).toMatchObject({ longTextJobId: 'job-2', plotCards: [{ id: 'a' }, { title: '暗流' }, { id: 'b' }] })
  expect(late.longTextAppliedResultId).toBeUndefined()
})

test('a card that was made again for a run of an older studio arrives whole', async () => {
  const { invoke } = await open()
  const card = { id: 's-card-1', stageId: 's', title: '夺船 ', synopsis: '旧' } as AdaptationPlotCard
  const saved = await invoke('saveAdaptationRun', { run: aRun({ stages: [aStage], plotCards: [card] }) })
  // The page works from what readableRun makes of the stored run, so its base need not match the
  // stored card field for field. Such differences must not pass for changes by another page and
  // hold back parts of the new card.
  const base = readableRun(saved.success ? saved.result : expect.fail(saved.error))
  const again = {
    ...base.plotCards[0]!,
    title: '雨夜夺船',
    synopsis: '新',
    conflict: '缆绳断了',
    status: 'stale' as const,
  }
  const run = { ...base, plotCards: [again], longTextAppliedResultId: 'result-1' }
  expect(await invoke('saveAdaptationRun', { run, base })).toMatchObject({ result: { plotCards: [again] } })
})

// The rows fail for different reasons: no run at all, a missing member, a blank id and an error
// text of twelve million characters. The cast lets the malformed ones through the type check.
test('what is no run, or too large, changes nothing', async () => {
  const { invoke, listedIds } = await open()
  for (const [run, error] of [
    [undefined, '缺少改编拆书运行记录'],
    [{ ...aRun(), stageStates: undefined }, '改编拆书运行记录格式无效'],
    [aRun({ id: ' ' }), '运行标识不能为空'],
    [aRun({ error: '长'.repeat(12_000_000) }), '改编拆书运行记录超过本地保存上限'],
  ] as [AdaptationRun, string][]) {
    expect(await invoke('saveAdaptationRun', { run })).toEqual({ success: false, error })
  }
  // The refusals are followed by a look at the list, since an error alone would not show that
  // nothing was written.
  expect(await listedIds()).toEqual([])
})

// The place of a checkpoint is its run, stage and chunk index; a save that names no stage or index
// goes to index and 0.
test('a checkpoint is replaced by the next of its place, and goes with its run', async () => {
  const { db, invoke } = await open()
  const save = (members = {}) =>
    invoke('saveAdaptationCheckpoint', { runId: 'r1', checkpointPayload: { cards: [] }, ...members })
  // A checkpoint needs its run to be stored first.
  expect(await save()).toEqual({ success: false, error: '改编拆书运行记录不存在' })
  await invoke('saveAdaptationRun', { run: aRun() })
  // The members are spread last, so this really passes undefined, which has no JSON form.
  expect(await save({ checkpointPayload: undefined })).toEqual({ success: false, error: '检查点内容无法序列化' })

  await save()
  db.exec("UPDATE adaptation_deconstruction_checkpoints SET created_at = '2001'")
  // The second save for the same place brings a new payload and hash but keeps the creation date
  // of the first.
  const again = await save({ sourceContentHash: 'new', checkpointPayload: [1] })
  const expected = { stage: 'index', chunkIndex: 0, sourceContentHash: 'new', payload: [1], createdAt: '2001' }
  expect(again).toMatchObject({ result: expected })
  await save({ stage: 'plot-cards', chunkIndex: 2 })
  // A save of the run must not take them along.
  await invoke('saveAdaptationRun', { run: aRun() })
  expect(await invoke('listAdaptationCheckpoints', { runId: 'r1' })).toMatchObject({
    result: [expected, { stage: 'plot-cards', chunkIndex: 2 }],
  })
  // Three checkpoints were saved, but the second replaced the first, so two go with the run.
  expect(await invoke('deleteAdaptationRun', { runId: 'r1' })).toEqual({
    success: true,
    deleted: true,
    deletedCheckpoints: 2,
  })
})

test('a run that the fusion board of a work names is not deleted', async () => {
  const { db, invoke, listedIds } = await open()
  for (const id of ['r1', 'r2']) await invoke('saveAdaptationRun', { run: aRun({ id }) })
  const board = JSON.stringify({ adaptationRunId: 'r1' })
  // Without a WHERE clause this sets the board of each settings row, so the test need not know the
  // seeded project's id.
  db.prepare('UPDATE project_workspace_settings SET fusion_workspace_json = ?').run(board)
  for (const runId of ['r1', 'r2']) await invoke('deleteAdaptationRun', { runId })
  // The answers to both deletions are ignored; the remaining id shows that r1 was kept and r2 was
  // not.
  expect(await listedIds()).toEqual(['r1'])
})

test('another account fetches the run, without the links to jobs that it does not have', async () => {
  const { client, startClient } = await startSignedIn()
  // The reader gets a directory and credentials of its own, so that nothing but the cloud can
  // bring it the run.
  const reader = startClient({ directory: temporaryDirectory(), credentials: createMemoryCredentials() })
  await reader.loginDuskmere({ username: '读者', password: 'other' })
  const [author, other] = [await open(client), await open(reader)]
  const [referenceWork] = normalizeReferenceWorks([{ id: 'w1', title: '灯船' }])
  const submit = (run: AdaptationRun) =>
    author.invoke('submitAdaptationDeconstructionCloudPackage', { run, referenceWork: referenceWork! })
  // The package id is the run's id behind a fixed prefix, the same that the submission reports as
  // cloudBookId.
  const fetchRun = (runId: string) =>
    other.invoke('downloadAdaptationDeconstructionCloudPackage', `decon-adapt-${runId}`)

  const run = aRun({ engine: 'long-text-v1', longTextJobId: 'job', longTextProjectId: 'p1' })
  expect(await submit(run)).toMatchObject({ result: { cloudBookId: 'decon-adapt-r1' } })
  const fetched = await fetchRun('r1')
  // Takes the two job links off the expected run; the engine stays, as it points to no job.
  const { longTextJobId, longTextProjectId, ...kept } = run
  expect(fetched).toMatchObject({
    result: {
      run: kept,
      knowledgeDocuments: [],
      referenceWork: { metadata: { adaptationRunId: 'r1', primaryOutputs: { beatUnits: true } } },
    },
  })
  // toMatchObject overlooks extra members, so the absence of the links needs a check of its own. A
  // failed fetch would give false here and not pass either.
  expect(fetched.success && Object.keys(fetched.result.run).filter((key) => key.startsWith('longText'))).toEqual([])

  // This run names the work w9 but is submitted along with w1, and the fetch must then report that
  // there is no run to restore.
  await submit(aRun({ id: 'r2', referenceWorkId: 'w9' }))
  expect(await fetchRun('r2')).toMatchObject({ error: '云端拆书包中没有可恢复的改编拆书运行记录。' })
})
