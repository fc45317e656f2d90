import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { aPayload, aProject } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button, field, shown } from './harness/home'
import { closeTask } from './harness/long-text-pages'
import { waitFor } from './waits'

const TEXT = '第1章 夜航\n沈舟上了灯船。\n第2章 归航\n灯船离岸。'
const WORK_ID = 'reference-1'
const textFile = (userDataDir: string) => join(userDataDir, 'data', 'reference-novels', `${WORK_ID}.txt`)

const stageIsThere = (page: Page) =>
  waitFor(async () => expect(await button(page, '确认阶段，拆出剧情卡').isEnabled()).toBe(true))

test('an adaptation goes to another account with its text, and is carried on there', async () => {
  const [referenceWork] = normalizeReferenceWorks([{ id: WORK_ID, title: '灯船', metadata: { sourceForm: 'prose' } }])
  const author = await openStudio({
    workspace: aPayload({}, { referenceWorks: [referenceWork] }),
    prepare(userDataDir) {
      mkdirSync(join(userDataDir, 'data', 'reference-novels'), { recursive: true })
      writeFileSync(textFile(userDataDir), TEXT)
    },
  })
  await button(author.page, '拆书知识库').click()
  await button(author.page, '改编拆书').click()
  await field(author.page, '主角名字').fill('沈舟')
  await button(author.page, '开始改编拆书').click()
  await closeTask(author.page)
  await stageIsThere(author.page)
  // A browser without a window saves nothing by itself.
  const browser = await author.page.context().newCDPSession(author.page)
  await browser.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: author.filesDir })
  await button(author.page, '导出资产包').click()
  const exported = join(author.filesDir, '灯船-80集改编资产包.json')
  await waitFor(() => expect(JSON.parse(readFileSync(exported, 'utf8')).run.stages).toHaveLength(2))
  await button(author.page, '上传到云端').click()
  await button(author.page, '共享').click()
  await shown(author.page, '改编资产包已上传云端，其他用户可下载原文和运行记录后继续拆书。')

  const reader = await openStudio({
    signIn: false,
    workspace: aPayload({}, { projects: [aProject({ id: 'p2', title: '新书' })] }),
    env: { PLOTVANE_CLOUD_URL: author.cloud.url },
  })
  await reader.signIn({ username: '读者', password: 'reader-password' })
  await button(reader.page, '拆书知识库').click()
  await button(reader.page, '云端拆书库').click()
  await button(reader.page, '获取').click()
  await shown(reader.page, '已获取《灯船》，可继续改编拆书。')
  expect(readFileSync(textFile(reader.userDataDir), 'utf8')).toBe(TEXT)

  await reader.restart()
  const { page } = reader
  await button(page, '拆书知识库').click()
  await shown(page, '改编拆书：待你确认')
  await button(page, '改编拆书').click()
  await button(page, '重新分析').first().click()
  await closeTask(page)
  await author.cloud.waitForRequest(({ taskType }) => taskType === 'long-text-integration', 2)
  await stageIsThere(page)
  expect([...author.pageErrors, ...reader.pageErrors]).toEqual([])
})
