// An author who plans his drama on a fusion board.

import { useConfirm } from '@renderer/design/confirm'
import { asInProject } from '@renderer/fusion/formal-texts'
import type { GenerationRequest } from '@renderer/fusion/generation/request'
import { useFusionActions } from '@renderer/fusion/use-fusion-actions'
import { useFusionBoard } from '@renderer/fusion/use-fusion-board'
import { useFusionDrag } from '@renderer/fusion/use-fusion-drag'
import type { AiTaskPayload } from '@shared/ai/types'
import { bookOf } from '@shared/chapters/book'
import type { FusionEpisodeSlot, FusionWorkspaceState } from '@shared/fusion/types'
import { fusionWords } from '@shared/fusion/words'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { asList, asRecord, asText } from '@shared/values'
import { vi } from 'vitest'
import { effectScope, ref } from 'vue'
import type { Random } from '../../torture/random'
import { Author, Fault, settled } from '../author'
import type { Host, Page } from '../host'
import { numberOf, plotsIn, sentencesIn } from '../marks'

const WORDS = fusionWords('short-drama')

/** What a script is written from. */
export const cardOf = ({ episodeNumber, draft, dirty, sourceBlocks }: FusionEpisodeSlot): string =>
  [episodeNumber, draft?.summary, dirty, ...sourceBlocks.map(({ id }) => id)].join()

export type BoardPage = ReturnType<Planner['open']>

export class Planner extends Author {
  /** Episodes of the board that have another outline because he wanted just that. */
  readonly ordered = new Set<number>()
  /** Episodes and cards that got their outline or script with no rewriting. No 撤销 takes it back. */
  readonly paid = new Set<number | string>()
  /** What the page has asked and told him in this step. He agrees to everything. */
  questions: string[] = []
  notes: string[] = []
  #random!: Random
  #isRewrite = false
  #fault: Fault | undefined

  constructor(host: Host, page: Page) {
    super(host, page, 'short-drama')
  }

