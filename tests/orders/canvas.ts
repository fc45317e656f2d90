import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { VIDEO_TASKS_PATH } from '@main/cloud/tasks/status-reads'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { BoardState } from '../../canvas/board/outputs'
import { openStudio } from '../harness'
import { canvasPage, openCanvas, storedRecords } from '../harness/canvas'
import { desktopBox } from '../harness/driver'
import type { startJimengService } from '../harness/jimeng-service'
import type { Studio } from '../harness/studio'
import { requestQuit } from './moments'
import type { Finding, Order, Road } from './road'

const { workspaces } = aPayload({ chapters: [aChapter({ title: '第1集：重逢', content: '<p>林舟提着马灯。</p>' })] })
const STUDIO = { workspace: aPayload({}, { projects: [aProject({ projectKind: 'short-drama' })], workspaces }) }

const readBoard = (canvas: Page) =>
  canvas.evaluate<BoardState>(`fetch('/api/vq/board').then((answer) => answer.json())`)

const chooseCard = (canvas: Page, name: string) => canvas.locator('[data-card] .open').filter({ hasText: name }).click()

/** A new card each time, on whatever page the canvas has by then. */
async function orderCard(studio: Studio, kind: string, model?: string): Promise<Order> {
  const canvas = await canvasPage(studio)
  const name = `${kind}${(await readBoard(canvas)).content.cards.length + 1}`
  await canvas.getByRole('button', { name: `添加${kind}` }).click()
  await canvas.getByRole('textbox', { name: '卡片名称' }).fill(name)
  await canvas.getByRole('textbox', { name: '提示词' }).fill('潮水退了')
  if (model) await canvas.getByRole('combobox', { name: '模型' }).selectOption(model)
  await canvas.getByRole('button', { name: '生成', exact: true }).dblclick()
  await expect.poll(() => find().then(({ message }) => message)).not.toBe('not ordered')

  async function find(): Promise<Finding> {
    const { content, outputs } = await readBoard(await canvasPage(studio))
    const { run, results = [], failure } = outputs[content.cards.find(({ title }) => title === name)?.id ?? ''] ?? {}
    if (run) return { state: 'under way', message: run.message }
    if (results.length) return { state: 'made' }
    return failure ? { state: 'told', message: failure } : { state: 'under way', message: 'not ordered' }
  }
  return {
    find,
    async removeRecord() {
      const page = await canvasPage(studio)
      await chooseCard(page, name)
      const removal = page.getByRole('button', { name: '移除', exact: true })
      return (await removal.count()) > 0 && (await removal.isEnabled())
    },
  }
}

const open = async (studio: Studio) => void (await openCanvas(studio))

const ofCloud = (path: string): Pick<Road, 'begin' | 'open' | 'breakConnection' | 'isOfAccount'> => ({
  begin: () => openStudio(STUDIO),
  open,
  breakConnection: ({ cloud }, when) =>
    void cloud.fault({ path, close: when === 'before' ? 'at-once' : 'before-answer' }),
  isOfAccount: true,
})

/** Some clouds know of a picture only once it is drawn. */
async function giveUp(studio: Studio): Promise<void> {
  const canvas = await canvasPage(studio)
  await canvas.getByRole('button', { name: '取消', exact: true }).click()
  await canvas.getByRole('button', { name: '不再等待' }).click()
}

export const canvasPicture: Road = {
  ...ofCloud(`${IMAGE_GATEWAY_PATH}/generate`),
  order: async (studio) => ({ ...(await orderCard(studio, '图片')), cancel: () => giveUp(studio) }),
  charged: ({ cloud }) => cloud.images.billed,
  hold: ({ cloud }) => cloud.images.hold(),
}

export const canvasVideo: Road = {
  ...ofCloud(VIDEO_TASKS_PATH),
  order: (studio) => orderCard(studio, '视频'),
  charged: ({ cloud }) => cloud.videoTasks.billed,
  hold: ({ cloud }) => cloud.videoTasks.hold(),
}

/** The cloud keeps no speech: it comes with the answer or not at all. */
export const canvasSpeech: Road = {
  ...ofCloud('/api/desktop/canvas-pro/api/v2/proxy/audio'),
  isOfAccount: false,
  order: (studio) => orderCard(studio, '音频'),
  charged: ({ cloud }) => cloud.speech.billed,
  hold: ({ cloud }) => cloud.speech.hold(),
  async stay(studio) {
    requestQuit(studio)
    const box = desktopBox(await canvasPage(studio))
    await box.getByText(/音频“.+”正在生成/).waitFor()
    await box.getByRole('button', { name: '返回画布' }).click()
  },
}

const SUBMISSION_PATH = '/mweb/v1/aigc_draft/generate'

/** On the author's own account with another service. */
export const canvasOnJimeng = (service: Awaited<ReturnType<typeof startJimengService>>): Road => ({
  begin: () => openStudio({ ...STUDIO, env: service.env }),
  async open(studio) {
    const canvas = await openCanvas(studio)
    await canvas.getByRole('button', { name: '设置' }).click()
    await canvas.getByRole('tab', { name: '本地服务' }).click()
    if (!service.submissions.length) {
      await canvas.getByLabel('SessionID', { exact: true }).fill(service.sessionId)
      await canvas.getByRole('button', { name: '保存并检测' }).click()
    } else await canvas.getByRole('button', { name: '重新检测' }).click()
    await canvas.getByText('已验证').first().waitFor()
    await canvas.getByRole('button', { name: '关闭' }).click()
  },
  async order(studio) {
    const [before, isBroken] = [service.submissions.length, service.lostPath || service.cutPath]
    const order = await orderCard(studio, '视频', '即梦本地 · Seedance 2.0')
    // The service charges before it answers, and nobody finds a video whose name was never heard.
    const isNamed = () => storedRecords(studio).includes(String(service.submissions[before]?.historyId))
    if (!isBroken) await expect.poll(isNamed).toBe(true)
    return order
  },
  charged: () => service.submissions.length,
  hold() {
    // Only the order for which the connection was broken meets that.
    service.cutPath = undefined
    service.holdsRecords = true
    return service.release
  },
  breakConnection(_, when) {
    service[when === 'before' ? 'lostPath' : 'cutPath'] = SUBMISSION_PATH
  },
})
