import { WRITING_LINES } from '@local-cloud/routes/models'
import { describe, expect, it } from 'vitest'
import { chaptersOf, startTestLongText } from './testing'

const SIX = chaptersOf(...[1, 2, 3, 4, 5, 6].map((day) => `渡口的第${day}天。\n船夫撑篙而来。`))

describe('an asset job through the channel', { timeout: 120_000 }, () => {
  it('reads, registers and integrates on both protocols, and tells the page that asked', async () => {
    const { start, ask, channels } = await startTestLongText()
    for (const model of [WRITING_LINES.chat, WRITING_LINES.responses]) {
      const job = await start({ chapters: SIX, configuration: { assetExtractionMode: 'full' } }, model)
      expect(await job.atRest(), JSON.stringify((await job.units()).filter((u) => u.error))).toMatchObject({
        status: 'awaiting_review',
        usage: { outputTokens: expect.any(Number) },
      })
      const units = await job.units()
      const titles = ['通读主控 · 2项', '名册员 · 分片 1', '全局名册 · 覆盖检查', '范围、证据与结果完整性检查']
      expect(units.map(({ title }) => title)).toEqual(expect.arrayContaining(titles))

      for (const assetType of ['characters', 'scenes', 'props'] as const) {
        const resultId = units.find(({ kind }) => kind === assetType)!.resultId!
        const { data } = await ask({ operation: 'results', ...job.access, resultId })
        expect(data).toMatchObject({ assetReviewWriteEligible: true })
        await ask({ operation: 'acknowledge-assets', ...job.access, assetType, resultId })
      }
      expect((await job.atRest()).status).toBe('completed')
    }
    const told = channels.sent.filter(({ member }) => member === 'onLongTextDecompositionProgress')
    expect(told.at(-1)).toMatchObject({ windowId: 'window-1', payload: { status: 'awaiting_review' } })
  })
})
