import { ANSWER_CUT, isAiCanceled, requestAnyResult } from '@renderer/ai/client'
import type { Series } from '@renderer/ai/series'
import { trackAi } from '@renderer/ai/tracked'
import { doubtAbout } from '@shared/ai/doubtful-text'
import { withFate } from '@shared/ai/fate'
import { episodesWithin, findEpisode, lacksOutline, resolveFusionGroup } from '@shared/fusion/board'
import { beginScripts, endScripts, failScript, storeScript } from '@shared/fusion/results'
import { buildCompactFusionScriptContext } from '@shared/fusion/script-context'
import { allocationOfEpisode, currentInputFingerprint } from '@shared/fusion/source-material'
import type { FusionEpisodeGroup, FusionEpisodeSlot, FusionWorkspaceState } from '@shared/fusion/types'
import { asText, errorMessage } from '@shared/values'
import type { StudioMessages } from '../messages'
import { type createOutlineGeneration, type GroupPart, groupsOfRange, NO_MATERIAL } from './outlines'
import { beginFusionRun, type FusionRun } from './run'
import { noteAnew, noteMade } from './wanted'

interface ScriptOptions {
  /** Written anew although there are scripts. */
  isRewrite?: boolean
  rewriteInstruction?: string
  /** Why some of the episodes have no outline. They get no script. */
  outlineFailure?: unknown
}

async function writeScript(
  run: FusionRun,
  { id }: FusionEpisodeGroup,
  episodeNumber: number,
  { isRewrite = false, rewriteInstruction = '' }: ScriptOptions,
): Promise<boolean> {
  const inputs = (await run.readInputs(id, [episodeNumber])).get(episodeNumber)
  if (!inputs) return false
  const board = await run.boardToTell([episodeNumber], isRewrite)
  const context = {
    ...run.ofProject(board, [episodeNumber], rewriteInstruction),
    ...buildCompactFusionScriptContext({
      current: board,
      episodeNumber,
      evidence: inputs.evidence,
      allocation: allocationOfEpisode(board, episodeNumber),
      rewriteInstruction,
      includeCurrentCandidate: isRewrite,
    }),
  }
  const { input, settings } = run.task({
    key: `script:${episodeNumber}`,
    label: `第${episodeNumber}集正文`,
    description: '正在根据集纲、原书证据和前后集撰写剧本',
  })
  const failureText = `AI 没有写出第${episodeNumber}集的正文，请重试`
  const request = { task: 'short-drama-fusion-script', clientKey: input.key, settings, context, failureText } as const
  const { script, warnings } = await trackAi(input, async (tracked) => {
    const { result, failure } = await requestAnyResult(request, tracked)
    const screenplay = asText(result.script?.screenplay)
    if (!screenplay.trim()) throw new Error(failure || failureText)
    const { scriptDraft, draft } = findEpisode(run.board(), episodeNumber) ?? {}
    const replaced = scriptDraft?.screenplay
    const given = [replaced, draft?.summary].filter(Boolean).join('\n')
    const doubt = doubtAbout(screenplay, { replaced, given, wishes: rewriteInstruction })
    const kept = replaced ? '已保留原来的正文' : '没有存为正文'
    if (doubt) throw withFate('unusable', new Error(`${doubt}，${kept}。AI 写的在“AI 调用记录”里。`))
    return {
      script: { ...result.script, screenplay },
      warnings: [
        ...(failure === undefined ? [] : [failure || 'AI 返回了正文，但网关附带格式提醒']),
        ...(result.truncated ? [ANSWER_CUT] : []),
      ],
    }
  })
  const result = { script, inputs, instruction: rewriteInstruction.trim(), warnings }
  // A board keeps its own where only that fits, also if its author has gone back there meanwhile.
  const takes = (held: FusionWorkspaceState) => {
    const own = findEpisode(held, episodeNumber)?.scriptDraft
    const isDue = !own || (own.status !== 'candidate' && held === run.board())
    return isDue || currentInputFingerprint(held, episodeNumber, inputs.evidence) === inputs.fingerprint
  }
  const asStep = isRewrite && takes(run.board())
  return run.keep((held) => (takes(held) ? storeScript(held, episodeNumber, result) : held), { asStep })
}

