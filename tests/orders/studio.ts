// What the panels of characters and props order: pictures, retouches and voices.
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { AUDIO_GENERATION_PATH } from '@main/voices/gateway'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { aCharacter, aPayload } from '@shared/testing/builders'
import { expect } from 'vitest'
import { openStudio } from '../harness'
import {
  answerQuestion,
  closeDialog,
  IMAGE_LINE_ON,
  imageTiles,
  openRecord,
  storedFile,
  storedImages,
  writePicture,
} from '../harness/assets'
import { desktopBox } from '../harness/driver'
import { button, field } from '../harness/home'
import { APP_STORE } from '../harness/interface'
import type { Studio, StudioOptions } from '../harness/studio'
import { card, openPanel } from '../harness/workbench'
import { requestQuit } from './moments'
import type { Finding, Order, Road } from './road'

const { prop: PROP } = ASSET_KINDS
const BELL = '铜铃'
const HERO = '林晚'
const BELL_PICTURE = 'assets/projects/p1/props/bell/first.png'

export const STUDIO: StudioOptions = {
  workspace: aPayload(
    {
      characters: [aCharacter({ id: 'lin', name: HERO, description: '雾港邮局的信使' })],
      propItems: [{ id: 'bell', name: BELL, description: '旧物', propImages: [BELL_PICTURE] }],
    },
    IMAGE_LINE_ON,
  ),
  prepare: (folder) => writePicture(storedFile(folder, BELL_PICTURE), '#f00'),
}

interface TaskNote {
  key: string
  startedAt: number
  stage: string
  error?: string
}

/** Several runs of one kind have the same key. */
const nameOf = ({ key, startedAt, stage }: TaskNote) => `${key} ${startedAt} ${stage}`

const tasksOf = (studio: Studio) =>
  studio.page.evaluate<TaskNote[]>(
    `(({ runningAiTasks, recentAiTasks }) => JSON.parse(JSON.stringify([...runningAiTasks, ...recentAiTasks])))(${APP_STORE})`,
  )

async function closeForm({ page }: Studio): Promise<void> {
  const dialog = page.getByRole('dialog')
  if (!(await dialog.count())) return
  await button(dialog.first(), '取消').click()
  const question = dialog.filter({ hasText: '放弃填写的内容？' })
  // The form closes at once, or asks about what was typed.
  await expect.poll(async () => (await question.count()) || !(await dialog.count())).toBeTruthy()
  if (await question.count()) await button(question, '放弃').click()
  await dialog.first().waitFor({ state: 'hidden' })
}

interface Plan {
  record: string
  /** In the open form of the record. */
  press(studio: Studio): Promise<void>
  /** How many results are there. */
  count(studio: Studio): number
  /** Has the studio look for what it may have missed, as it does every few minutes. */
  collect?(studio: Studio): Promise<unknown>
}

async function orderFor(studio: Studio, { record, press, count, collect }: Plan): Promise<Order> {
  const before = count(studio)
  const { billed } = studio.cloud.images
  const lostNote = () => studio.page.getByRole('alert').filter({ hasText: '没有收到' })
  if (await lostNote().count()) await button(lostNote(), '知道了').click()
  const known = new Set((await tasksOf(studio)).map(nameOf))
  await closeForm(studio)
  await openRecord(studio.page, record)
  await press(studio)
  await closeForm(studio)

  async function find(): Promise<Finding> {
    await collect?.(studio)
    if (count(studio) > before) return { state: 'made' }
    const notes = (await tasksOf(studio)).filter((note) => !known.has(nameOf(note)))
    const failure = notes.find(({ stage }) => stage === 'error')?.error
    // What was paid for and can be collected still comes, whatever the page was told.
    const isStillSought = collect !== undefined && studio.cloud.images.billed > billed
    if (failure && !isStillSought) return { state: 'told', message: failure }
    return { state: (await lostNote().count()) ? 'told' : 'under way' }
  }
  return {
    find,
    async removeRecord() {
      const { page } = studio
      await card(page, record).getByRole('button', { name: '的更多操作' }).click()
      await page.locator('.n-dropdown-option').filter({ hasText: '删除' }).click()
      const warning = page.getByText('还有内容正在生成，删除后就收不到了')
      await warning.waitFor()
      await answerQuestion(page, '取消')
      return false
    },
  }
}

const ofCloud = (path: string): Pick<Road, 'begin' | 'breakConnection'> => ({
  begin: () => openStudio(STUDIO),
  breakConnection: ({ cloud }, when) =>
    void cloud.fault({ path, close: when === 'before' ? 'at-once' : 'before-answer' }),
})

/** Nobody keeps the result for whoever comes back. */
const asksBeforeQuit: Pick<Road, 'stay'> = {
  async stay(studio) {
    requestQuit(studio)
    await desktopBox(studio.page).getByText('现在关闭就收不到了').waitFor()
    await studio.pressInBox('返回')
  },
}

const countPictures = (studio: Studio) => storedImages(studio, PROP, BELL).length

export const PICTURE_OF_PROP: Pick<Road, 'open' | 'order'> = {
  open: (studio) => openPanel(studio, '雾港来信', '道具图谱'),
  order: (studio) =>
    orderFor(studio, {
      record: BELL,
      count: countPictures,
      press: ({ page }) => button(page, '生成道具图').dblclick(),
      collect: () => studio.call('recoverWorkspaceImageTasks', undefined),
    }),
}

export const recordPicture: Road = {
  ...ofCloud(`${IMAGE_GATEWAY_PATH}/generate`),
  ...PICTURE_OF_PROP,
  charged: ({ cloud }) => cloud.images.billed,
  hold: ({ cloud }) => cloud.images.hold(),
}

export const retouch: Road = {
  ...ofCloud(`${IMAGE_GATEWAY_PATH}/upscale`),
  ...asksBeforeQuit,
  open: PICTURE_OF_PROP.open,
  order: (studio) =>
    orderFor(studio, {
      record: BELL,
      count: countPictures,
      async press({ page }) {
        await imageTiles(page, PROP).first().getByRole('button', { name: '预览', exact: true }).click()
        // The same wish would be given the picture of an order whose answer was lost.
        await field(page, '修图意见').fill(`第 ${studio.cloud.requests.length} 道裂纹`)
        await button(page, '按意见修图').dblclick()
        await closeDialog(page, '道具图片预览')
      },
    }),
  charged: ({ cloud }) => cloud.images.billed,
  hold: ({ cloud }) => cloud.images.hold(),
}

export const voice: Road = {
  ...ofCloud(AUDIO_GENERATION_PATH),
  ...asksBeforeQuit,
  open: (studio) => openPanel(studio, '雾港来信', '角色图鉴'),
  order: (studio) =>
    orderFor(studio, {
      record: HERO,
      count: () =>
        studio
          .query<{ voices: string }>(
            `SELECT voice_reference_json || voice_reference_history_json AS voices FROM characters WHERE id = 'lin'`,
          )
          .reduce((sum, { voices }) => sum + voices.split('"audioPath"').length - 1, 0),
      async press({ page }) {
        await page.getByRole('tab', { name: '声音', exact: true }).click()
        await page.getByRole('textbox', { name: '试音台词' }).fill(`第${studio.cloud.speech.billed}声钟响了`)
        await page.getByRole('button', { name: /^生成(?:角色声音|声音候选)$/ }).dblclick()
      },
    }),
  charged: ({ cloud }) => cloud.speech.billed,
  hold: ({ cloud }) => cloud.speech.hold(),
}
