import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { aKnowledgeDocument, aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { closeTask, taskShows } from './harness/long-text-pages'
import { waitFor } from './waits'

const textFile = ({ userDataDir }: Studio) => join(userDataDir, 'data', 'reference-novels', 'reference-1.txt')
const openLibrary = ({ page }: Studio) => button(page, '拆书知识库').click()
const documentTitles = (studio: Studio) =>
  studio.query<{ title: string }>('SELECT title FROM knowledge_documents ORDER BY title').map(({ title }) => title)

/** An author whose book is taken apart, with the links that this leaves behind. */
function openUploader(): Promise<Studio> {
  const links = { longTextProjectId: 'p1', longTextJobId: 'long-gone', workKind: 'novel-long', sourceForm: 'prose' }
  const metadata = { referenceWorkId: 'reference-1', sourceTitle: '灯船', documentKey: 'beats' }
  return openStudio({
    workspace: {
      ...aPayload(),
      referenceWorks: normalizeReferenceWorks([{ id: 'reference-1', title: '灯船', metadata: links }]),
      knowledgeDocuments: [
        aKnowledgeDocument({
          title: '灯船的节奏',
          sourceType: 'reference-rhythm-index',
          content: '三章一转',
          metadata,
        }),
      ],
    },
    prepare(userDataDir) {
      const folder = join(userDataDir, 'data', 'reference-novels')
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, 'reference-1.txt'), '第1章 夜航\n灯船靠岸。\n第2章 归航\n灯船离岸。')
    },
  })
}

test('a taken-apart book travels to another account, and goes on being taken apart there', async () => {
  const author = await openUploader()
  const { cloud } = author
  await openLibrary(author)
  await button(author.page, '上传到云端').click()
  await button(author.page, '共享').click()
  await shown(author.page, '已上传《灯船》到云端拆书库。')

  const reader = await openStudio({
    signIn: false,
    workspace: aPayload({}, { projects: [aProject({ id: 'p2', title: '新书' })] }),
    env: { PLOTVANE_CLOUD_URL: cloud.url },
  })
  await reader.signIn({ username: '读者', password: 'reader-password' })
  const catalog = await reader.call('fetchDeconstructionCloudCatalog', undefined)
  const [book] = catalog.success ? catalog.catalog : []
  const alter = (from: string, to: string) => cloud.alterPackage(book!.cloudBookId, (text) => text.replace(from, to))

  await alter('三章一转', '三章一传')
  await openLibrary(reader)
  await button(reader.page, '云端拆书库').click()
  await button(reader.page, '获取').click()
  await shown(reader.page, '拆书包校验失败，内容 hash 不一致。')
  expect(await reader.page.evaluate(`${APP_STORE}.referenceWorks.length`)).toBe(0)
  await alter('三章一传', '三章一转')
  await button(reader.page, '获取').click()
  await shown(reader.page, '已获取《灯船》')
  await waitFor(() => expect(documentTitles(reader)).toEqual(['灯船的节奏']))
  await reader.restart()
  expect(documentTitles(reader)).toEqual(['灯船的节奏'])

  const { page } = reader
  await openLibrary(reader)
  expect(existsSync(textFile(reader))).toBe(false)
  await button(page, '拆情节').click()
  await page.getByText(/^已完成拆情节/).waitFor()
  expect(existsSync(textFile(reader))).toBe(true)
  await page.evaluate(`${APP_STORE}.selectProject('p2')`)
  await button(page, '完整拆书').click()
  await taskShows(page, '等待审核')
  await closeTask(page)

  await button(page, '云端拆书库').click()
  await page.getByText('管理已上传的拆书包').click()
  await button(page, '下架').click()
  await page.getByRole('dialog').getByRole('button', { name: '下架', exact: true }).click()
  await page.getByText(/^删除云端拆书包失败：这部作品由其他账号共享/).waitFor()
  expect([...author.pageErrors, ...reader.pageErrors]).toEqual([])
})
