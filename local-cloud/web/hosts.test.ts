import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import type { RequestMember } from '@shared/channels'
import { asRecord } from '@shared/values'
import { expect, onTestFinished, test } from 'vitest'
import { createWebHosts } from './hosts'

const login = {
  user: { id: 'u1' },
  memberships: [],
  tokens: { accessToken: 'a', refreshToken: 'r', accessExpiresAt: '2100-01-01' },
}

test('the files of a request answer its own dialog, and what the host saves comes back as a file', async () => {
  const directory = temporaryDirectory()
  const hosts = createWebHosts({ directory, cloudUrl: () => 'http://127.0.0.1:9', signIn: async () => login })
  onTestFinished(() => hosts.stop())
  const host = await hosts.of({ id: 'u1', name: 'a', salt: '', passwordHash: '' })
  const call = async (member: RequestMember, request: unknown, chosenFiles?: string[]) => {
    const { json, savedFiles } = await host.call({ pageId: 'p', member, request, chosenFiles })
    return { answer: asRecord(JSON.parse(Buffer.concat(json).toString())), savedFiles }
  }

  const book = join(directory, '长夜.txt')
  await writeFile(book, '第1章 雨\n雨停了。')
  const [imported, closed] = await Promise.all([call('importChapterText', {}, [book]), call('importChapterText', {})])
  expect(JSON.stringify(imported.answer)).toContain('雨停了')
  expect(closed.answer).toMatchObject({ success: false, canceled: true })

  const exported = await call('exportText', { rawText: '船开了', defaultPath: '../../长夜.txt' })
  expect(exported.answer.success).toBe(true)
  expect(exported.savedFiles).toHaveLength(1)
  expect(exported.savedFiles[0]).toContain(join(directory, 'u1', 'exports'))
  expect(await readFile(exported.savedFiles[0] ?? '', 'utf8')).toContain('船开了')
})
