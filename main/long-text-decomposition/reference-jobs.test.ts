import type { RecordedRequest } from '@local-cloud/recorder'
import { sampleLongTextAnswer } from '@local-cloud/writing/long-text/answers'
import { materialOf } from '@local-cloud/writing/long-text/material'
import { AUTHOR } from '@main/cloud/testing'
import { asRecord, parseJson, recordList } from '@shared/values'
import { describe, expect, it } from 'vitest'
import { startTestLongText } from './testing'

const READING = 'long-text-reading'
const REGISTRY = 'long-text-registry'

const book = (chapters: number) =>
  Array.from({ length: chapters }, (_, at) => `第${at + 1}章 渡口\r\n林晚在第${at + 1}天上了船。\r\n`).join('')

const sampleOf = (request: RecordedRequest) => asRecord(parseJson(sampleLongTextAnswer(request)))

function withTenMentions(request: RecordedRequest) {
  const card = sampleOf(request)
  const [person] = recordList(card.characters)
  const others = [...'甲乙丙丁戊己庚'].map((name) => ({ ...person, id: name, name: `路人${name}` }))
  return { json: { ...card, characters: [person, ...others] } }
}

function withUnknownMention(request: RecordedRequest) {
  const decisions = recordList(sampleOf(request).decisions)
  return { json: { decisions: [...decisions, { ...decisions[0], toMentionId: 'm99999' }] } }
}

