// What the AI reads for the author: for a page that waits for the answer, or in the background.
import { deferred } from '@shared/async/waits'
import { aChapter, aPayload } from '@shared/testing/builders'
import { errorMessage } from '@shared/values'
import { openStudio } from '../harness'
import { desktopBox } from '../harness/driver'
import { button, field } from '../harness/home'
import { APP_STORE } from '../harness/interface'
import { askLongText, startAssetJob } from '../harness/long-text'
import type { Studio } from '../harness/studio'
import { openPanel } from '../harness/workbench'
import { requestQuit } from './moments'
import type { Finding, Order, Place, Road } from './road'

/** Each request for a text of this type counts, but those that were cut off on their way. */
export function ofModel(
  taskType: string,
  text?: string,
): Pick<Road<Place & Pick<Studio, 'cloud'>>, 'charged' | 'hold' | 'breakConnection'> {
  let lost = 0
  return {
    charged: ({ cloud }) => cloud.requestsTo((request) => request.taskType === taskType).length - lost,
    hold({ cloud }) {
      const { promise, resolve } = deferred()
      cloud.queueReply(taskType, { text, stall: 'answer', until: promise })
      return resolve
    },
    breakConnection({ cloud }, when) {
      if (when === 'before') lost++
      cloud.fault({ taskType, close: when === 'before' ? 'at-once' : 'before-answer' })
    },
  }
}

const ANSWER = '只有一条船。'

interface Session {
  messages: { content: string }[]
}

async function askAssistant(studio: Studio): Promise<Order> {
  const { page } = studio
  await button(page, '新会话').click()
  const question = `第 ${studio.cloud.requests.length} 问`
  await field(page, '给全局助手的消息').fill(question)
  await button(page, '发送').dblclick()

  async function find(): Promise<Finding> {
    const { sessions, isRunning } = await studio.page.evaluate<{ sessions: Session[]; isRunning: boolean }>(`(() => {
      const { runningAiTasks, getProjectWorkspace } = ${APP_STORE}
      const { globalAssistantSessions: sessions } = getProjectWorkspace('p1')
      return JSON.parse(JSON.stringify({ sessions, isRunning: runningAiTasks.length > 0 }))
    })()`)
    if (isRunning) return { state: 'under way' }
    const session = sessions.find(({ messages }) => messages.some(({ content }) => content === question))
    // The page says of an empty reply that the connection has broken.
    return { state: session?.messages.at(-1)?.content === ANSWER ? 'made' : 'told' }
  }
  return {
    find,
    async removeRecord() {
      const entry = page.getByRole('listitem').filter({ hasText: question })
      await entry.getByRole('button', { name: '删除' }).click()
      return (await entry.count()) === 0
    },
  }
}

const stayFor = (question: string) => async (studio: Studio) => {
  requestQuit(studio)
  await desktopBox(studio.page).getByText(question).waitFor()
  await studio.pressInBox('返回')
}

export const assistant: Road = {
  ...ofModel('global-assistant', ANSWER),
  begin: () => openStudio({ workspace: aPayload() }),
  open: (studio) => openPanel(studio, '雾港来信', '全局助手'),
  order: askAssistant,
  stay: stayFor('“全局助手”正在进行'),
}

async function readBook(studio: Studio): Promise<Order> {
  const { items } = await askLongText(studio, { operation: 'list', projectId: 'p1' })
  for (const { id: jobId, status } of items)
    if (!['completed', 'cancelled'].includes(status))
      await askLongText(studio, { operation: 'cancel', projectId: 'p1', jobId })
  const { access } = await startAssetJob(studio, [`渡口的第 ${items.length} 天，船夫撑篙而来。`])
  return {
    async find() {
      const job = askLongText(studio, { operation: 'get', ...access })
      const { status, error } = await job.catch((cause) => ({ status: 'failed', error: errorMessage(cause) }))
      if (['queued', 'running', 'pausing'].includes(status)) return { state: 'under way' }
      return { state: ['awaiting_review', 'completed'].includes(status) ? 'made' : 'told', message: error || status }
    },
    async removeRecord() {
      await openPanel(studio, '雾港来信', '作品概览')
      return (await studio.page.evaluate<number>(`${APP_STORE}.deleteChapter('c1')`)) > 0
    },
  }
}

export const longText: Road = {
  ...ofModel('long-text-asset-reading'),
  begin: () => openStudio({ workspace: aPayload({ chapters: [aChapter(), aChapter({ id: 'c2' })] }) }),
  open: async () => {},
  order: readBook,
  stay: stayFor('正在后台执行，程序退出后会停下'),
}
