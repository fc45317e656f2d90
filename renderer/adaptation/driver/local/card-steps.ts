import { analyzeAdaptationCardCoverage } from '@shared/adaptation/card-coverage'
import { type CardScan, cardScansOf, takeStageCards, withoutSharedChapters } from '@shared/adaptation/card-passes'
import { hashAdaptationSource } from '@shared/adaptation/chapter-index'
import { ADAPTATION_CHUNK_CONCURRENCY } from '@shared/adaptation/chunk-results'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import {
  buildChapterRangePackets,
  buildChapterRangeText,
  chapterManifestForPacket,
  compactChapterManifest,
} from '@shared/adaptation/source-packets'
import { asList, errorMessage, isRecord, stableStringify, type UnknownRecord } from '@shared/values'
import { takeCard, withEndedCardPass } from '../../steps/cards'
import { isPartialAiResult } from '../../steps/partial'
import { readPasses } from './checkpoints'
import type { LocalStep } from './task-caller'

const PLOT_CARDS = 'adaptation-plot-cards'
/** Where the checkpoints of a gap pass begin, beside those of the stages. */
const GAP_PASS_INDEX = 500_000

/** The same as long as a stored answer is still one to the same question: it holds all that the author can edit. */
function signatureOf({ leadSelection, toneProfile, bookUnderstanding }: AdaptationRun, { stage, ranges }: CardScan) {
  const { name = '', userNote = '' } = leadSelection ?? {}
  const told = [stage, toneProfile, bookUnderstanding].map((record) => ({ ...record, status: '' }))
  return hashAdaptationSource(stableStringify({ name, userNote, ranges, told }))
}

const cacheKey = (passKind: unknown, signature: unknown, packet: unknown) =>
  [passKind ?? '', signature ?? '', Number(packet) || 0].join(':')

async function readAnswers({ session }: LocalStep): Promise<Map<string, UnknownRecord>> {
  const passes = (await readPasses(session)).filter(
    ({ stage, payload }) => stage === 'plot-cards' && payload.task === PLOT_CARDS,
  )
  return new Map(
    passes.flatMap(({ payload: { passKind, stageSignature, packetIndex, result } }) =>
      isRecord(result) ? [[cacheKey(passKind, stageSignature, packetIndex), result] as const] : [],
    ),
  )
}

export async function passOverStages(step: LocalStep, run: AdaptationRun, onlyGaps: boolean): Promise<void> {
  const { session, each, call } = step
  const scans = onlyGaps ? withoutSharedChapters(cardScansOf(run, true)) : cardScansOf(run, false)
  const passKind = onlyGaps ? 'gap-pass' : 'stage-pass'
  const answers = await readAnswers(step)
  const failures: string[] = []
  let finished = 0
  let isPartial = false

  async function readStage(scan: CardScan): Promise<unknown[]> {
    const { stage, ranges } = scan
    const stageSignature = signatureOf(run, scan)
    const cards: unknown[] = []
    let packetIndex = 0
    for (const range of ranges) {
      const packets = buildChapterRangePackets(session.sourceText.value, run.sourceChapters, range.start, range.end)
      for (const packet of packets) {
        packetIndex += 1
        const action = onlyGaps ? '正在补拆缺口' : '正在按主角阶段拆剧情卡'
        session.progress.value = `${action}：${stage.title}（阶段 ${finished + 1}/${scans.length}）…`
        let result = answers.get(cacheKey(passKind, stageSignature, packetIndex))
        if (!result) {
          const { leadSelection, stages, toneProfile, bookUnderstanding, sourceChapters } = run
          result = await call(PLOT_CARDS, {
            ...{ leadSelection, stages, focusStage: stage, toneProfile, bookUnderstanding },
            coverageGaps: onlyGaps ? [range] : [],
            chapterManifest: chapterManifestForPacket(packet, sourceChapters),
            sourceText: packet,
            adaptationChunkPass: packets.length > 1,
            adaptationChunkIndex: packetIndex,
            adaptationChunkTotal: packets.length,
          })
          const place = { passKind, stageId: stage.id, stageSignature, packetIndex }
          const chunkIndex = (onlyGaps ? GAP_PASS_INDEX : 0) + stage.index * 1000 + packetIndex
          const payload = { task: PLOT_CARDS, kind: 'stage-result', ...place, result }
          await session.checkpoint('plot-cards', payload, chunkIndex)
        }
        isPartial ||= isPartialAiResult(result)
        cards.push(...asList(result.cards))
      }
    }
    return cards
  }

  async function takeStage(scan: CardScan): Promise<void> {
    try {
      const cards = await readStage(scan)
      session.change((held) => takeStageCards(held, scan.stage, cards, onlyGaps ? scan.ranges : undefined))
      finished += 1
      await session.persist()
    } catch (cause) {
      finished += 1
      failures.push(`${scan.stage.title}：${errorMessage(cause, '请求失败')}`)
    }
  }

  await each(scans, ADAPTATION_CHUNK_CONCURRENCY, takeStage)
  session.change((held) => withEndedCardPass(held, isPartial, failures))
  await session.persist()
  const { plotCards: cards = [], stages = [] } = session.run.value ?? {}
  const softCoverage = session.run.value && analyzeAdaptationCardCoverage(session.run.value)
  await session.checkpoint('plot-cards', {
    kind: 'synthesis',
    task: PLOT_CARDS,
    result: { cards },
    stages,
    softCoverage,
  })
  if (onlyGaps) session.messages.success('缺口补拆已增量接回卡池；原有卡片未清空。')
}

export async function makeCardAgain({ session, call }: LocalStep, run: AdaptationRun, cardId: string): Promise<void> {
  const card = run.plotCards.find(({ id }) => id === cardId)
  if (!card) return
  session.progress.value = `正在重新生成剧情卡“${card.title}”…`
  const { leadSelection, stages, toneProfile, bookUnderstanding, sourceChapters } = run
  const { sourceChapterStart: first, sourceChapterEnd: last } = card
  const result = await call(PLOT_CARDS, {
    ...{ leadSelection, stages, toneProfile, bookUnderstanding },
    focusStage: stages.find(({ id }) => id === card.stageId),
    focusCard: card,
    chapterManifest: compactChapterManifest(sourceChapters.filter(({ number }) => number >= first && number <= last)),
    sourceText: buildChapterRangeText(session.sourceText.value, sourceChapters, first, last),
  })
  session.change((held) => takeCard(held, cardId, result, { ...card }))
  await session.persist()
}
