import { appendFileSync, existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { WRITING_LINES } from '@local-cloud/routes/models'
import { writeFakeCodex } from '@main/coding-agent/testing'
import { temporaryDirectory } from '@main/support/testing'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { writePicture } from './harness/assets'
import { waitUntilGone } from './harness/host-process'
import { findLoggedSecrets } from './harness/logs'
import { waitUntil } from './waits'

const SPLIT = 'short-drama-script-split'
const IMAGES = ['assets/projects/p1/characters/lin/1.png', 'assets/projects/p1/characters/lin/2.png']

/**
 * Asks the model once, through the line that the studio has opened for it. On "停住" it starts a process that holds on,
 * and on "断掉" it leaves without the end of its turn.
 */
const AGENT = `
  const { readFileSync, writeFileSync } = require('node:fs')
  const { spawn } = require('node:child_process')
  async function work() {
    if (prompt.includes('断掉')) return say({ type: 'turn.started' })
    if (prompt.includes('停住')) {
      const child = spawn('sleep', ['1000'], { stdio: 'ignore' })
      writeFileSync(process.env.TEST_NOTES, JSON.stringify({ pid: child.pid, home: process.env.CODEX_HOME }))
      return setInterval(() => {}, 1000)
    }
    const images = args.filter((arg) => arg.startsWith('--image=')).map((arg) => readFileSync(arg.slice(8), 'base64'))
    const content = [{ type: 'input_text', text: prompt }, ...images.map((image) => ({ type: 'input_image', image_url: image }))]
    const [answer] = await ask([{ role: 'user', content }])
    say({ type: 'item.completed', item: { type: 'agent_message', text: answer.content[0].text } })
    say({ type: 'turn.completed' })
  }
  work()`

function requestSplit(line: string, userPrompt = '') {
  const skill = 'fenwei-fenjing'
  return {
    task: SPLIT,
    settings: { model: line, modelSelectionMode: 'manual' },
    skillExecutionPolicy: { mode: 'required', requiredSkillIds: [skill] },
    context: {
      projectId: 'p1',
      chapterId: 'c1',
      projectKind: 'short-drama',
      forcedSkillIds: [skill],
      chapterContentSnapshot: '林晚走进前厅。',
      scriptSplitMode: 'skill-native',
      scriptSplitUserPrompt: userPrompt,
      scriptSplitAssetKeys: ['character:lin'],
      scriptSplitAssetImageIndexes: { 'character:lin': [0, 1] },
    },
  }
}

/** Starts a split in the page; its events are kept there. */
async function startSplit(studio: Studio, line: string, userPrompt?: string): Promise<string> {
  const request = JSON.stringify(JSON.stringify(requestSplit(line, userPrompt)))
  return studio.page.evaluate<string>(`(async () => {
    globalThis.splitEnd = undefined
    plotVane.onAiStreamEvent((event) => { if (event.meta) globalThis.splitEnd = event })
    const answer = await plotVane.startAiAgentStream(JSON.parse(${request}))
    return answer.result.streamId
  })()`)
}

const splitEnd = (studio: Studio) => waitUntil(() => studio.page.evaluate<object>('globalThis.splitEnd'))

test('two chosen pictures reach a chat line as parts and a Responses line through the agent, which leaves nothing', async () => {
  const notes = join(temporaryDirectory(), 'notes.json')
  const studio = await openStudio({
    workspace: aPayload({
      characters: [aCharacter({ id: 'lin', characterImages: IMAGES })],
      chapters: [aChapter({ content: '<p>林晚走进前厅。</p>' })],
    }),
    env: { VQ_CODEX_CLI_PATH: writeFakeCodex(AGENT), TEST_NOTES: notes },
  })
  const files = IMAGES.map((image) => join(studio.userDataDir, 'data', image))
  for (const [index, file] of files.entries()) await writePicture(file, index ? 'navy' : 'red')
  const bytes = files.map((file) => readFileSync(file, 'base64'))

  studio.cloud.queueReply(SPLIT, '第一稿', '第二稿')
  await startSplit(studio, WRITING_LINES.chat)
  expect(await splitEnd(studio)).toMatchObject({ type: 'done', content: '第一稿' })
  await startSplit(studio, WRITING_LINES.responses)
  expect(await splitEnd(studio)).toMatchObject({ type: 'done', content: '第二稿' })
  const [direct, managed] = studio.cloud.requestsTo(({ taskType }) => taskType === SPLIT)
  for (const image of bytes) expect([direct!.text.includes(image), managed!.text.includes(image)]).toEqual([true, true])
  expect(managed!.path).toMatch(/\/responses$/)

  await startSplit(studio, WRITING_LINES.responses, '断掉')
  const error = 'Codex 流未收到 turn.completed，拒绝把残缺输出记为成功。'
  expect(await splitEnd(studio)).toMatchObject({ type: 'error', error })

  const streamId = await startSplit(studio, WRITING_LINES.responses, '停住')
  const { pid, home } = JSON.parse(await waitUntil(() => existsSync(notes) && readFileSync(notes, 'utf8')))
  await studio.call('stopAiStream', { streamId })
  expect(await splitEnd(studio)).toMatchObject({ type: 'canceled' })
  expect(existsSync(home)).toBe(false)
  await waitUntilGone(pid)

  const token = String(managed!.headers.authorization).replace('Bearer ', '')
  await studio.quit()
  const logs = join(studio.userDataDir, 'logs')
  const written = readdirSync(logs).map((name) => readFileSync(join(logs, name), 'utf8'))
  expect(written.join() + studio.output).toContain('codex-runtime-failed')
  expect(await findLoggedSecrets(studio.cloud, [studio])).toEqual([])
  appendFileSync(join(logs, 'ai-prompts.log'), `的 ${token} 了\n`)
  expect(await findLoggedSecrets(studio.cloud, [studio])).toEqual([expect.stringContaining(token)])
})
