// Pages of 改编拆书, and answers of the model that say which stages and plot cards it has found.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { RecordedRequest } from '@local-cloud/recorder'
import { sampleLongTextAnswer } from '@local-cloud/writing/long-text/answers'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { aPayload } from '@shared/testing/builders'
import { asRecord, parseJson, recordList, type UnknownRecord } from '@shared/values'
import type { Page } from 'playwright-core'
import { waitUntil } from '../waits'
import { openStudio, type Studio } from '.'
import { button, field } from './home'
import { closeTask, taskPanel } from './long-text-pages'

export const INTEGRATION = 'long-text-integration'

export const chapters = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, at) => `第${first + at}章 夜航\r\n沈舟第${at + 1}次上了灯船。\r\n`).join(
    '',
  )

/** A library with these novels, none of them taken apart. */
export function openWithNovels(novels: Record<string, string>): Promise<Studio> {
  const metadata = { importedOnly: true, sourceForm: 'prose', workKind: 'novel-long' }
  const entries = Object.entries(novels).map(([title, text], at) => ({ id: `reference-${at + 1}`, title, text }))
  return openStudio({
    workspace: aPayload(
      {},
      { referenceWorks: normalizeReferenceWorks(entries.map(({ id, title }) => ({ id, title, metadata }))) },
    ),
    prepare(userDataDir) {
      const folder = join(userDataDir, 'data', 'reference-novels')
      mkdirSync(folder, { recursive: true })
      for (const { id, text } of entries) writeFileSync(join(folder, `${id}.txt`), text)
    },
  })
}

/** The run as it lies on the disk, a moment after its page shows it. */
export const storedRun = (studio: Studio, workId = 'reference-1') =>
  waitUntil(() => {
    const sql = 'SELECT run_json FROM adaptation_deconstruction_runs WHERE reference_work_id = ?'
    const run = asRecord(parseJson(studio.query(sql, workId)[0]?.run_json)) as unknown as AdaptationRun
    return run.stageStates.every(({ status }) => status !== 'running') && run
  })

export const step = (page: Page, name: string) =>
  page.getByRole('navigation', { name: '改编步骤' }).getByRole('button', { name })
export const stepIs = (page: Page, name: string, status: string) =>
  step(page, name).getByText(status, { exact: true }).waitFor()

export async function openAdaptation({ page }: Studio, title = '灯船'): Promise<void> {
  await page.getByRole('button', { name: /拆书知识库$/ }).click()
  await page.getByText(title, { exact: true }).first().click()
  await button(page, '改编拆书').click()
}

/** Every step that an author begins shows its job first. `question` comes before it where something was worked on. */
export async function press(page: Page, name: string, question = ''): Promise<void> {
  await button(page, name).click()
  if (question) await button(page.getByRole('dialog', { name: question }), question).click()
  await taskPanel(page).waitFor()
  await closeTask(page)
}

export async function begin(page: Page): Promise<void> {
  await field(page, '主角名字').fill('沈舟')
  await press(page, '开始改编拆书')
  await stepIs(page, '阶段与基调', '待确认')
}

/** The sample with another output, each item bound to the same evidence. */
export const answering =
  (change: (sample: UnknownRecord) => Record<string, UnknownRecord[]>) => (request: RecordedRequest) => {
    const sample = asRecord(parseJson(sampleLongTextAnswer(request)))
    const output = change(asRecord(sample.output))
    const [binding] = recordList(sample.evidenceBindings)
    const paths = Object.entries(output).flatMap(([list, items]) => items.map((_, at) => `${list}.${at}`))
    return { json: { ...sample, output, evidenceBindings: paths.map((path) => ({ ...binding, path })) } }
  }

export const answeringStage = (sourceChapterEnd: number) =>
  answering((sample) => ({
    stages: recordList(sample.stages)
      .slice(0, 1)
      .map((stage) => ({ ...stage, sourceChapterStart: 1, sourceChapterEnd })),
  }))

export const answeringCards = (...cards: [title: string, start: number, end: number, people?: string[]][]) =>
  answering((sample) => {
    const [card] = recordList(sample.cards)
    return {
      cards: cards.map(([title, sourceChapterStart, sourceChapterEnd, participatingCharacterIds = []]) => ({
        ...{ ...card, title, sourceChapterStart, sourceChapterEnd, participatingCharacterIds },
      })),
    }
  })
