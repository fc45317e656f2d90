import { flawOf, isAiCanceled } from '@renderer/ai/client'
import { roomOnLine } from '@renderer/ai/context/rooms'
import type { Series } from '@renderer/ai/series'
import { requestTrackedAi } from '@renderer/ai/tracked'
import { fateOf, tellsOfLine, withFate } from '@shared/ai/fate'
import { refusedBy } from '@shared/ai/refusal'
import { type BoardChange, changeGroup, findEpisode, resolveFusionGroup } from '@shared/fusion/board'
import { withLedger } from '@shared/fusion/continuity'
import { buildFusionOutlineBatchContext, buildFusionOutlinePromptContext } from '@shared/fusion/outline-context'
import { beginGroup, endGroup, storeOutline } from '@shared/fusion/results'
import type { FusionEpisodeGroup, FusionEpisodeSlot } from '@shared/fusion/types'
import { errorMessage, uniqueTrimmedList } from '@shared/values'
import type { StudioMessages } from '../messages'
import { beginFusionRun, type FusionRun } from './run'
import { noteAnew, noteMade, wants } from './wanted'

const EPISODE_TIMEOUT_MS = 300_000
const TEXT_ROOM = 40_000
export const NO_MATERIAL = '融合画布上还没有剧情块，也没有创作要求：请先放上剧情块，或者写下你想要什么样的故事。'

/** Those without an outline, or all that are to be rewritten. One that is on its way need not be paid for twice. */
function wantedNumbers(run: FusionRun, start: number, end: number, rewritten?: FusionEpisodeSlot[]): number[] {
  run.takeOver()
  const asked = rewritten ?? run.board().episodes.filter(wants(run.projectId, 'outline'))
  const isDue = (number: number) => number >= start && number <= end && !run.marks().outlines.includes(number)
  return asked.map(({ episodeNumber }) => episodeNumber).filter(isDue)
}

export interface GroupPart {
  group: FusionEpisodeGroup
  start: number
  end: number
}

/** What is there already is paid for again only in a rewrite. */
interface OutlineRange {
  start: number
  end: number
  isRewrite?: boolean
}

/** The groups that a range touches, each with its part of the range. */
export function groupsOfRange(
  { groups }: { groups: readonly FusionEpisodeGroup[] },
  start: number,
  end: number,
): GroupPart[] {
  return groups
    .filter(({ startEpisode, endEpisode }) => startEpisode <= end && endEpisode >= start)
    .map((group) => ({ group, start: Math.max(start, group.startEpisode), end: Math.min(end, group.endEpisode) }))
}

async function whileMarked<Result>(run: FusionRun, numbers: readonly number[], work: () => Promise<Result>) {
  run.mark({ outlines: [...run.marks().outlines, ...numbers] })
  try {
    return await work()
  } finally {
    run.mark({ outlines: run.marks().outlines.filter((number) => !numbers.includes(number)) })
  }
}

/** One request for all these episodes, so that they are planned as one stretch. */
async function requestGroup(
  run: FusionRun,
  { id, startEpisode, endEpisode }: FusionEpisodeGroup,
  numbers: readonly number[],
  instruction: string,
): Promise<string | undefined> {
  const { unit, outline, outlineShort } = run.words
  const inputs = await run.readInputs(id, numbers)
  const board = await run.boardToTell(numbers)
  const { input, settings } = run.task({
    key: `outlines:${startEpisode}-${endEpisode}`,
    label: `融合第${numbers[0]}-${numbers.at(-1)}${unit}`,
    description: `正在根据原书证据和剧情卡连续生成 ${numbers.length} ${unit}${outline}`,
  })
  const { result } = await requestTrackedAi(input, {
    task: 'short-drama-fusion-outline-batch',
    settings,
    context: {
      ...run.ofProject(board, numbers, instruction),
      ...buildFusionOutlineBatchContext({
        board,
        group: board.groups.find((group) => group.id === id),
        episodes: numbers.flatMap((number) => findEpisode(board, number) ?? []),
        evidence: [...inputs.values()].map(({ evidence }) => evidence),
        instruction,
        textRoom: roomOnLine(TEXT_ROOM),
      }),
    },
    failureText: `${outlineShort}生成失败`,
  })
  const told = { through: numbers.at(-1) ?? 0, written: 'outline' } as const
  const { episodes, continuityLedger: ledger, refusal } = result
  const missing: number[] = []
  // One by one, since only what takes the place of another is a step. What is new stays when that is taken back.
  for (const [number, noted] of inputs) {
    const outline = episodes.findLast((one) => one.episodeNumber === number && one.summary.trim())
    const slot = findEpisode(run.board(), number)
    if (outline && slot) {
      const store: BoardChange = (held) => storeOutline(withLedger(held, ledger, told), outline, noted, instruction)
      run.keep(store, { asStep: !!slot.draft })
      noteMade(run.projectId, 'outline', slot)
    } else missing.push(number)
  }
  if (missing.length > 0) {
    const text = `第${missing.join('、')}${unit}未返回${outlineShort}`
    throw refusal
      ? withFate('refused', new Error(`${text}。${refusedBy(refusal).message}`))
      : withFate('unusable', new Error(text))
  }
  return flawOf(result)
}