describe('a job over a reference work', () => {
  it('judges a long registry in rounds, and publishes its documents once, under a later login', async () => {
    const { start, ask, cloud, requests, writeReference, channels, load, save, stored } = await startTestLongText()
    writeReference(book(100))
    const stalePage = await load()
    cloud.queueReply(READING, ...Array(100).fill(withTenMentions))
    cloud.queueReply(REGISTRY, withUnknownMention, { stall: 'body' })
    const job = await start({ referenceWorkId: 'work', goals: ['full-book', 'characters', 'scenes', 'props'] })
    await cloud.waitForRequest(({ taskType }) => taskType === REGISTRY, 2)
    await job.pause()
    expect((await job.resume(true)).status).toBe('awaiting_review')
    expect(requests(READING)).toHaveLength(100)
    const [firstRound, , ...later] = requests(REGISTRY).map(({ body }) => materialOf(asRecord(body.requestBody)))
    expect(later.length).toBeGreaterThan(0)
    expect(later).not.toContainEqual(firstRound)

    await channels.invoke('logoutDuskmere', undefined)
    await channels.invoke('loginDuskmere', AUTHOR)
    const units = await job.units()
    const adopt = (unitId: string) => {
      const resultId = units.find(({ id }) => id === unitId)!.resultId!
      return ask({ operation: 'publish-reference', ...job.access, resultId, referenceWorkId: 'work' })
    }
    await expect(adopt('integration:props')).rejects.toThrow('该结果不是此参考作品的可采纳拆书文档')
    const first = await adopt('integration:reference')
    await save(stalePage)
    expect(await adopt('integration:reference')).toEqual({ ...first, replayed: true })
    const ids = (documents: { id: string }[]) => documents.map(({ id }) => id).sort()
    expect(ids((await stored()).knowledgeDocuments)).toEqual(ids(first.documents))
  })

  it('reads a chunk in halves when its card outgrew the reply', async () => {
    const { start, cloud, requests, writeReference } = await startTestLongText()
    writeReference('林晚上了船，江水很急。\n'.repeat(200))
    cloud.queueReply(READING, { text: '{"type":', cutOff: true })
    const job = await start({ referenceWorkId: 'work', goals: ['full-book'] })
    expect((await job.atRest()).status).toBe('blocked')
    const [dense] = await job.units()
    expect((await job.retry(dense!.id)).status).toBe('awaiting_review')
    expect(requests(READING)).toHaveLength(3)
  })

  it('stops when the line breaks off one request after the other, and leaves the rest of the book unsent', async () => {
    const { start, cloud, requests, writeReference } = await startTestLongText()
    writeReference(book(40))
    let isUp = false
    const answer = (request: RecordedRequest) => (isUp ? { json: sampleOf(request) } : { close: 'in-body' as const })
    cloud.queueReply(READING, ...Array.from({ length: 80 }, () => answer))
    const job = await start({ referenceWorkId: 'work', goals: ['full-book'] })
    expect(await job.atRest()).toMatchObject({ status: 'blocked', error: expect.stringContaining('线路连续中断') })
    expect(requests(READING).length).toBeLessThanOrEqual(10)
    isUp = true
    expect((await job.resume(true)).status).toBe('awaiting_review')
  })

  it('asks a new job for the refused chapter only', async () => {
    const { start, cloud, requests, writeReference } = await startTestLongText()
    writeReference(book(4))
    const isThird = ({ prompt }: RecordedRequest) => prompt.includes('林晚在第3天')
    const refuse = (request: RecordedRequest) =>
      isThird(request) ? '抱歉，我无法处理这段内容。' : { json: sampleOf(request) }
    cloud.queueReply(READING, ...Array.from({ length: 4 }, () => refuse))
    const goals = ['full-book'] as const
    const refused = await start({ referenceWorkId: 'work', goals })
    expect(await refused.atRest()).toMatchObject({ status: 'blocked', counts: { saved: 3, failed: 1 } })
    expect(requests(READING)).toHaveLength(4)

    const renewed = await start({ referenceWorkId: 'work', goals })
    expect((await renewed.atRest()).status).toBe('awaiting_review')
    expect(requests(READING).slice(4).map(isThird)).toEqual([true])
  })

  it('leaves out what the model refuses, and pays for a book once in all steps of an adaptation', async () => {
    const { start, cloud, requests, writeReference } = await startTestLongText()
    writeReference(`第1章 渡口\n${'林晚上了船，江水很急。\n'.repeat(200)}${book(3).slice(book(1).length)}`)
    const isRefused = ({ prompt }: RecordedRequest) => prompt.includes('林晚在第3天')
    const isDense = ({ prompt }: RecordedRequest) => prompt.split('江水很急').length > 150
    const answer = (request: RecordedRequest) => {
      if (isRefused(request)) return '抱歉，我无法处理这段内容。'
      return isDense(request) ? { text: '{"type":', cutOff: true } : { json: sampleOf(request) }
    }
    cloud.queueReply(READING, ...Array.from({ length: 7 }, () => answer))
    const goals = ['adaptation'] as const
    const job = await start({ referenceWorkId: 'work', goals })
    const { source, ...stopped } = await job.atRest()
    expect(stopped).toMatchObject({ status: 'blocked', counts: { saved: 1, failed: 2 } })
    const [dense, , refused] = await job.units()
    await job.retry(dense!.id)
    expect((await job.retry(refused!.id, true)).status).toBe('awaiting_review')

    const sent = requests(READING).length
    Object.assign(cloud.models.llm[0]!.writing!, { maxTokens: 30_000 })
    const leadSelection = { name: '示例人物', confirmed: true }
    const configuration = { adaptationTask: 'stages', leadSelection, expectedSourceHash: source.hash }
    const step = await start({ referenceWorkId: 'work', goals, configuration })
    expect((await step.atRest()).status).toBe('awaiting_review')
    expect(requests(READING)).toHaveLength(sent)
    expect(requests(REGISTRY)).toHaveLength(1)
    expect((await step.units()).filter(({ isSkipped }) => isSkipped)).toHaveLength(1)
    // A new adaptation tries the chapter again.
    const anew = await start({ referenceWorkId: 'work', goals })
    await anew.atRest()
    expect(requests(READING).slice(sent).some(isRefused)).toBe(true)
  })

  it('numbers the chapters as an adaptation does, and reads and judges the book once for all its steps', async () => {
    const { start, ask, cloud, requests, writeReference, longText } = await startTestLongText()
    writeReference(`写在前面的话。\r\n${book(3)}`)
    cloud.queueReply(READING, '这不是 JSON')
    const lead = await start({ referenceWorkId: 'work', goals: ['adaptation'], title: '主角' })
    const { status, source } = await lead.atRest()
    expect(status).toBe('awaiting_review')
    expect(requests(READING).filter(({ prompt }) => prompt.includes('"code":"INVALID_JSON"'))).toHaveLength(1)
    const { chapters, legacySource } = await ask({ operation: 'source', ...lead.access })
    expect(chapters.map(({ id }) => id)).toEqual(['chapter-1-1', 'chapter-2-2', 'chapter-3-3'])
    expect(legacySource?.chapters.map(({ id }) => id)).toEqual(chapters.map(({ id }) => id))

    await longText.withScopeTransition(async () => {})
    const leadSelection = { name: '示例人物', confirmed: true }
    const configuration = { adaptationTask: 'stages', leadSelection, expectedSourceHash: source.hash }
    const stages = await start({ referenceWorkId: 'work', goals: ['adaptation'], title: '阶段', configuration })
    expect((await stages.atRest()).status).toBe('awaiting_review')
    expect(requests(READING)).toHaveLength(4)
    expect(requests(REGISTRY)).toHaveLength(1)
    // Nor does another kind of job judge again who is who.
    const whole = await start({ referenceWorkId: 'work', goals: ['full-book', 'characters', 'scenes', 'props'] })
    expect((await whole.atRest()).status).toBe('awaiting_review')
    expect(requests(REGISTRY)).toHaveLength(1)

    // A run that was begun when the chapters were found otherwise keeps its own.
    const [first, ...others] = legacySource!.chapters
    const older = { ...legacySource!, chapters: [{ ...first!, id: 'chapter-1', startOffset: 9 }, ...others] }
    const begun = await start({
      referenceWorkId: 'work',
      goals: ['adaptation'],
      configuration: { legacySource: older },
    })
    const { source: kept } = await begun.atRest()
    const later = { ...configuration, expectedSourceHash: kept.hash, legacySource: older }
    const next = await start({ referenceWorkId: 'work', goals: ['adaptation'], configuration: later })
    expect((await next.atRest()).source.hash).toBe(kept.hash)

    writeReference(book(4))
    const changed = start({ referenceWorkId: 'work', goals: ['adaptation'], configuration })
    await expect(changed).rejects.toThrow('来源正文已变化，请重新拆解；本次没有发起模型调用')
  })
})
