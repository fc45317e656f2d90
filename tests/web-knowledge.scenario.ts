import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeTestVideo } from '@local-cloud/videos/testing'
import { temporaryDirectory } from '@main/support/testing'
import { STORYBOARD_OPTIONS_CONTRACT } from '@shared/storyboard/catalog'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { createFeishuBridge } from './harness/feishu-bridge'
import { button, createBlankProject, field, shown } from './harness/home'
import { openTeam } from './harness/team'
import { callWeb, openWeb } from './harness/web'
import { choosePanel, shows } from './harness/workbench'

const UPLOAD = '/api/desktop/video-analysis/direct-upload'
const LINK = 'https://feishu.invalid/base/1'

async function chooseFiles(page: Page, paths: string[], name: string): Promise<void> {
  const chooser = page.waitForEvent('filechooser')
  await button(page, name).click()
  await (await chooser).setFiles(paths)
}

test('videos, other works and the assets of a Feishu Base come into a browser', async () => {
  const folder = temporaryDirectory()
  const base = createFeishuBridge()
  const { cloud, openBrowser } = await openWeb(await openTeam({ routes: base.routes }))
  const { openTab, errors, context } = await openBrowser()

  const videos = ['第1集.mp4', '第2集.mp4'].map((name) => join(folder, name))
  for (const path of videos) writeTestVideo(path, 1)
  const page = await openTab('/')
  await button(page, '视频分析').click()
  await field(page, '档案名称').fill('雾港')
  await button(page, '创建档案').click()
  await shown(page, '还没有分析任务')
  await writeFile(join(folder, '第3集.mp4'), '')
  await chooseFiles(page, [...videos, join(folder, '第3集.mp4')], '选择视频')
  await shown(page, '第3集.mp4 是空文件。')
  await chooseFiles(page, videos, '选择视频')
  cloud.fault({ path: UPLOAD, chunkDelayMs: 0 })
  cloud.fault({ path: UPLOAD, status: 503, body: '太忙了' })
  await button(page, '上传并分析').click()
  await shown(page, '太忙了')
  await button(page, '上传并分析').click()
  await shown(page, '已提交 2 个视频分析任务，结果会在右侧接收区自动出现')
  // What had arrived is not sent again.
  expect(cloud.requestsTo(UPLOAD)).toHaveLength(3)
  await page.getByRole('list', { name: '分析任务' }).getByText('【示例】').first().waitFor()

  // Without a work there is no stream that would tell of the books.
  const books = { '灯船.txt': '第1章 灯\n灯船来了。', '长夜.md': '# 长夜\n\n夜很长。', '空.txt': '' }
  const paths = Object.keys(books).map((name) => join(folder, name))
  await Promise.all(Object.values(books).map((text, index) => writeFile(paths[index]!, text)))
  await page.goto(`${cloud.url}/deconstruction`)
  await button(page, '批量导入').first().click()
  await chooseFiles(page, paths, '选择文件')
  await button(page, '开始导入').click()
  await shown(page, '1 本未完成')
  await page.getByRole('dialog', { name: '批量导入参考作品' }).getByText('3/3 本').waitFor()
  await page.reload()
  await shows(page, '灯船')
  await shows(page, '长夜')
  await button(page, '提取风格指纹').waitFor()
  // Such jobs need the author's own machine.
  for (const name of ['完整拆书', '改编拆书']) expect(await button(page, name).count()).toBe(0)
  await writeFile(join(folder, '渡口集纲.txt'), '第1集\n渡口起雾。\n第2集\n雾散了。')
  await chooseFiles(page, [join(folder, '渡口集纲.txt')], '导入集纲')
  await shows(page, '已无损导入《渡口》2 集')

  await page.goto(cloud.url)
  await createBlankProject(page, '雾港来信')
  await choosePanel(page, '项目设置')
  await context.route('https://feishu.invalid/**', (route) => route.fulfill({ body: '飞书' }))
  const authorising = context.waitForEvent('page')
  await button(page, '连接飞书账号').click()
  await (await authorising).waitForURL(base.state.authorizeUrl)
  await shown(page, '飞书账号已连接，可以粘贴任意有权限的 Base 链接')
  await page.getByLabel('制作协作表链接').fill(LINK)
  await button(page, '检查并连接').click()
  await shown(page, '飞书制作协作表已连接，三张资产表和字段检查通过')
  base.state.rows.prop = [{ syncKey: 'p1', displayName: '铜镜' }]
  await page.getByLabel('资产来源链接').fill(LINK)
  await button(page, '从飞书导入').click()
  await shows(page, '飞书资产同步完成：扫描 1 行，新增资产 1')
  await button(page, '同步到飞书').click()
  await shows(page, '飞书同步完成：新增 1、更新 0')
  expect(errors).toEqual([])
})

