// A reviewer who quotes what is there, and has each of his repairs read by the studio like any model's.
import { reviewHandlers } from '@main/ai/tasks/review/handlers'
import type { PromptInput } from '@shared/ai/handler'
import type { AiTaskPayload } from '@shared/ai/types'
import type { RangeReview } from '@shared/review/results'
import { asRecord, asText, recordList, type UnknownRecord } from '@shared/values'
import type { Random } from '../../torture/random'
import type { Author } from '../author'
import { isScene, linesIn, sentencesIn } from '../marks'

const MOST_REPAIRS = 3
const CATEGORIES: Record<string, string> = {
  'short-drama-review-story': 'continuity',
  'short-drama-review-diagnostic-conversion': 'continuity',
  'short-drama-review-filmability': 'filmable',
}

export function createReviewer(author: Author) {
  /** A line or its end is told otherwise, shorter or with something more, or the line goes. */
  function repair(line: string, random: Random) {
    const [mark] = sentencesIn(line) as [string]
    const isWhole = random.chance(0.7)
    const quote = isWhole ? line : line.slice(line.indexOf(mark))
    const shorter = quote.replace(/，[^，]*。$/, '。')
    const canCut = shorter !== quote && sentencesIn(shorter).join() === sentencesIn(quote).join()
    const [fault, reword] = random.pick<readonly [string, () => string]>([
      ['说不通', () => author.sentence(random)],
      ['啰嗦', () => (canCut ? shorter : author.sentence(random))],
      ['没说完', () => quote + author.sentence(random)],
      ['多余', () => (isWhole ? '' : author.sentence(random))],
    ])
    const replacementText = reword()
    const told = { severity: 'warning', title: mark + fault, explanation: '观众听不明白。' }
    return { ...told, sourceText: quote, replacementText, deleteSuggestion: !replacementText }
  }

  /** What the whole range needs of this episode. Sometimes he finds no safe wording for it. */
  function duties({ globalReview, chapterId }: AiTaskPayload['context'], random: Random) {
    const { findings = [] } = (globalReview ?? {}) as Partial<RangeReview>
    return findings.flatMap(({ id, causalRepair }) =>
      (causalRepair?.repairTargets ?? [])
        .filter((target) => target.chapterId === chapterId && random.chance(0.7))
        .map(({ anchorText, role }) => ({
          ...repair(anchorText, random),
          category: 'continuity',
          crossChapter: { globalFindingId: id, role },
        })),
    )
  }

  /** Two episodes contradict each other, and both must be mended. */
  function contradiction(context: AiTaskPayload['context'], random: Random) {
    const quotes = recordList(context.scopeChapters).flatMap(({ chapterId, title, content }) => {
      const lines = linesIn(asText(content)).filter((line) => !isScene(line))
      return lines.length ? { chapterId, chapterTitle: title, anchorText: random.pick(lines) } : []
    })
    if (quotes.length < 2) return []
    const told = random.shuffle(quotes).slice(0, 2)
    const [{ chapterId: eventChapterId, chapterTitle: eventChapterTitle, anchorText: eventEvidence }] = told as [
      (typeof quotes)[number],
    ]
    const terms = { role: 'consequence', strategy: 'align-fact', purpose: '两处说法对上', factsUsed: [] }
    return {
      ...{ severity: 'warning', category: 'continuity', title: `${sentencesIn(eventEvidence)[0]}前后矛盾` },
      ...{ explanation: '两集说法不一。', chapterIds: told.map(({ chapterId }) => chapterId) },
      evidence: told.map(({ anchorText }) => anchorText),
      causalRepair: {
        ...{ eventChapterId, eventChapterTitle, eventEvidence, missingLinks: ['knowledge'], existingEvidence: [] },
        repairTargets: told.map((target) => ({ ...target, ...terms })),
      },
    }
  }

  function reply({ task, context }: AiTaskPayload, random: Random): object {
    if (context.scopeChapters) {
      const findings = task === 'short-drama-review-continuity-ledger' ? [contradiction(context, random)].flat() : []
      return { globalReview: { summary: '通读完了', storyContract: '查清旧案', findings } }
    }
    if (task === 'short-drama-review-card-inspiration')
      return { suggestion: { title: '换个说法', replacementText: author.sentence(random) } }
    const lines = linesIn(asText(context.draftText)).filter((line) => !isScene(line))
    const { diagnostic } = context as { diagnostic?: { repairTargets: { anchorText: string }[] } }
    const targets = diagnostic?.repairTargets.map(({ anchorText }) => anchorText)
    const owed = duties(context, random)
    const others = random.shuffle(lines.filter((line) => !owed.some(({ sourceText }) => line.includes(sourceText))))
    const quoted = targets
      ? lines.filter((line) => targets.includes(line))
      : others.slice(0, random.between(0, MOST_REPAIRS))
    const category = CATEGORIES[task] ?? 'dialogue'
    const candidates = [...owed, ...quoted.map((line) => ({ ...repair(line, random), category }))]
    return { review: { qualityStatus: 'needs-revision', dimensionScores: Array(5).fill({ score: 8 }), candidates } }
  }

  return (order: AiTaskPayload, random: Random): UnknownRecord => {
    const handler = reviewHandlers.find(({ name }) => name === order.task)!
    const input = { context: order.context } as PromptInput
    const read = handler.normalize(JSON.stringify(reply(order, random)), input)
    return asRecord(handler.finalizeWithInput?.(read, input) ?? read)
  }
}
