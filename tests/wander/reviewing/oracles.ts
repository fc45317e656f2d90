// Each repair stands in its text once, or is offered, or was turned down. What the review says of all that is so.
import { Fault } from '../author'
import type { Replacement, Reviser, Suggestion } from './reviser'

/** Nothing where a sensible author would take either. */
function isOffered(one: Suggestion, text: string): boolean | undefined {
  const { decision, sourceText, replacementText, surroundings, ownWords } = one
  const isThere = text.includes(sourceText)
  if (decision === 'ignored' || !isThere) return false
  if (decision !== 'accepted') return true
  if (replacementText && text.includes(replacementText)) return false
  if (ownWords.some((mark) => text.includes(mark))) return false
  return text.includes(surroundings) || undefined
}

/** Who has cards replaced was asked, and neither repairs across episodes nor what he has turned down is forgotten. */
export function checkReplaced({ text, known, present, wasAsked, readsRange }: Replacement): void {
  const gone = known.filter((one) => isOffered(one, text) && !present.includes(one))
  const lost = gone.find(({ problem, isOrdered }) => !wasAsked || isOrdered || (problem && !readsRange))
  if (lost) throw new Fault('review-lost', `${lost.sourceText} → ${lost.replacementText}, ${wasAsked ? '' : 'un'}asked`)
  const faultIn = ({ title, category, sourceText }: Suggestion) => [title, category, sourceText].join()
  const ignored = known.filter(({ decision }) => decision === 'ignored')
  const again = present.find((one) => !known.includes(one) && ignored.map(faultIn).includes(faultIn(one)))
  if (again) throw new Fault('ignored-again', again.title)
}

function checkCards(reviser: Reviser, id: string): void {
  const { title } = reviser.chapter(id)
  const cards = new Map(reviser.session?.findings.map((card) => [card.id, card]))
  for (const one of reviser.offered(id)) {
    const name = `${title}, ${one.sourceText} → ${one.replacementText}`
    const card = cards.get(one.id)
    if (!card) throw new Fault('card-gone', name)
    const wanted = isOffered(one, reviser.textOf(id).join('\n'))
    if (wanted === true && card.status !== 'pending') throw new Fault('card-lost', `${name} is ${card.status}`)
    // What he had written in its place is an old text's now.
    if (wanted) one.ownWords = []
    if (wanted === false && card.status === 'pending') throw new Fault('card-again', `${name} (${one.decision})`)
  }
}

/** Of an episode that isn't open, the review knows at its next opening what its cards have become. */
async function checkReport(reviser: Reviser, hasOpenedAll: boolean): Promise<void> {
  const { review, panel } = reviser.desk
  const { view } = review
  if (!review.batchReport) return
  review.view = 'cards'
  await reviser.rest()
  review.view = 'report'
  await reviser.rest()
  const told = panel.querySelector('[aria-label="审阅报告"] h3')?.textContent ?? ''
  const ids = Object.keys(review.batchReport.actionableFindingIdsByChapter)
  const offers = reviser.reviewedEpisodes
    .filter((id) => ids.includes(id))
    .flatMap((id) => reviser.offered(id).map((one) => isOffered(one, reviser.textOf(id).join('\n'))))
  const isOver = told.includes('没有待处理的修改卡了')
  if (isOver && offers.includes(true)) throw new Fault('report-over', `${told}: ${offers}`)
  const isOpen = told.includes('到各集里处理修改卡')
  if (isOpen && hasOpenedAll && offers.every((one) => one === false)) throw new Fault('report-open', told)
  review.view = view
  for (const { id, status, title, repairTargets } of review.batchReport.diagnostics) {
    const lacking = repairTargets.find(({ chapterId }) => !reviser.repairs.has(`${id} in ${chapterId}`))
    if (status === 'converted' && lacking) throw new Fault('half-repaired', `${title} in ${lacking.chapterTitle}`)
  }
}

/** That a text is a former one again is known at the next opening, too. */
function noteOlder({ made, reviewed, replaced, store, textOf, desk }: Reviser): void {
  for (const [id, texts] of reviewed) {
    const text = textOf(id).join('\n')
    const isOfToday = texts.has(text)
    made.reviews.set(id, isOfToday ? text : '')
    const isOpen = id === store.selectedChapterId
    if (isOfToday && (!isOpen || replaced.has(id))) {
      made.reviews.delete(id)
      continue
    }
    const says = desk.panel.querySelector('.flowing .caution')?.textContent?.includes('审阅早于现在的正文') ?? false
    if (isOpen && says === isOfToday) throw new Fault('review-age', `${says ? 'older' : 'of today'} of ${text}`)
  }
}

export async function checkReviews(reviser: Reviser, hasOpenedAll = false): Promise<void> {
  await reviser.rest()
  await checkReport(reviser, hasOpenedAll)
  const id = reviser.store.selectedChapterId
  if (reviser.session) checkCards(reviser, id)
  reviser.desk.review.view = 'cards'
  await reviser.rest()
  noteOlder(reviser)
}
