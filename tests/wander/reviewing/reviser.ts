// An author who has his scripts reviewed, and knows what he has made of each suggestion.
import type { AiTaskPayload } from '@shared/ai/types'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import type { ShortDramaReviewDiagnostic, ShortDramaReviewFinding } from '@shared/review/types'
import type { Random } from '../../torture/random'
import { Author, Fault, settled } from '../author'
import type { Host, Page } from '../host'
import { linesIn, sentencesIn } from '../marks'
import { type Desk, openDesk } from './desk'
import { createReviewer } from './reviewer'

export interface Suggestion
  extends Pick<ShortDramaReviewFinding, 'id' | 'title' | 'category' | 'sourceText' | 'replacementText'> {
  /** Its lines with those beside them, as they were reviewed. */
  surroundings: string
  /** The problem across episodes that it is to repair. */
  problem?: string
  /** Ordered for that problem alone, and not by a review. */
  isOrdered: boolean
  decision?: 'accepted' | 'ignored'
  /** The marks of what he has written in the place of its wording. */
  ownWords: string[]
}

/** Of a review by the next one. */
export interface Replacement {
  text: string
  known: Suggestion[]
  present: Suggestion[]
  wasAsked: boolean
  readsRange: boolean
}

export class Reviser extends Author {
  /** By episode, what he was offered. */
  readonly suggestions = new Map<string, Suggestion[]>()
  /** By episode, the texts for which its review holds: the one that was read, and those with its cards. */
  readonly reviewed = new Map<string, Set<string>>()
  /** Episodes that have had a whole text replaced since their review. Of a former one, it may say that it is another. */
  readonly replaced = new Set<string>()
  /** The episodes that have ever got a card for a problem across episodes. */
  readonly repairs = new Set<string>()
  readonly #desks = new Map<Page, Desk>()
  #random!: Random

  constructor(host: Host, page: Page) {
    super(host, page, 'short-drama')
  }

