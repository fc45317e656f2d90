// What an author does with the reviews of his scripts.
import { nowIso } from '@shared/values'
import type { Random } from '../../torture/random'
import type { Steps } from '../author'
import { FILE_STEPS } from '../file-steps'
import { KEEPING_STEPS } from '../keeping-steps'
import { CHAPTER_STEPS } from '../steps'
import { checkReplaced, checkReviews } from './oracles'
import type { Reviser } from './reviser'

const pendingOf = ({ session }: Reviser) =>
  session?.findings.filter(({ kind, status }) => kind === 'replace' && status === 'pending') ?? []

/** Mostly the deep ones that compare episodes. */
const REVIEWS = [
  ['light', 'chapter'],
  ['light', 'full-book'],
  ['deep', 'chapter'],
  ['deep', 'full-book'],
  ['deep', 'full-book'],
] as const

async function review(reviser: Reviser, random: Random) {
  if (!reviser.written.length) return false
  await reviser.visit(random.pick(reviser.written).id)
  const [type, scope] = random.pick(REVIEWS)
  reviser.trail.push(`  ${type} ${scope}`)
  for (const replacement of await reviser.review(type, scope, random)) checkReplaced(replacement)
}

/** Goes to an episode that has some, once there has been a review. */
async function pickPending(reviser: Reviser, random: Random) {
  if (!reviser.reviewedEpisodes.length) await review(reviser, random)
  const isHere = pendingOf(reviser).length > 0 && random.chance(0.7)
  for (const id of isHere ? [] : random.shuffle(reviser.reviewedEpisodes)) {
    await reviser.visit(id)
    if (pendingOf(reviser).length > 0) break
  }
  return random.shuffle(pendingOf(reviser))[0]
}

const REVIEW_STEPS: Steps<Reviser> = {
  review: { weight: 5, run: review },
  accept: {
    weight: 12,
    async run(reviser, random) {
      const card = await pickPending(reviser, random)
      // Nobody takes out the last line that an episode has.
      const isAll = reviser.textOf(reviser.store.selectedChapterId).join() === card?.sourceText
      return card && (card.replacementText || !isAll) ? reviser.accept(card.id) : false
    },
  },
  ignore: {
    weight: 3,
    async run(reviser, random) {
      const card = await pickPending(reviser, random)
      if (!card) return false
      await reviser.desk.review.updateFindingStatus(card.id, 'ignored')
      reviser.suggestion(card.id).decision = 'ignored'
    },
  },
  reopenCard: {
    weight: 1,
    async run(reviser, random) {
      const ignored = reviser.session?.findings.filter(({ status }) => status === 'ignored') ?? []
      if (!ignored.length) return false
      const { id } = random.pick(ignored)
      await reviser.desk.review.updateFindingStatus(id, 'pending')
      reviser.suggestion(id).decision = undefined
    },
  },
  redraw: {
    weight: 1,
    async run(reviser, random) {
      const card = await pickPending(reviser, random)
      return card ? reviser.redraw(card.id, random) : false
    },
  },
  redo: {
    weight: 2,
    run: async (reviser, random) =>
      reviser.textOf(reviser.store.selectedChapterId).length > 0 && reviser.undo(random.between(1, 3), 'redo'),
  },
  repair: {
    weight: 4,
    async run(reviser, random) {
      const open = reviser.desk.review.batchReport?.diagnostics.filter(({ status }) => status === 'open') ?? []
      return open.length > 0 && reviser.repair(random.pick(open), random)
    },
  },
  dismiss: {
    weight: 1,
    async run({ desk }, random) {
      const open = desk.review.batchReport?.diagnostics.filter(({ status }) => status === 'open') ?? []
      if (!open.length) return false
      const disposition = { reason: 'intentional', comment: '', updatedAt: nowIso() }
      await desk.report.decide({ diagnosticId: random.pick(open).id, status: 'dismissed', disposition })
    },
  },
  /** What a card has added is said otherwise. */
  rewordAccepted: {
    weight: 4,
    async run(reviser, random) {
      const accepted = reviser.reviewedEpisodes.flatMap((id) =>
        reviser.offered(id).flatMap(({ decision, replacementText }) => {
          const words = replacementText.match(/[^。]+。/g)?.at(-1) ?? ''
          const isThere = decision === 'accepted' && words && reviser.textOf(id).join('\n').includes(replacementText)
          return isThere ? { id, words } : []
        }),
      )
      if (!accepted.length) return false
      const { id, words } = random.pick(accepted)
      await reviser.reword(id, words, reviser.sentence(random))
    },
  },
  look: {
    weight: 4,
    async run(reviser) {
      for (const id of reviser.reviewedEpisodes) {
        await reviser.visit(id)
        await checkReviews(reviser)
      }
      await checkReviews(reviser, true)
    },
  },
}

const { type, correct, cut, typeOver, undo, insert, merge, move, deleteChapter } = CHAPTER_STEPS
const { restore, reopen, saveVersion, otherWindow } = KEEPING_STEPS
const { export: exported, importRevision } = FILE_STEPS

export const REVISER_STEPS = {
  ...{ type, correct, cut, typeOver, undo, insert, merge, move, deleteChapter },
  ...{ restore, reopen, saveVersion, otherWindow, export: exported, importRevision },
  ...REVIEW_STEPS,
} as Steps<Reviser>
