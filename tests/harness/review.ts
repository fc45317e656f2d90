// What scenarios and the benchmark know of the review.
import type { ChapterReviewSession, ShortDramaReviewBatchReport } from '@shared/review/types'
import { REVIEW_DIMENSIONS } from '@shared/review/vocabulary'
import { aChapter, aProject } from '@shared/testing/builders'
import { button } from './home'
import type { Studio } from './studio'

export const aDrama = (id = 'p1', title = '雾港来信') => aProject({ id, title, projectKind: 'short-drama' })

/** Each of its lines occurs once in the book. */
export function anEpisode(number: number, ...more: string[]) {
  const lines = [
    `${number}-1 夜 内 渡口仓库`,
    `△林晚推开第${number}扇铁门，手电扫过空货架。`,
    `林晚（压低声音）：第${number}批货，昨晚还在这里。`,
    `△陈默从阴影里走出，把${number}号钥匙丢在桌上。`,
    `陈默（平静）：你来晚了${number}天。`,
    ...more,
  ]
  return aChapter({
    id: `c${number}`,
    title: `第${number}集：渡口`,
    content: lines.map((line) => `<p>${line}</p>`).join(''),
  })
}

export const episodes = (count: number) => Array.from({ length: count }, (_, index) => anEpisode(index + 1))

export async function chooseReview({ page }: Pick<Studio, 'page'>, type: string, scope = '本集'): Promise<void> {
  await page.getByRole('tab', { name: '审阅' }).click()
  await button(page, '新审阅').click()
  const dialog = page.getByRole('dialog', { name: 'AI 审阅' })
  await dialog.getByText(scope, { exact: true }).click()
  await dialog.getByText(type, { exact: true }).click()
}

export async function startReview(studio: Pick<Studio, 'page'>, type: string, scope?: string): Promise<void> {
  await chooseReview(studio, type, scope)
  await button(studio.page, '开始审阅').click()
}

export function reviewOf(...candidates: object[]) {
  const dimensionScores = REVIEW_DIMENSIONS.map((dimension) => ({ dimension, score: 7, comment: '尚可' }))
  return { json: { review: { qualityStatus: 'needs-revision', dimensionScores, candidates, truncated: false } } }
}

export function suggestion(title: string, sourceText: string, replacementText: string, more = {}) {
  const explanation = '这句话在解释，而不是在逼对方表态。'
  return { severity: 'warning', category: 'dialogue', title, explanation, sourceText, replacementText, ...more }
}

const parsed = <Record>(rows: { json: string }[]): Record[] => rows.map(({ json }) => JSON.parse(json))

export const storedReview = (studio: Studio, chapterId: string) =>
  parsed<ChapterReviewSession>(
    studio.query('SELECT review_json AS json FROM chapter_review_sessions WHERE chapter_id = ?', chapterId),
  )[0]

export const newestReport = (studio: Studio) =>
  parsed<ShortDramaReviewBatchReport>(
    studio.query('SELECT report_json AS json FROM chapter_review_batches ORDER BY rowid DESC LIMIT 1'),
  )[0]
