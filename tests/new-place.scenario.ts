// A new computer, or another disk: the same data folder elsewhere, and a backup of it.
import { cpSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { GENERATED_BACKUP_DIR_PATTERN, getBackupRootPath, mirrorOf } from '@main/backups/layout'
import { dumpRows, filesUnder } from '@main/projects/testing'
import { REQUEST_CHANNELS, type RequestMember } from '@shared/channels'
import { isRecord } from '@shared/values'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { BoardState } from '../canvas/board/outputs'
import { openStudio, type Studio } from './harness'
import { openCanvas } from './harness/canvas'
import { command } from './harness/decomposition'
import { askLongText, jobAtRest, startAssetJob } from './harness/long-text'
import { openWholeProject } from './harness/whole-project'
import { waitFor } from './waits'

/** Whatever reads is asked for everything that the project has: by all names at once, and by single ones. */
const READS = /^(?:get|list|load|read)/
const REQUESTS = [
  {
    projectId: 'p1',
    chapterId: 'c1',
    versionId: 'version',
    documentId: 'storyboard',
    characterId: 'hero',
    voiceId: 'voice',
    path: 'assets/projects/p1/characters/hero/1.png',
    referenceWorkId: 'w1',
    runId: 'run',
    batchId: 'review',
    stage: 'episode:story',
  },
  'p1',
  'w1',
  'talk',
]

/** They tell of this start and this disk, and not of the works. */
const OF_THE_MOMENT: readonly RequestMember[] = [
  'getDuskmereSession',
  'getVqCanvasStatus',
  'getVqCanvasBalance',
  'listVqCanvasOrders',
  'getWorkspaceCloudSyncLogs',
  'getIpMonitorState',
  'getStorageOverview',
  'readKeptLists',
]
const FACTS_OF_THE_MOMENT = /"(?:updatedAt|cloudSyncGeneration|patchSerial)":(?:"[^"]*"|\d+),?/g

/** They have nothing to tell of this project. For any other that comes, `openWholeProject` makes what it reads. */
const SILENT = new Set<string>([
  'getDataWarnings',
  'getVqCanvasJimengStatus',
  'listWaitingDocuments',
  'getWorkspaceCloudConflicts',
  'listCanonicalChapterSyncStatuses',
  'getFeishuAuthResult',
  'listWorkspaceImagePublicationStatuses',
  'listRunningImageTasks',
  'getJimengLocalStatus',
  'listMarketNovels',
  'getMarketNovelDetail',
  'listVideoAnalysisArchives',
  'listVideoAnalysisJobs',
  'readChapterAssetAssociations',
  'readUnsharedWork',
] satisfies RequestMember[])

function isTelling(answer: unknown): boolean {
  if (!isRecord(answer)) return Array.isArray(answer) ? answer.some(isTelling) : Boolean(answer)
  if (answer.success === false) return false
  return Object.entries(answer).some(([name, value]) => name !== 'success' && isTelling(value))
}

async function answersOf(studio: Studio): Promise<Record<string, unknown>> {
  const members = (Object.keys(REQUEST_CHANNELS) as RequestMember[]).filter(
    (member) => READS.test(member) && !OF_THE_MOMENT.includes(member),
  )
  const answers: Record<string, unknown> = {
    decomposition: await command(studio, { operation: 'list', projectId: 'p1' }),
    longTextDecomposition: await askLongText(studio, { operation: 'list', projectId: 'p1' }),
  }
  for (const member of members) {
    answers[member] = await Promise.all(REQUESTS.map((request) => studio.call(member, request as never)))
  }
  return answers
}

/** All that the studio tells of its works, and all that lies in its database and its folder. */
async function worksOf(studio: Studio) {
  const dataFolder = join(studio.userDataDir, 'data')
  const answers = await answersOf(studio)
  const told = Object.entries(answers).map(([member, answer]) => [
    member,
    JSON.stringify(answer).replaceAll(studio.userDataDir, '').replace(FACTS_OF_THE_MOMENT, ''),
  ])
  // Each place holds back room of its own.
  const { 'spare-room.tmp': _spareRoom, ...files } = filesUnder(dataFolder)
  const rows = dumpRows((sql) => studio.query(sql)).filter(
    (row) => !/^(?:performance_events|cloud_sync_\w+) /.test(row),
  )
  return {
    silent: new Set(Object.keys(answers).filter((member) => !isTelling(answers[member]))),
    told,
    rows,
    files,
  }
}

const readBoard = (canvas: Page) =>
  canvas.evaluate<BoardState>(`fetch('/api/vq/board').then((answer) => answer.json())`)

async function orderVideo(studio: Studio): Promise<void> {
  const canvas = await openCanvas(studio)
  await canvas.getByRole('button', { name: '添加视频' }).click()
  await canvas.getByRole('textbox', { name: '提示词' }).fill('潮水退了')
  await canvas.getByRole('button', { name: '生成', exact: true }).click()
  await expect.poll(() => studio.cloud.videoTasks.billed).toBe(1)
}

/** The kinds of what the cards of the first episode have made, once the page can show it. */
async function shownOnCanvas(studio: Studio) {
  const canvas = await openCanvas(studio)
  return waitFor(async () => {
    const { outputs } = await readBoard(canvas)
    const results = Object.values(outputs).flatMap(({ results = [] }) => results)
    const answers = results.map(({ url }) => canvas.evaluate<boolean>(`fetch('${url}').then(({ ok }) => ok)`))
    expect([results.map(({ kind }) => kind).sort(), await Promise.all(answers)]).toEqual([
      ['image', 'video'],
      [true, true],
    ])
  })
}

test('a project that has used every subject is whole in a folder that was moved, and in a backup', async () => {
  const studio = await openWholeProject()
  const { cloud } = studio
  const refusal = cloud.fault({ taskType: 'long-text-asset-reading', status: 503, times: Number.POSITIVE_INFINITY })
  const { access, chapters } = await startAssetJob(studio, ['渡口无人。'], 'p2')
  await cloud.waitForRequest(({ taskType }) => taskType === 'long-text-asset-reading', 2)
  await askLongText(studio, { operation: 'pause', ...access })
  await jobAtRest(studio, access)
  const works = await worksOf(studio)
  expect(works.silent).toEqual(SILENT)

  const presets = { name: 'vane-director-presets', text: '[{"label":"雨夜追车"}]' }
  await studio.call('writeKeptList', presets)
  const release = cloud.videoTasks.hold()
  await orderVideo(studio)
  await studio.killHost()
  refusal.release()

  const sameCloud = { shared: true, url: cloud.url } as const
  const moved = await openStudio({
    cloud: sameCloud,
    prepare(folder) {
      cpSync(studio.userDataDir, folder, { recursive: true })
      rmSync(getBackupRootPath(folder), { recursive: true })
    },
  })
  const backups = getBackupRootPath(moved.userDataDir)
  const backup = await waitFor(() => {
    const name = readdirSync(backups).find((one) => GENERATED_BACKUP_DIR_PATTERN.test(one))
    expect(name).toBeDefined()
    return mirrorOf(join(backups, name!))
  })
  const restored = await openStudio({
    cloud: sameCloud,
    prepare: (folder) => cpSync(backup, folder, { recursive: true }),
  })
  for (const place of [moved, restored]) {
    const { told, rows, files } = await worksOf(place)
    expect(told).toEqual(works.told)
    expect(rows).toEqual(works.rows)
    expect(files).toMatchObject(works.files)
  }

  const keptPresets = await restored.page.evaluate<string>(`localStorage.getItem('${presets.name}')`)
  expect(keptPresets).toBe(presets.text)

  release()
  for (const place of [moved, restored]) {
    await shownOnCanvas(place)
    expect(await jobAtRest(place, access)).toMatchObject({ status: 'paused' })
    await askLongText(place, { operation: 'resume', ...access, chapters })
    expect(await jobAtRest(place, access)).toMatchObject({ status: 'awaiting_review' })
  }
  expect(cloud.videoTasks.billed).toBe(1)
  expect([...studio.pageErrors, ...moved.pageErrors, ...restored.pageErrors]).toEqual([])
})
