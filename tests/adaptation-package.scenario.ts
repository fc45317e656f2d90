import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createAdaptationRun } from '@shared/adaptation/run'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button, shown } from './harness/home'

const TEXT = '第1章 夜航\n灯船靠岸。\n第2章 归航\n灯船离岸。'
const WORK_ID = 'reference-1'
const textFile = (userDataDir: string) => join(userDataDir, 'data', 'reference-novels', `${WORK_ID}.txt`)

test('an adaptation goes to another account with its text', async () => {
  const [referenceWork] = normalizeReferenceWorks([{ id: WORK_ID, title: '灯船', metadata: { sourceForm: 'prose' } }])
  const author = await openStudio({
    workspace: aPayload({}, { referenceWorks: [referenceWork] }),
    prepare(userDataDir) {
      mkdirSync(join(userDataDir, 'data', 'reference-novels'), { recursive: true })
      writeFileSync(textFile(userDataDir), TEXT)
    },
  })
  const run = createAdaptationRun({
    id: 'run-1',
    referenceWorkId: WORK_ID,
    sourceTitle: '灯船',
    sourceContentHash: 'hash',
  })
  const saved = await author.call('saveAdaptationRun', { run: { ...run, status: 'waiting-user' } })
  if (!saved.success) throw new Error(saved.error)
  const uploaded = await author.call('submitAdaptationDeconstructionCloudPackage', {
    run: saved.result,
    referenceWork: referenceWork!,
  })
  expect(uploaded).toMatchObject({ result: { cloudBookId: 'decon-adapt-run-1', originalUploaded: true } })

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
  await button(reader.page, '拆书知识库').click()
  await shown(reader.page, '改编拆书：待你确认')
  expect([...author.pageErrors, ...reader.pageErrors]).toEqual([])
})
