// What a streamed reply costs the page, in a long conversation against an empty one.
import { aChapter, aPayload } from '@shared/testing/builders'
import { sampleProse } from '@shared/testing/large-workspace'
import { APP_STORE } from '../harness/interface'
import { type Studio, withStudio } from '../harness/studio'
import { recordFrames } from './frames'
import type { Figure } from './table'
import { median } from './timing'

const ROUNDS = 3
const LAST_WORDS = '回复到此结束'

interface Assistant {
  name: string
  task: string
  /** The name of its input field. */
  input: string
  showEmpty(): Promise<unknown>
  showLong(): Promise<unknown>
}

const longConversation = () =>
  Array.from({ length: 100 }, (_, index) => ({
    id: `message-${index}`,
    role: index % 2 ? ('assistant' as const) : ('user' as const),
    content: sampleProse(index % 2 ? 600 : 40, index),
  }))

async function streamReply({ page, cloud }: Studio, { task, input }: Assistant, round: string): Promise<number> {
  const paragraphs = Array.from({ length: 20 }, (_, index) => sampleProse(200, index))
  cloud.queueReply(task, { text: [...paragraphs, LAST_WORDS + round].join('\n\n'), chunkDelayMs: 10 })
  await page.getByRole('textbox', { name: input }).fill('接着说')
  const frames = await recordFrames(page, async () => {
    await page.keyboard.press('Enter')
    // A locator would search the whole conversation at every frame, and be charged to it.
    await page.waitForFunction(
      (end) => document.querySelector('[role="log"]')?.textContent?.includes(end),
      LAST_WORDS + round,
      { polling: 500 },
    )
  })
  return frames.reduce((sum, { workMs }) => sum + workMs, 0)
}

async function measureStreaming(studio: Studio, assistant: Assistant): Promise<Figure> {
  const times = { empty: [] as number[], long: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    await assistant.showEmpty()
    times.empty.push(await streamReply(studio, assistant, `空${round}`))
    await assistant.showLong()
    times.long.push(await streamReply(studio, assistant, `长${round}`))
  }
  return {
    name: `${assistant.name}: 4,000 characters into 100 messages`,
    value: median(times.long),
    reference: median(times.empty),
    against: 'into an empty conversation',
    atMost: 1.5,
  }
}

async function openChapterAssistant(studio: Studio): Promise<Assistant> {
  const { page } = studio
  await studio.call('saveSession', { id: 'long', projectId: 'p1', title: '长会话', messages: longConversation() })
  await page.evaluate(`${APP_STORE}.openProject('p1'), ${APP_STORE}.openChapterStudio('c1')`)
  return {
    name: 'Chapter assistant',
    task: 'chapter-assistant',
    input: '给创作助理的消息',
    async showEmpty() {
      await page.getByLabel('新会话').click()
      await page.getByText('生成整章初稿').waitFor()
    },
    async showLong() {
      await page.getByLabel('历史会话').click()
      await page.getByRole('menuitem').filter({ hasNotText: '接着说' }).click()
      await page.locator('.asked').nth(49).waitFor()
    },
  }
}

async function openGlobalAssistant({ page }: Studio): Promise<Assistant> {
  await page.evaluate(`${APP_STORE}.setPanel('global-assistant')`)
  const show = (messages: ReturnType<typeof longConversation>) =>
    page.evaluate(`{
      const store = ${APP_STORE}
      store.clearAssistantMessages()
      for (const { role, content } of ${JSON.stringify(messages)})
        store[role === 'user' ? 'pushUserMessage' : 'pushAssistantMessage'](content)
    }`)
  return {
    name: 'Global assistant',
    task: 'global-assistant',
    input: '给全局助手的消息',
    showEmpty: () => show([]),
    showLong: () => show(longConversation()),
  }
}

export function measureAssistants(): Promise<Figure[]> {
  return withStudio({ workspace: aPayload({ chapters: [aChapter({ content: '<p>渡口。</p>' })] }) }, async (studio) => {
    await studio.page.setViewportSize({ width: 1440, height: 900 })
    return [
      await measureStreaming(studio, await openChapterAssistant(studio)),
      await measureStreaming(studio, await openGlobalAssistant(studio)),
    ]
  })
}