export function createScriptGeneration(
  messages: StudioMessages,
  { generateOutlines }: Pick<ReturnType<typeof createOutlineGeneration>, 'generateOutlines'>,
) {
  /** Scripts of a project are written one after the other. */
  async function whileMarked(run: FusionRun, work: () => Promise<void>): Promise<void> {
    if (run.marks().scripts) return
    run.mark({ scripts: { groupId: '' } })
    try {
      await work()
    } catch (error) {
      messages.error(errorMessage(error, '正文没有生成，请重试'))
    } finally {
      run.mark({ scripts: undefined })
    }
  }

  /**
   * In their order, since each script takes up the one before. One that fails does not end the others. Whoever asks for a
   * single one is there to ask again: it is no series, and does not wait for the line.
   */
  async function generateScriptRange(
    run: FusionRun,
    { group, start, end }: GroupPart,
    options: ScriptOptions,
    series?: Series,
  ): Promise<void> {
    const { isRewrite } = options
    const wanted = series ? run.scriptsWanted(start, end, isRewrite) : episodesWithin(run.board(), start, end)
    const label = start === end ? `第${start}集` : `第${start}-${end}集`
    if (wanted.length === 0) return void messages.info(`${label}没有需要生成的正文。`)
    let made = 0
    const failures: number[] = []
    let error = ''

    async function write(episode: FusionEpisodeSlot): Promise<void> {
      const { episodeNumber } = episode
      // Whoever has taken new outlines back meanwhile has the scripts of the old ones again.
      if (series && run.scriptsWanted(episodeNumber, episodeNumber, isRewrite).length === 0) return void made++
      run.mark({ scripts: { groupId: group.id, episodeNumber } })
      if (options.outlineFailure && lacksOutline(episode)) throw options.outlineFailure
      const request = () => writeScript(run, group, episodeNumber, options)
      if (await (series ? series.order(request) : request())) made++
      else messages.warning(`第${episodeNumber}集仍是原来的正文。新的在“AI 调用记录”里；没改别的话，“重做”会换上。`)
      noteMade(run.projectId, 'script', episode)
    }
    function noteFailure(cause: unknown, { episodeNumber }: FusionEpisodeSlot): void {
      error = errorMessage(cause, `第${episodeNumber}集正文没有生成，请重试`)
      failures.push(episodeNumber)
      run.change(failScript(episodeNumber, error))
    }

    run.change(beginScripts(start, end))
    try {
      if (series) await series.each(wanted, 1, write, noteFailure)
      else for (const one of wanted) await write(one).catch((cause) => isAiCanceled(cause) || noteFailure(cause, one))
    } finally {
      run.change(endScripts(error))
    }
    if (failures.length > 0) messages.error(`第${failures.join('、')}集正文生成失败：${error}`)
    else if (made === wanted.length) messages.success(`${label}正文已生成，预览后可写入正式正文。`)
  }

  async function generateGroupScripts(
    run: FusionRun,
    series: Series,
    part: GroupPart,
    options: ScriptOptions,
  ): Promise<void> {
    const { group, start, end } = part
    let outlineFailure: unknown
    run.takeOver()
    const missing = run.scriptsWanted(start, end, options.isRewrite).filter(lacksOutline)
    const numbers = missing.map(({ episodeNumber }) => episodeNumber).sort((a, b) => a - b)
    run.mark({ scripts: { groupId: group.id } })
    if (missing.length > 0) {
      if (run.board().adaptationRunId) {
        messages.warning(`请先生成第${numbers.join('、')}集集纲，再生成这些集的正文。`)
        return
      }
      // As it is by now: the groups before may have taken an hour.
      const { reviewStatus, instruction } = run.board().groups.find(({ id }) => id === group.id) ?? group
      if (reviewStatus === 'running') {
        messages.warning(`第${start}-${end}集中仍有集纲正在生成，请先选择已有集纲的集，或等待本组集纲完成。`)
        return
      }
      outlineFailure = await generateOutlines(run, group, numbers, instruction, series.order)
      if (isAiCanceled(outlineFailure)) return
    }
    await generateScriptRange(run, part, { ...options, outlineFailure }, series)
  }

  /** The scripts of a range, which may lie in several groups. In a novel the author writes the text. */
  async function generateSelectedEpisodeRange(start: number, end: number, options: ScriptOptions = {}): Promise<void> {
    const run = beginFusionRun()
    if (run.board().projectKind === 'novel') return
    if (!run.hasMaterial()) return void messages.warning(NO_MATERIAL)
    const wanted = run.scriptsWanted(start, end, options.isRewrite)
    if (options.isRewrite) noteAnew(run.projectId, 'script', wanted)
    const generateParts = async (series: Series) => {
      for (const part of groupsOfRange(run.board(), start, end)) {
        if (!series.signal.aborted) await generateGroupScripts(run, series, part, options)
      }
      if (series.signal.aborted && run.isThere()) messages.info('已停止，已完成的正文会保留。')
    }
    await whileMarked(run, () => run.inSeries('scripts', `写第${start}-${end}集正文`, generateParts, wanted.length))
  }

  async function generateEpisodeScript(episodeNumber: number, rewriteInstruction?: string): Promise<void> {
    const run = beginFusionRun()
    const group = resolveFusionGroup(run.board(), episodeNumber)
    if (!group || !findEpisode(run.board(), episodeNumber)) return
    if (!run.hasMaterial(rewriteInstruction)) return void messages.warning(NO_MATERIAL)
    const isRewrite = rewriteInstruction !== undefined
    const options = isRewrite ? { isRewrite, rewriteInstruction: rewriteInstruction.trim() } : {}
    const part = { group, start: episodeNumber, end: episodeNumber }
    await whileMarked(run, () => generateScriptRange(run, part, options))
  }

  return { generateSelectedEpisodeRange, generateEpisodeScript }
}
