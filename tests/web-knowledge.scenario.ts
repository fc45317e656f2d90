import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { writeTestVideo } from '@local-cloud/videos/testing'
import { STORYBOARD_OPTIONS_CONTRACT } from '@shared/storyboard/catalog'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { ensureBuild } from '../scripts/ensure-build.mjs'
import { createFeishuBridge } from './harness/feishu-bridge'
import { button, createBlankProject, field, shown } from './harness/home'
import { openTeam } from './harness/team'
import { callWeb, openWeb } from './harness/web'
import { choosePanel } from './harness/workbench'

async function makeFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'plotvane-files-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  return folder
}

async function chooseFiles(page: Page, paths: string[], name: string): Promise<void> {
  const chooser = page.waitForEvent('filechooser')
  await button(page, name).click()
  await (await chooser).setFiles(paths)
}

test('records of work on texts are kept for the browser as for the desktop', async () => {
  await ensureBuild()
  const { openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await createBlankProject(page, '雾港来信')
  await shown(page, '作品概览')
  const projectId = new URL(page.url()).pathname.split('/').find((part) => part.startsWith('project')) ?? ''
  console.log(page.url(), projectId)

  const artifact = {
    projectId,
    kind: 'draft' as const,
    title: '初稿',
    sourceHash: 'h',
    skillId: 's',
    skillVersion: '1',
  }
  const saved = await callWeb(page, 'saveScreenplayArtifact', { ...artifact, payload: {}, markdown: '第一场' })
  console.log(saved)
  console.log(await callWeb(page, 'listScreenplayArtifacts', { projectId, kind: 'draft' }))
  console.log(await callWeb(page, 'listScreenplayArtifacts', { projectId, kind: 'review' }))
  console.log(await callWeb(page, 'loadSession', 'none'))
  console.log(await callWeb(page, 'getLocalChapterReview', { projectId, chapterId: 'c' }))
  console.log(await callWeb(page, 'getAdaptationRun', { runId: 'none' }))
  console.log(await callWeb(page, 'listAdaptationRuns', {}))
  console.log(await callWeb(page, 'getWorkspaceCloudConflicts', { projectId }))
  console.log(await callWeb(page, 'getWorkspaceCloudSyncLogs', { projectId, limit: 5 }))
  console.log(await callWeb(page, 'getWorkspaceCloudProjectHistories', { projectId }))
  console.log(await callWeb(page, 'pushWorkspaceCloudPatches', { projectId }))
  console.log(await callWeb(page, 'teamProductionBoard', { projectId }))
  console.log(await callWeb(page, 'teamProductionMembers', { projectId }))
  console.log(await callWeb(page, 'listMarketNovels', { projectId }))
  console.log(await callWeb(page, 'getMarketNovelDetail', { novelId: 1 }))
  console.log(JSON.stringify(await callWeb(page, 'fetchFanqieTrends', { path: 'api/boards.json' })).slice(0, 500))
  const scan = await callWeb(page, 'scanProjectSkills', projectId)
  if (scan.success)
    console.log(
      scan.storyboardOptionsContract === STORYBOARD_OPTIONS_CONTRACT,
      scan.warning,
      scan.skills.length,
      scan.skills[0],
    )
  const context = await callWeb(page, 'getProjectSkillsContext', projectId)
  if (context.success) console.log(context.skills.length, context.skills[0]?.content.length)
  expect(errors).toEqual([])
})