  override async begin(random: Random): Promise<void> {
    const answer = createReviewer(this)
    this.host.channels.handle('generateAi', async (order: AiTaskPayload) => ({
      ...{ success: true, result: answer(order, this.#random), meta: normalizeAiRun({ id: 'run' }) },
    }))
    await super.begin(random)
    this.store.updateActiveAiProfileModel('reviewer')
    for (let episodes = 0; episodes < 2; episodes++) {
      const id = episodes ? this.store.createChapter() : this.store.chapters[0]!.id
      await this.write(id, this.sentences(random, 3, 8))
    }
  }

  /** That of the window which he has before him. */
  get desk(): Desk {
    const { page } = this
    const desk = this.#desks.get(page) ?? openDesk(page, (text) => this.trail.push(`  ${text}`))
    this.#desks.set(page, desk)
    return desk
  }
  get session() {
    return this.desk.review.session
  }

  override async reopen(): Promise<void> {
    await this.save()
    this.#desks.get(this.page)?.close()
    this.#desks.delete(this.page)
    await super.reopen()
  }
  override close(): void {
    for (const [page, desk] of this.#desks) page.inside(desk.close)
    super.close()
  }

  get reviewedEpisodes(): string[] {
    return this.chapters.flatMap(({ id }) => (this.suggestions.has(id) ? id : []))
  }

  /** Opens the episode with its cards. */
  async visit(id: string): Promise<void> {
    const { report, review } = this.desk
    this.store.showView('chapter-studio')
    if (!(await report.openCards(id))) throw new Fault('visit', `${this.chapter(id).title}: ${review.error}`)
    await this.rest()
  }

  /** Until the page has nothing more to do. */
  async rest(): Promise<void> {
    do {
      await settled()
      await this.desk.review.whenLoaded()
      // Reviews are saved in turns.
      await this.desk.review.openCardsOf([this.store.selectedChapterId])
    } while (this.store.runningAiTasks.length > 0)
    await this.save()
    for (const failure of this.desk.failures) throw failure
  }

  async review(type: 'light' | 'deep', scope: 'chapter' | 'full-book', random: Random): Promise<Replacement[]> {
    const { choices, entries, review } = this.desk
    this.#random = random
    await choices.resetDialog()
    choices.type.value = type
    choices.scope.value = scope
    const configuration = choices.buildConfiguration()
    const said = this.trail.length
    await entries.mayStart(configuration)
    const wasAsked = this.trail.length > said
    await entries.runReview(configuration)
    await this.rest()
    const { state, checks } = review.batchReport!
    if (state !== 'completed') throw new Fault('review-failed', JSON.stringify(checks))
    const reviews: Replacement[] = []
    for (const id of configuration.chapterIds) {
      const text = this.textOf(id).join('\n')
      if (!text) continue
      this.reviewed.set(id, new Set([text]))
      this.replaced.delete(id)
      reviews.push({ text, wasAsked, readsRange: type === 'deep' && scope !== 'chapter', ...(await this.takeIn(id)) })
    }
    return reviews
  }

  /** Has the problem across episodes repaired in those that have no card yet. */
  async repair({ id: problem, repairTargets }: ShortDramaReviewDiagnostic, random: Random): Promise<void> {
    this.#random = random
    // A line that is gone needs no card, nor does an episode.
    const episodes = this.written.map(({ id }) => id)
    for (const { chapterId, anchorText } of repairTargets)
      if (!episodes.includes(chapterId) || !this.textOf(chapterId).includes(anchorText))
        this.repairs.add(`${problem} in ${chapterId}`)
    // An episode that was reviewed since shows another report.
    const { chapterIds } = this.desk.review.batchReport!
    await this.desk.report.repair(problem)
    await this.rest()
    for (const { id } of this.written) if (chapterIds.includes(id)) await this.takeIn(id)
  }

  /** Has a card worded anew. */
  async redraw(id: string, random: Random): Promise<void> {
    this.#random = random
    const { selectedChapterId } = this.store
    const { surroundings } = this.suggestion(id)
    await this.desk.review.rerunFinding(id, '')
    this.suggestions.set(
      selectedChapterId,
      this.offered(selectedChapterId).filter((one) => one.id !== id),
    )
    await this.takeIn(selectedChapterId)
    // The card knows its place by the text that was reviewed.
    this.suggestion(id).surroundings = surroundings
  }

  /** What a review has made of the cards of an episode, or a repair across episodes. */
  async takeIn(id: string) {
    await this.visit(id)
    const text = this.textOf(id)
    const known = this.offered(id)
    const present = (this.session?.findings ?? []).flatMap((card): Suggestion | [] => {
      const { title, category, sourceText, replacementText, crossChapter, repairBundleId, originDiagnosticId } = card
      const at = text.findIndex((line) => line.includes(sourceText))
      const surroundings = text.slice(Math.max(0, at - 1), at + 2).join('\n')
      const problem = crossChapter?.globalFindingId ?? originDiagnosticId
      const made = { id: card.id, title, category, sourceText, replacementText, surroundings, problem, ownWords: [] }
      if (problem) this.repairs.add(`${problem} in ${id}`)
      return known.find((one) => one.id === card.id) ?? { ...made, isOrdered: !!repairBundleId }
    })
    this.suggestions.set(id, present)
    return { known, present }
  }

  async accept(id: string): Promise<void> {
    const { chapterId, findings, snapshotVersionId } = this.session!
    const { sourceText, replacementText } = findings.find((card) => card.id === id)!
    const before = this.textOf(chapterId).join('\n')
    if (!snapshotVersionId) super.keep(chapterId)
    await this.desk.review.accept(id).catch((error) => {
      throw new Fault('accept', `${sourceText}: ${error}`)
    })
    const after = linesIn(before.replace(sourceText, () => replacementText))
    this.means(chapterId, after)
    const reviewed = this.reviewed.get(chapterId)!
    if (reviewed.has(before)) reviewed.add(after.join('\n'))
    this.suggestion(id).decision = 'accepted'
  }

  offered = (id: string) => this.suggestions.get(id) ?? []

  suggestion(id: string): Suggestion {
    const known = this.offered(this.store.selectedChapterId).find((one) => one.id === id)
    if (!known) throw new Fault('unknown-card', id)
    return known
  }

  /** Changes some words of a line, and nothing beside them. */
  async reword(id: string, former: string, words: string): Promise<void> {
    const text = this.textOf(id)
    await this.write(id, text)
    const { editor, flushEditorContent } = this.page.editor.chapterEditor
    editor.state.doc.descendants((node, position) => {
      const at = node.text?.indexOf(former) ?? -1
      const from = position + at
      if (at >= 0) editor.commands.insertContentAt({ from, to: from + former.length }, words)
      return at < 0
    })
    flushEditorContent()
    this.means(
      id,
      text.map((line) => line.replace(former, () => words)),
    )
    this.#noteOwnWords(id, text)
  }

  override keep(id: string, text?: string[]): void {
    super.keep(id, text)
    this.replaced.add(id)
  }

  override async write(id: string, sentences: readonly string[]): Promise<void> {
    const before = this.textOf(id)
    await super.write(id, sentences)
    this.#noteOwnWords(id, before)
  }

  #noteOwnWords(id: string, lines: readonly string[]): void {
    const [before, after] = [lines, this.textOf(id)].map((text) => text.join('\n')) as [string, string]
    const written = sentencesIn(after).filter((mark) => !before.includes(mark))
    for (const one of this.offered(id))
      if (one.decision === 'accepted' && before.includes(one.replacementText) && !after.includes(one.replacementText))
        one.ownWords = written
  }
}
