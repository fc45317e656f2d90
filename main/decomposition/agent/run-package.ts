// A coordinator dispatches one sub-agent for each unit of the package. Only what the core has stored counts as done.
import { textResult } from '@main/ai/model/tool-agent/agent'
import type { AgentTool } from '@main/ai/model/tool-agent/types'
import { runConcurrent } from '@shared/async/run-concurrent'
import { chaptersById } from '@shared/decomposition/evidence'
import type { DecompositionJob, DecompositionUnit, PackageResult } from '@shared/decomposition/types'
import { errorMessage, parseJson, type UnknownRecord } from '@shared/values'
import { z } from 'zod'
import { type AgentRuntime, converse } from './conversation'
import { COORDINATOR_PROMPT, roleOfUnit } from './prompts'
import { type OpenPackage, runSubAgent } from './sub-agent'

const MAX_SUB_AGENTS = 5
const spawnArguments = z.object({
  tasks: z
    .array(z.object({ unitId: z.string() }))
    .min(1)
    .max(20),
})

type Receipt = { unitId: string; receiptId: string } | { unitId: string; error: string }

/** Models also send the bare ids, one task alone, or the list as JSON text. */
function askedUnitIds({ tasks }: UnknownRecord): Set<string> {
  const list = [parseJson(tasks) ?? tasks].flat().map((task) => (typeof task === 'string' ? { unitId: task } : task))
  return new Set(spawnArguments.parse({ tasks: list }).tasks.map(({ unitId }) => unitId))
}

/** Answers the receipts of the units that were dispatched, and the coordinator's own failure. */
async function coordinate(runtime: AgentRuntime, opened: OpenPackage, units: DecompositionUnit[]) {
  const receipts = new Map<string, Receipt>()
  const isDelivered = () => receipts.size === units.length

  async function dispatch(unit: DecompositionUnit): Promise<Receipt> {
    const unitId = unit.id
    const earlier = receipts.get(unitId)
    if (earlier) return 'error' in earlier ? { unitId, error: '本工作包已派发，将按持久化尝试预算恢复' } : earlier
    const receipt = await runSubAgent(runtime, opened, unit).then(
      (receiptId) => ({ unitId, receiptId }),
      (error) => ({ unitId, error: errorMessage(error, '这一步没有完成') }),
    )
    receipts.set(unitId, receipt)
    return receipt
  }

  const { $schema: _dialect, ...parameters } = z.toJSONSchema(spawnArguments, { io: 'input' })
  const tool: AgentTool = {
    name: 'spawn_subagent',
    label: '派发资产拆解子任务',
    description: '为本工作包的每个单元派发一个固定角色的子任务，tasks 形如 [{unitId}]。只有持久化回执才表示完成。',
    parameters,
    async execute(args) {
      const asked = askedUnitIds(args)
      const unknown = [...asked].filter((unitId) => !units.some(({ id }) => id === unitId))
      if (unknown.length > 0) return textResult({ receipts: [], error: `未知单元：${unknown.join(',')}` })
      const answers: Receipt[] = []
      const wanted = units.filter(({ id }) => asked.has(id))
      await runConcurrent(wanted, MAX_SUB_AGENTS, async (unit) => answers.push(await dispatch(unit)))
      return textResult({ receipts: answers }, isDelivered())
    },
  }

  const list = JSON.stringify(units.map((unit) => ({ unitId: unit.id, role: roleOfUnit(unit), title: unit.title })))
  const task = `工作包单元：\n${list}\n请一次 spawn_subagent 覆盖全部单元。`
  const assignment = { jobId: opened.job.id, systemPrompt: COORDINATOR_PROMPT, task, tool, isDelivered }
  return { receipts, ...(await converse(runtime, { ...assignment, isCoordinator: true })) }
}

/** Reads once for all sub-agents: readers need their own chapters, archivists quote from the whole book. */
async function readSources({ core }: AgentRuntime, job: DecompositionJob, unitIds: string[]) {
  const own = job.chunks.filter(({ id }) => unitIds.includes(id)).flatMap(({ chapterIds }) => chapterIds)
  return {
    chapters: chaptersById(await core('chapters', job.id, job.phase === 'integrate' ? undefined : own)),
    registry: job.phase === 'read' ? undefined : await core('registry', job.id),
  }
}

export async function runPackage(
  runtime: AgentRuntime,
  job: DecompositionJob,
  unitIds: string[],
): Promise<PackageResult> {
  const { core } = runtime
  const units = unitIds.map((unitId) => {
    const unit = job.units[unitId]
    if (!unit) throw new Error(`单元 ${unitId} 不属于任务`)
    return unit
  })
  const sources = await readSources(runtime, job, unitIds)
  const opened = { ...(await core('openPackage', job.id, unitIds)), ...sources }
  const { attemptId } = opened
  const { receipts, failure } = await coordinate(runtime, opened, units)

  const stored = await core('get', job.id)
  const missing = unitIds.filter((unitId) => stored.units[unitId]?.status !== 'done')
  if (missing.length === 0) {
    await core('finishPackage', job.id, attemptId)
    return { attemptId, submitted: unitIds, failed: [] }
  }
  const unitErrors: Record<string, string> = {}
  for (const unitId of missing) {
    const receipt = receipts.get(unitId)
    const error = receipt && 'error' in receipt ? receipt.error : failure
    if (error) unitErrors[unitId] = error
  }
  const [first] = Object.values(unitErrors)
  await core('finishPackage', job.id, attemptId, { error: first ?? '工作包仍有未完成单元', unitErrors })
  throw new Error(first ?? `工作包仍有未完成单元：${missing.join(', ')}`)
}