  override async begin(): Promise<void> {
    const request = { projectKind: 'short-drama', targetPlatform: '', dramaMode: 'domestic' } as const
    this.store.createFusionProject({ ...request, targetEpisodeCount: 24 })
    this.projectId = this.store.selectedProjectId
    this.host.channels.handle('generateAi', async (order) => ({
      ...{ success: true, result: this.#answer(order), meta: normalizeAiRun({ id: 'run' }) },
    }))
    await this.save()
  }

  get board(): FusionWorkspaceState {
    return this.store.fusionWorkspace!
  }
  /** As the cards of the page show them. */
  get slots(): FusionEpisodeSlot[] {
    return this.board.episodes.map((slot) => asInProject(this.store, slot))
  }

  /** Opens the page, does something there, and leaves it. */
  async plan(random: Random, work: (page: BoardPage) => unknown): Promise<unknown> {
    this.#random = random
    this.#fault = undefined
    this.#isRewrite = false
    this.questions = []
    this.notes = []
    this.store.showView('fusion-studio')
    const scope = effectScope(true)
    try {
      const done = await work(scope.run(() => this.open())!)
      await this.wait()
      if (this.#fault) throw this.#fault
      return done
    } finally {
      scope.stop()
      this.trail.push(...[...this.questions, ...this.notes].map((text) => `  ${text}`))
    }
  }

  /** He corrects the plan, too. What the board has still to bring between them keeps its numbers. */
  override async renumber(): Promise<void> {
    const { episodes } = this.board
    const toCome = episodes.findIndex(({ appliedAt }) => !appliedAt)
    if (toCome >= 0 && episodes.slice(toCome).some(({ appliedAt }) => appliedAt)) return
    await super.renumber()
    const { chapters, store } = this
    for (const chapter of chapters) {
      const item = bookOf(store).itemOf(chapter)
      if (item && numberOf(item.title) !== numberOf(chapter.title))
        store.updateOutlineItem(item.id, { title: chapter.title })
    }
    await this.save()
  }

  /** Until all that he has ordered is there. */
  async wait(): Promise<void> {
    do await settled()
    while (this.store.runningAiTasks.length > 0)
  }

  open() {
    vi.mocked(useConfirm).mockReturnValue(async ({ title }) => this.questions.push(title) > 0)
    const note = (text: unknown) => this.notes.push(String(text))
    const messages = { success: note, info: note, warning: note, error: note }
    const dialogs = { ask: (request: GenerationRequest) => this.#order(request), closePreview() {} }
    return {
      studio: useFusionBoard(),
      actions: useFusionActions(ref(WORDS), messages, dialogs),
      drag: useFusionDrag(() => [], messages),
    }
  }

  /** Mostly he leaves the form as it opens. */
  #order({ title, range = { min: 1, max: 1, start: 1, end: 1 }, rewriteQuestion, submit }: GenerationRequest): void {
    let { start, end } = range
    if (this.#random.chance(0.2)) {
      start = this.#random.between(range.min, range.max)
      end = this.#random.between(start, range.max)
    }
    const isRewrite = rewriteQuestion?.({ start, end }) !== undefined
    if (isRewrite) for (let at = start; at <= end; at++) this.ordered.add(at)
    this.#isRewrite = isRewrite || title.startsWith('重写')
    void submit({ start, end, instruction: '让女主先赢一次', isRewrite })
  }

  /** The model has another plot each time. */
  #answer({ task, context }: AiTaskPayload) {
    this.#checkRequest(task, context)
    const outline = (episodeNumber: unknown) => ({
      ...{ episodeNumber, title: this.name(), wordTarget: '800', conflict: '两人反目' },
      ...{ summary: `${this.plot()}当众烧了那本账。`, endingHook: '', sourceEvidenceRefs: [], dialogueAnchors: [] },
    })
    if (task === 'short-drama-fusion-episode') return { episode: outline(context.episodeNumber), continuityLedger: '' }
    const { episodes } = this.board
    if (task === 'short-drama-fusion-outline-batch') {
      const asked = asList(context.episodes).map((each) => asRecord(each).episodeNumber)
      for (const { episodeNumber, draft } of episodes)
        if (!draft && asked.includes(episodeNumber)) this.paid.add(episodeNumber)
      return { episodes: asked.map(outline) }
    }
    const slot = episodes.find(({ episodeNumber }) => episodeNumber === context.episodeNumber)!
    if (!this.#isRewrite) this.paid.add(cardOf(slot))
    const lines = [`第${context.episodeNumber}集`, ...this.sentences(this.#random, 2, 5)]
    return { script: { screenplay: lines.join('\n') } }
  }

  #checkRequest(task: string, context: AiTaskPayload['context']): void {
    const request = JSON.stringify(context)
    const fail = (kind: string, details: string) => {
      this.#fault ??= new Fault(kind, `${task} of ${context.episodeNumber}: ${details}`)
    }
    const { store, chapters, board } = this
    const scripts = board.episodes.map(({ scriptDraft }) => scriptDraft?.screenplay ?? '')
    const texts = sentencesIn([...chapters.flatMap(({ id }) => this.textOf(id)), ...scripts].join())
    const old = sentencesIn(request).find((mark) => !texts.includes(mark))
    if (old) fail('told-old-text', old)
    if (task !== 'short-drama-fusion-script') return
    const at = board.episodes.findIndex(({ episodeNumber }) => episodeNumber === context.episodeNumber)
    const waiting = board.episodes.filter(({ draft }, place) => place === at || draft?.status === 'candidate')
    const present = [...store.outlineItems, ...chapters, ...waiting.flatMap(({ draft }) => draft ?? [])]
    const plots = plotsIn(present.map(({ summary = '' }) => summary).join())
    const oldPlot = plotsIn(request).find((mark) => !plots.includes(mark))
    if (oldPlot) fail('told-old-plot', `${oldPlot} in ${request}`)

    const [former, asked] = [at - 1, at].map((place) =>
      bookOf(store).chapterOf(board.episodes[place]?.outlineItemId ?? ''),
    )
    const before = asked && chapters[chapters.indexOf(asked) - 1]
    const ending = before && sentencesIn(this.textOf(before.id).join()).at(-1)
    const previous = asList(context.neighborEpisodes)
      .map(asRecord)
      .find(({ direction }) => direction === 'previous')
    // What waits on the board is newer, or comes between them.
    const isWaiting = !former || board.episodes.some(({ scriptDraft }) => scriptDraft?.status === 'candidate')
    if (ending && !isWaiting && !asText(previous?.screenplayTail).includes(ending))
      fail('told-no-end', `${before.title} ends with ${ending}, told is ${JSON.stringify(previous)}`)
  }

  /** The board as its author sees it. */
  portrayBoard(): string {
    const { groups, episodes, stagedSources } = this.board
    const ids = (sources: readonly { id: string }[]) => sources.map(({ id }) => id).join()
    const lines = episodes.map(({ episodeNumber, draft, scriptDraft, sourceBlocks }) =>
      [episodeNumber, draft?.title, draft?.summary, ids(sourceBlocks), scriptDraft?.screenplay].join(' | '),
    )
    return [ids(stagedSources), ...groups.map(({ macroSources }) => ids(macroSources)), ...lines].join('\n')
  }

  override async reopen(): Promise<void> {
    const before = this.portrayBoard()
    await super.reopen()
    const after = this.portrayBoard()
    if (before !== after) throw new Fault('board-reopen', `\n${before}\n  became\n${after}`)
  }
}