/** The form opens with what is asked of all episodes. Only what its author has changed there is for those of the range. */
function wishAlone(text: string, ofAll: string): string {
  const known = new Set(ofAll.split('\n').map((line) => line.trim()))
  const own = text.split('\n').filter((line) => !known.has(line.trim()))
  return own.join('\n').trim()
}

/** What the author has asked of one group still holds when he orders several. What is asked of all stands beside it. */
function wishFor(run: FusionRun, groupId: string, wish: string): string {
  const { groups, globalInstruction } = run.board()
  const ofGroup = groups.find(({ id }) => id === groupId)?.instruction.trim()
  return ofGroup ? uniqueTrimmedList([ofGroup, wish !== globalInstruction.trim() && wish]).join('\n') : wish
}

export function createOutlineGeneration(messages: StudioMessages) {
  /**
   * The outlines of some episodes of a group. Answers what has failed, if anything, which then stands at the group. Whoever
   * asks for one group is there to ask again, so only a range waits for the line.
   */
  async function generateOutlines(
    run: FusionRun,
    group: FusionEpisodeGroup,
    numbers: readonly number[],
    instruction: string,
    order: Series['order'] = (request) => request(),
  ): Promise<unknown> {
    const { unit, outlineShort } = run.words
    if (run.board().groups.find(({ id }) => id === group.id)?.reviewStatus === 'running') {
      const busy = `第${group.startEpisode}-${group.endEpisode}${unit}的${outlineShort}正在生成，请等它完成。`
      messages.warning(busy)
      return new Error(busy)
    }
    run.change(beginGroup(group.id))
    let error = ''
    try {
      const flaw = await whileMarked(run, numbers, () => order(() => requestGroup(run, group, numbers, instruction)))
      if (flaw) messages.warning(flaw)
      return undefined
    } catch (cause) {
      if (!isAiCanceled(cause)) error = errorMessage(cause, `${outlineShort}生成失败`)
      if (error && !run.isThere()) messages.error(error)
      return cause
    } finally {
      run.change(endGroup(group.id, error))
    }
  }

  async function generateGroup(
    groupId: string,
    instruction: string,
    { start, end, isRewrite }: OutlineRange,
  ): Promise<void> {
    const run = beginFusionRun()
    const group = run.board().groups.find(({ id }) => id === groupId)
    if (!group) return
    if (!run.hasMaterial(instruction)) return void messages.warning(NO_MATERIAL)
    run.change((board) => changeGroup(board, groupId, (held) => ({ ...held, instruction })))
    const { unit, outlineShort } = run.words
    const rewritten = isRewrite ? run.rewritable(start, end) : undefined
    const numbers = wantedNumbers(run, start, end, rewritten)
    if (rewritten) noteAnew(run.projectId, 'outline', rewritten)
    if (numbers.length === 0) messages.info(`第${start}-${end}${unit}没有需要生成的${outlineShort}。`)
    else if (!(await generateOutlines(run, group, numbers, instruction)))
      messages.success(`第${start}-${end}${unit}${outlineShort}已生成。`)
  }

  async function generateOutlineRange({ start, end, isRewrite }: OutlineRange, instruction = ''): Promise<void> {
    const run = beginFusionRun()
    const rewritten = isRewrite ? run.rewritable(start, end) : undefined
    const parts = groupsOfRange(run.board(), start, end).filter(
      (part) => wantedNumbers(run, part.start, part.end, rewritten).length > 0,
    )
    const { unit, outlineShort, groupWord } = run.words
    if (run.isInSeries('outlineRange')) return
    if (!run.hasMaterial(instruction)) return void messages.warning(NO_MATERIAL)
    if (parts.length === 0) return void messages.info(`第${start}-${end}${unit}没有需要生成的${outlineShort}。`)
    const failures = new Map<string, string[]>()
    const { globalInstruction, targetEpisodeCount } = run.board()
    const isForAll = start <= 1 && end >= targetEpisodeCount
    const wish = isForAll ? instruction.trim() : wishAlone(instruction, globalInstruction)
    if (isForAll) run.change((board) => ({ ...board, globalInstruction: wish }))
    if (rewritten) noteAnew(run.projectId, 'outline', rewritten)

    async function generatePart({ group, ...part }: GroupPart, order: Series['order']): Promise<void> {
      const numbers = wantedNumbers(run, part.start, part.end, rewritten)
      const wished = wishFor(run, group.id, wish)
      const failure = numbers.length > 0 && (await generateOutlines(run, group, numbers, wished, order))
      if (failure) throw failure
    }
    function noteFailure(failure: unknown, part: GroupPart): void {
      const reason = errorMessage(failure)
      failures.set(reason, [...(failures.get(reason) ?? []), `${part.start}-${part.end}`])
      // What nobody can name would meet the next group too.
      if (!fateOf(failure) && !tellsOfLine(failure)) throw failure
    }

    const label = `生成第${start}-${end}${unit}${outlineShort}`
    const generateParts = async ({ signal, order, each }: Series) => {
      await each(parts, 1, (part) => generatePart(part, order), noteFailure)
      return signal.aborted
    }
    const isStopped = await run.inSeries('outlineRange', label, generateParts).catch(() => false)
    if (!run.isThere()) return
    const missing = [...failures].map(
      ([reason, ranges]) => `第${ranges.join('、')}${unit}${outlineShort}没有全部生成：${reason}`,
    )
    if (isStopped) messages.info(`已停止，已完成的${groupWord}会保留。`)
    else if (failures.size === 0) messages.success(`第${start}-${end}${unit}${outlineShort}已生成。`)
    else messages.error(missing.join('\n'))
  }

  /** Answers whether the outline is there. */
  async function generateSingleEpisode(episodeNumber: number, instruction: string): Promise<boolean> {
    const run = beginFusionRun()
    const { unit, outline, outlineShort } = run.words
    const group = resolveFusionGroup(run.board(), episodeNumber)
    const failureText = `单${unit}融合失败`
    if (!group || run.marks().outlines.includes(episodeNumber)) return false
    if (!run.hasMaterial(instruction)) {
      messages.warning(NO_MATERIAL)
      return false
    }

    async function request(groupId: string): Promise<void> {
      const noted = (await run.readInputs(groupId, [episodeNumber])).get(episodeNumber)
      const board = await run.boardToTell([episodeNumber])
      const episode = findEpisode(board, episodeNumber)
      if (!noted || !episode) return
      const { input, settings } = run.task(
        {
          key: `episode:${episodeNumber}`,
          label: `融合第${episodeNumber}${unit}`,
          description: `正在根据原书证据和剧情卡生成${outline}`,
        },
        EPISODE_TIMEOUT_MS,
      )
      const { result } = await requestTrackedAi(input, {
        task: 'short-drama-fusion-episode',
        settings,
        context: {
          ...run.ofProject(board, [episodeNumber], instruction),
          ...buildFusionOutlinePromptContext({
            board,
            episode,
            group: resolveFusionGroup(board, episodeNumber),
            evidence: noted.evidence,
            instruction,
            textRoom: roomOnLine(TEXT_ROOM),
          }),
        },
        failureText,
      })
      if (!result.episode.summary.trim()) throw new Error(`AI 未返回可用的${outlineShort}正文`)
      const flaw = flawOf(result)
      if (flaw) messages.warning(flaw)
      run.keep(
        (held) => {
          const stored = storeOutline(held, { ...result.episode, episodeNumber }, noted, instruction)
          const told = { through: episodeNumber, written: 'outline' } as const
          return changeGroup(withLedger(stored, result.continuityLedger, told), groupId, (entry) =>
            entry.reviewStatus === 'running' ? entry : { ...entry, reviewStatus: 'ready' },
          )
        },
        { asStep: true },
      )
    }

    try {
      await whileMarked(run, [episodeNumber], () => request(group.id))
      messages.success(`第${episodeNumber}${unit}已生成，确认后可应用到正式${outlineShort}。`)
      return true
    } catch (error) {
      if (!isAiCanceled(error)) messages.error(errorMessage(error, failureText))
      return false
    }
  }

  return { generateOutlines, generateGroup, generateOutlineRange, generateSingleEpisode }
}
