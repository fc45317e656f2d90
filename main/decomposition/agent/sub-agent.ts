import { textResult } from '@main/ai/model/tool-agent/agent'
import { CONTEXT_BUDGET_EXCEEDED, requestSize, requestTokenLimit } from '@main/ai/model/tool-agent/request-size'
import { tansyModel } from '@main/ai/model/tool-agent/tansy-model'
import type { AgentTool } from '@main/ai/model/tool-agent/types'
import { isRefusal } from '@shared/ai/refusal'
import type { ChaptersById } from '@shared/decomposition/evidence'
import {
  CARD_SCHEMAS,
  MAX_CARDS_PER_SUBMISSION,
  ReadingBatchSchema,
  RegistrySubmissionSchema,
} from '@shared/decomposition/schemas'
import type { AssetRegistry, DecompositionJob, DecompositionUnit } from '@shared/decomposition/types'
import { readingCheckpointId } from '@shared/decomposition/units'
import {
  decompositionCallOutputTokens,
  decompositionChaptersPerSubmission,
  tansyCapacity,
} from '@shared/long-text-decomposition/output-budget'
import { errorMessage, parseJson, type UnknownRecord } from '@shared/values'
import { z } from 'zod'
import { type AgentRuntime, converse } from './conversation'
import { archivistMaterial, readerMaterial, registrarMaterial } from './material'
import { unitPrompt } from './prompts'

/** However large the window, more than this is paid for and not read with care. */
const MAX_MATERIAL_TOKENS = 100_000

/** What the sub-agents of one package share. */
export interface OpenPackage {
  job: DecompositionJob
  attemptId: string
  chapters: ChaptersById
  /** Absent while the job is reading. */
  registry?: AssetRegistry
}

function submissionSchema({ kind, topic }: DecompositionUnit): z.ZodType {
  if (kind !== 'assets' || !topic) return kind === 'registry' ? RegistrySubmissionSchema : ReadingBatchSchema
  const card: z.ZodObject = CARD_SCHEMAS[topic]
  const cards = z.array(card.omit({ chapterTitles: true }).partial()).max(MAX_CARDS_PER_SUBMISSION)
  return z.object({ kind: z.literal(kind), topic: z.literal(topic), cards })
}

function submissionToolParameters(unit: DecompositionUnit): UnknownRecord {
  const { $schema: _dialect, ...schema } = z.toJSONSchema(z.object({ submission: submissionSchema(unit) }), {
    io: 'input',
  })
  return schema
}

/** Answers the id of the unit's receipt, and fails without one. */
export async function runSubAgent(
  runtime: AgentRuntime,
  opened: OpenPackage,
  unit: DecompositionUnit,
): Promise<string> {
  const { core, model } = runtime
  const { job, attemptId, chapters, registry } = opened
  const capacity = tansyCapacity(model)
  const chunk = job.chunks.find(({ id }) => id === unit.id)
  // A continued job does not pay twice for a chapter.
  let remaining = chunk?.chapterIds.filter((id) => job.units[readingCheckpointId(chunk, id)]?.status !== 'done') ?? []
  let receiptId: string | undefined
  let refusal: string | undefined

  const tool: AgentTool = {
    name: 'submit_unit',
    label: '保存单元成果',
    description: '校验并保存本单元的成果。只有 saved 为 true 的回执才算完成；被拒绝时按 error 改正后重交。',
    parameters: submissionToolParameters(unit),
    async execute(args) {
      if (receiptId) return textResult({ saved: true, receiptId }, true)
      try {
        const fence = { jobId: job.id, unitId: unit.id, attemptId, outputVersion: job.outputVersion }
        // Some models write a nested argument as a JSON text.
        const given = parseJson(args.submission) ?? args.submission ?? args
        const { id, submission } = await core('submit', {
          ...fence,
          inputRevision: unit.inputRevision,
          submission: given,
        })
        refusal = undefined
        const read = submission.kind === 'reading-batch' ? submission.data.cards.map((card) => card.chapterId) : []
        remaining = remaining.filter((chapterId) => !read.includes(chapterId))
        if (remaining.length === 0) receiptId = id
        const nextBatch = remaining.slice(0, decompositionChaptersPerSubmission(capacity))
        return textResult(
          { saved: true, receiptId: id, ...(!receiptId && { remaining, nextBatch }) },
          Boolean(receiptId),
        )
      } catch (error) {
        refusal = errorMessage(error)
        return textResult({ saved: false, error: refusal })
      }
    },
  }

  function buildEvidence(systemPrompt: string): object {
    if (chunk) return readerMaterial(chunk, remaining, chapters)
    if (!registry) throw new Error('阅读块不存在')
    // One reply must fit beside the material, or a refused submission could not be corrected.
    const { tokens } = requestSize({ systemPrompt, messages: [], tools: [tool] })
    const room = requestTokenLimit(tansyModel(model)) - tokens
    const reply = Math.min(room / 2, decompositionCallOutputTokens(capacity))
    const maxTokens = Math.min(room - reply, MAX_MATERIAL_TOKENS)
    if (!unit.topic) return registrarMaterial(registry, maxTokens)
    const entries = registry[unit.topic].filter(({ id, ignored }) => !ignored && (unit.entryIds?.includes(id) ?? true))
    return archivistMaterial(entries, chapters, maxTokens)
  }

  await core('beginUnit', job.id, unit.id)
  for (;;) {
    const unread = remaining.length
    const systemPrompt = unitPrompt(job, unit, capacity, unread)
    const task = JSON.stringify({ unitId: unit.id, title: unit.title, evidence: buildEvidence(systemPrompt) })
    const isDelivered = () => receiptId !== undefined
    const { failure, hasBrokenOff } = await converse(runtime, { jobId: job.id, systemPrompt, task, tool, isDelivered })
    if (receiptId) return receiptId
    // A reader whose own replies have filled the window begins anew with the chapters that are left.
    if (failure === CONTEXT_BUDGET_EXCEEDED && remaining.length < unread) continue
    // A failure of the line decides whether another attempt can help, so it goes before a refused submission.
    const isDecisive = hasBrokenOff || isRefusal(failure)
    throw new Error((isDecisive ? failure : (refusal ?? failure)) ?? '模型没有交出这一步的成果')
  }
}