test('what the host keeps of a work is the same for a browser', async () => {
  const { openBrowser } = await openWeb(await openTeam())
  const { openTab } = await openBrowser()
  const page = await openTab()
  await createBlankProject(page, '雾港来信')
  await shown(page, '作品概览')
  const [, , projectId = ''] = new URL(page.url()).pathname.split('/')

  const source = { projectId, sourceHash: '', skillId: '', skillVersion: '1', payload: {} }
  const draft = { ...source, kind: 'draft' as const, title: '初稿', markdown: '第一场' }
  const saved = await callWeb(page, 'saveScreenplayArtifact', draft)
  if (!saved.success) throw new Error(saved.error)
  const artifactId = saved.result.id
  await callWeb(page, 'saveSession', { id: 's1', projectId, title: '商量', messages: [] })
  const answers = {
    drafts: await callWeb(page, 'listScreenplayArtifacts', { projectId, kind: 'draft' }),
    reviews: await callWeb(page, 'listScreenplayArtifacts', { projectId, kind: 'review' }),
    deleted: await callWeb(page, 'deleteScreenplayArtifact', { projectId, artifactId }),
    sessions: await callWeb(page, 'listSessions', projectId),
    session: await callWeb(page, 'loadSession', 's1'),
    noSession: await callWeb(page, 'loadSession', 'none'),
    run: await callWeb(page, 'getAdaptationRun', { runId: 'none' }),
    checkpoints: await callWeb(page, 'deleteAdaptationCheckpoints', { runId: 'none' }),
    logs: await callWeb(page, 'getWorkspaceCloudSyncLogs', { projectId, limit: 5 }),
    push: await callWeb(page, 'pushWorkspaceCloudPatches', { projectId }),
    fileOfTheServer: await callWeb(page, 'importReferenceNovelBatch', { filePaths: ['/etc/hostname'] }),
    novels: await callWeb(page, 'listMarketNovels', { projectId }),
    novel: await callWeb(page, 'getMarketNovelDetail', { novelId: 1 }),
    boards: await callWeb(page, 'fetchFanqieTrends', { path: 'api/boards.json' }),
    scan: await callWeb(page, 'scanProjectSkills', projectId),
    skills: await callWeb(page, 'getProjectSkillsContext', projectId),
  }
  const skill = { id: 'scene-graph-auto-description' }
  expect(answers).toMatchObject({
    drafts: { result: [{ id: artifactId, markdown: '第一场' }] },
    reviews: { success: true, result: [] },
    deleted: { success: true, deleted: true },
    sessions: { result: [{ id: 's1' }] },
    session: { result: { id: 's1', title: '商量' } },
    noSession: { success: false, code: 'SESSION_NOT_FOUND' },
    run: { success: true, result: null },
    checkpoints: { success: true, deletedCount: 0 },
    logs: { success: true, result: [] },
    push: { success: false, error: '该作品尚未绑定云端，请先上传到云端' },
    fileOfTheServer: { success: false },
    novels: { success: true, result: [] },
    novel: { success: false, error: '未找到市场书籍' },
    boards: { success: true, mirror: '本地云（示例）' },
    scan: {
      storyboardOptionsContract: STORYBOARD_OPTIONS_CONTRACT,
      skills: expect.arrayContaining([expect.objectContaining({ ...skill, version: '1.0.0', scope: 'builtin' })]),
    },
    skills: {
      skills: expect.arrayContaining([
        expect.objectContaining({ ...skill, content: expect.stringContaining('四宫格') }),
      ]),
    },
  })
})
