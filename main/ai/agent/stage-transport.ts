// A long storyboard does not fit into one reply. These instructions tell the model which stretch of it is due now.
import { isScriptSplitTask } from '@shared/ai/task-kinds'
import type { AiTaskContext, AiTaskPayload } from '@shared/ai/types'
import {
  isStoryboardSegmentRepairTask,
  resolveScriptSplitStage,
  resolveStoryboardFocusedPhase,
  type StagedSplitKind,
} from '@shared/storyboard/split-profiles'
import { finiteNumber } from '@shared/values'

/**
 * Stands in for the stage texts altogether, since a segment repair is asked for one segment and no
 * batch.
 */
const SEGMENT_REPAIR =
  '本次只输出目标视频段，并逐条修正列出的全部问题。不要输出其他视频段，也不要输出自检；与前后两段的人物位置、动作和情绪必须保持连续。'

/**
 * Counts as 1 what finiteNumber has no number for, cuts off the fraction and lifts anything below
 * 1 to 1. So 7 with three digits gives 007, 2.9 with two gives 02, and 1234 stays whole because
 * padStart never shortens.
 */
function padded(value: unknown, digits: number): string {
  return String(Math.max(1, Math.trunc(finiteNumber(value) ?? 1))).padStart(digits, '0')
}

/**
 * Built anew for each call, because three of the later texts carry the number of the next unit
 * from the context. The Record type makes a new kind fail to compile until it has both texts.
 */
function instructions(context: AiTaskContext): Record<StagedSplitKind, { first: string; later: string }> {
  return {
    focused: {
      first:
        '当前是第 1 阶段：只输出导演规划和需要锁定的章节，随后输出一个 VQ_STORYBOARD_PLAN_JSON 控制块。不要输出任何视频镜头表，也不要输出自检。',
      later:
        '当前是第 2 阶段：只输出本批连续的视频镜头块。严格遵守只读的规划、连续性尾段和已完成分段目录；是否输出最终自检，以本批的批次状态为准。',
    },
    dual: {
      first: '本次只输出所选 Skill 从文档开头到“分镜图生成列表”完整结束为止的内容，其后的交付章节一律不要输出。',
      later: '本次输出“分镜图生成列表”之后剩余的全部章节。此前的内容不要重复，也不要改写。',
    },
    tarvik: {
      first: '本次只输出青崖 Skill 自身规定的“阶段A总控”。用户已授权宿主随后自动继续阶段B，无需停下来征求确认。',
      later: '用户已明确授权继续。本次只完整输出该 Skill 的“阶段B按场次出稿”，写完即停，不要进入阶段C。',
    },
    fenwei: {
      first:
        '从头执行氛围分镜 Skill。能一次交付完就一次交付；否则交付合规的第一批，并用 VQ_FENWEI_BATCH 控制标记声明下一个片段编号和片段总数。',
      later: `本次只输出尚未交付的下一批，从片段 ${padded(context.scriptSplitFenweiNextSegment, 3)} 开始，不要重复此前批次的任何内容。结尾用 VQ_FENWEI_BATCH 声明 continue 或 complete。`,
    },
    fine: {
      first:
        '本次输出精细分镜的全局规划、完整的 B 单元索引，以及第一批（最多 4 个）B 单元。尚未写完时，用 VQ_FINE_STORYBOARD 声明 next=Bxx 和 total=N。',
      later: `本次只输出下一批，从 B${padded(context.scriptSplitFineStoryboardNextUnit, 2)} 开始，不要重复此前批次的任何内容。结尾用 VQ_FINE_STORYBOARD 声明 continue 或 complete。`,
    },
    shotlist: {
      first:
        '本次输出工业镜头表的全局视听签名、场景轴线基准、资产表、完整的 SL 单元索引，以及第一批（最多 4 个）SL 单元。尚未写完时，用 VQ_SHOTLIST 声明 next=SLxx 和 total=N。',
      later: `本次只输出下一批，从 SL${padded(context.scriptSplitShotlistNextUnit, 2)} 开始，不要重复此前批次的任何内容。结尾用 VQ_SHOTLIST 声明 continue 或 complete。`,
    },
  }
}

/**
 * The repair check comes first, so a repair gets its own text even where its context would also
 * resolve to a stage.
 */
function stageInstruction(payload: AiTaskPayload): string {
  if (isStoryboardSegmentRepairTask(payload)) return SEGMENT_REPAIR
  const stage = resolveScriptSplitStage(payload.context)
  return stage ? instructions(payload.context)[stage.kind][stage.step] : ''
}

/**
 * The empty first entry sets the heading off by a blank line, as the system prompt joins its
 * blocks with a single line break. Without an instruction the result is an empty string, which
 * that join drops.
 */
export function buildScriptSplitStageTransportBlock(payload: AiTaskPayload): string {
  const instruction = isScriptSplitTask(payload.task) && stageInstruction(payload)
  if (!instruction) return ''
  return [
    '',
    '## 当前 Skill 的可靠传输阶段',
    '',
    instruction,
    '分阶段只改变本次传输的起止边界，不改变所选 Skill 自身的章节名称、字段、表格、内容规则和最终顺序。',
  ].join('\n')
}

export const isFocusedBatch = (payload: AiTaskPayload) => resolveStoryboardFocusedPhase(payload) === 'batch'
