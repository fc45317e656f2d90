// The author's own model server behind the local cloud.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promptOf, taskTypeOf } from '@local-cloud/writing/request'
import { sampleAnswer } from '@local-cloud/writing/sample'
import { refusal, type ServerReply, startModelServer } from '@local-cloud/writing/testing'
import { upstreamFromEnvironment } from '@local-cloud/writing/upstream'
import { aChapter, aPayload } from '@shared/testing/builders'
import { recordList, type UnknownRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button } from './harness/home'
import { APP_STORE } from './harness/interface'
import { TEST_ACCOUNT } from './harness/studio'

const KEY = 'c0ffee5ecret'
const KNOWN_FIELDS = ['model', 'messages', 'stream', 'stream_options', 'max_tokens']
const SWORD = { characters_updated: [{ character_id: '林晚', changes: { inventory_delta: { added: ['青霜剑'] } } }] }

/** Thinks aloud, fences its JSON, has little room and refuses what it does not know. */
function answerStrictly(body: UnknownRecord): ServerReply {
  const unknown = Object.keys(body).find((name) => !KNOWN_FIELDS.includes(name))
  if (unknown) return refusal(`Unrecognized request argument supplied: ${unknown}`)
  if (Number(body.max_tokens) > 4096) return refusal('Invalid max_tokens value, the valid range is [1, 4096]')

  const say = (text: string, finishReason?: string) => ({
    deltas: ['<th', 'ink>\n先列 [要点] 和 {草稿}', '\n</thi', 'nk>\n\n', text],
    finishReason,
    usage: { prompt_tokens: 100, completion_tokens: 20 },
  })
  const task = taskTypeOf(promptOf(body))
  if (task !== 'chapter-first-draft') {
    return say(`好的：\n\`\`\`json\n${task ? sampleAnswer(body) : JSON.stringify(SWORD)}\n\`\`\``)
  }
  const isContinuation = recordList(body.messages).some(({ role }) => role === 'assistant')
  return isContinuation ? say('摸到一把青霜剑。') : say('雨停了，𠮷字号的船还在。\n\n林晚在舱底', 'length')
}

async function openBook(url: string): Promise<Studio> {
  const upstream = upstreamFromEnvironment({ PLOTVANE_MODEL_URL: url, PLOTVANE_MODEL_KEY: KEY, PLOTVANE_MODEL: 'own' })
  const workspace = aPayload({
    chapters: [aChapter({ id: 'c1', summary: '林晚连夜过江。', wordTarget: '100', content: '' })],
  })
  const studio = await openStudio({ workspace, cloud: { upstream } })
  await studio.page.evaluate(`${APP_STORE}.openProject('p1'), ${APP_STORE}.openChapterStudio('c1')`)
  return studio
}

function writtenFiles({ userDataDir }: Studio): string[] {
  return ['logs', 'data']
    .flatMap((folder) => readdirSync(join(userDataDir, folder), { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'utf8'))
}

test('a strict, busy model that thinks aloud writes a clean chapter, and its failures leak no secret', async () => {
  const script: ServerReply[] = [{ ...refusal('Rate limit reached', 429), headers: { 'retry-after': '0' } }]
  const server = await startModelServer((body) => script.shift() ?? answerStrictly(body))
  const studio = await openBook(server.url)
  const { page, cloud } = studio

  await button(page, '生成初稿').click()
  await page.getByRole('switch', { name: '质检' }).click()
  await button(page, '开始生成').click()
  const progress = page.getByRole('dialog', { name: /^AI (初稿|单集剧本)/ })
  await button(page, '回到正文').or(progress.getByRole('alert')).first().waitFor()
  expect(await progress.innerText()).toContain('本次 AI 初稿流程已完成')
  expect(studio.query('SELECT content FROM chapters')).toEqual([
    { content: '<p>雨停了，𠮷字号的船还在。</p><p>林晚在舱底摸到一把青霜剑。</p>' },
  ])
  await expect
    .poll(() => studio.query('SELECT inventory_json FROM story_character_state'))
    .toEqual([{ inventory_json: '["青霜剑"]' }])
  const draftRun = `${APP_STORE}.projectWorkspaces.p1.aiRuns.find(({ task }) => task === 'chapter-first-draft')`
  expect(await page.evaluate(draftRun)).toMatchObject({ status: 'success', usage: { totalTokens: 240 } })

  const token = cloud.requests.at(-1)?.headers.authorization?.replace('Bearer ', '') ?? ''
  const echo = `you sent ${KEY} and ${token}`
  script.push(refusal(echo, 401), { deltas: [], tail: `data: ${JSON.stringify({ error: echo })}\n\n` })
  script.push({ deltas: [echo] }, { deltas: [echo] })
  for (const _failure of ['in the status', 'in the stream', 'nonsense twice']) {
    const answer = await studio.call('generateAi', { task: 'chapter-memo', settings: {}, context: { projectId: 'p1' } })
    expect(answer).toMatchObject({
      success: false,
      meta: { status: 'error', diagnostic: { stage: 'model-or-response' } },
    })
    expect(answer.result).toBeUndefined()
  }
  cloud.fault({ status: 400, body: { error: { message: `${TEST_ACCOUNT.password} is wrong` } } })
  const refused = JSON.stringify(await studio.call('loginDuskmere', TEST_ACCOUNT))
  await studio.quit()
  const written = [studio.output, refused, ...writtenFiles(studio)].join('\n')
  expect(written).toContain('you sent')
  expect([KEY, token, TEST_ACCOUNT.password].filter((secret) => written.includes(secret))).toEqual([])
})
