// What is made from a chapter's text and has to say later that the text is another one by now.
import { applyStateDelta } from '@main/story-state/apply-delta'
import { findPlace } from '@main/story-state/follow-chapters'
import { createCardActions } from '@renderer/review/cards/actions'
import { createReports } from '@renderer/review/reports'
import { createSessions } from '@renderer/review/sessions'
import { createReviewState } from '@renderer/review/state'
import { bookOf } from '@shared/chapters/book'
import { sourceFieldsOf, sourceMarkOf } from '@shared/chapters/source-mark'
import { compileRewording } from '@shared/review/quotations'
import { startSession } from '@shared/review/sessions'
import type { ShortDramaReviewFinding } from '@shared/review/types'
import { readStateDelta } from '@shared/story-state/delta'
import type { Random } from '../torture/random'
import { type Author, Fault, type Step, type Steps } from './author'
import { isScene, sentencesIn } from './marks'

const make = (kind: keyof Author['made'], run: (author: Author, id: string) => Promise<unknown>): Step => ({
  weight: 2,
  async run(author: Author, random: Random) {
    if (!author.written.length) return false
    const { id } = random.pick(author.written)
    await run(author, id)
    author.made[kind].set(id, author.textOf(id).join('\n'))
  },
})

/** An episode is reviewed. Before its author accepts the cards, he may write on. */
async function acceptCards(author: Author, random: Random): Promise<unknown> {
  if (!author.isDrama || !author.written.length) return false
  const { store, projectId, page } = author
  const { id: chapterId, title } = random.pick(author.written)
  const given = author.textOf(chapterId)
  await author.write(chapterId, given)
  await author.save()
  const text = await author.plainText(chapterId)
  const quoted = random.shuffle(given.filter((line) => !isScene(line))).slice(0, 3)
  if (!quoted.length) return false
  // Whoever speaks goes on speaking.
  const wordings = quoted.map((line) =>
    line.replace(sentencesIn(line)[0]!, () => sentencesIn(author.sentence(random))[0]!),
  )
  const findings = quoted.map((quotation, at) => {
    const card = { id: `card-${at}`, kind: 'replace', status: 'pending', severity: 'warning', category: 'dialogue' }
    const told = { title: '对白', explanation: '太直白', locationHint: '' }
    return {
      ...card,
      ...told,
      ...compileRewording(text, quotation, wordings[at]!),
    } as ShortDramaReviewFinding
  })
  const state = createReviewState()
  state.editor.value = page.editor.chapterEditor
  const sessions = createSessions(state)
  const episode = { projectId, chapterId }
  await sessions.open(episode, () => true)
  await sessions.change(episode, () =>
    startSession({ ...episode, sourceContentHash: sourceMarkOf(text) }, { findings }),
  )
  const typed = random.chance(0.5) ? [author.sentence(random)] : []
  if (typed.length) await author.write(chapterId, [...given, ...typed])
  author.keep(chapterId)
  const cards = createCardActions({ store, state, sessions, reports: createReports(state) })
  for (const [at, { id }] of findings.entries()) {
    await cards.accept(id).catch((error) => {
      throw new Fault('review-card', `${title}, ${quoted[at]}: ${error}`)
    })
    const present = author.textOf(chapterId).map((line) => (line === quoted[at] ? wordings[at]! : line))
    author.means(chapterId, present)
  }
  sessions.close()
  author.made.reviews.set(chapterId, (typed.length ? given : author.textOf(chapterId)).join('\n'))
}

export const MADE_STEPS: Steps = {
  acceptCards: { weight: 2, run: acceptCards },
  storyboard: make('storyboards', async (author, chapterId) => {
    const held = author.store.chapterParallelDocuments.find((document) => document.chapterId === chapterId)
    author.store.upsertChapterParallelDocument(author.projectId, {
      ...{ id: held?.id, chapterId, title: '分镜稿', content: '<p>分镜</p>' },
      ...{ skillId: 'director-storyboard-short-drama', skillName: '导演分镜' },
      ...sourceFieldsOf(await author.plainText(chapterId)),
    })
  }),
  summary: make('summaries', async (author, id) => {
    const plot = author.plot()
    const summarySource = sourceMarkOf(await author.plainText(id))
    const summary = `${plot}当众认了账。`
    author.store.updateChapter(id, { summary, summarySource })
    const item = bookOf(author.store).ownItemOf(author.chapter(id))
    if (item) author.store.updateOutlineItem(item.id, { summary })
    author.told.summaries.set(id, plot)
    author.summedUp.set(plot, author.textOf(id).join('\n'))
  }),
  humanize: make('humanized', async (author, id) => {
    const { store } = author
    const kept = await store.readHumanizedVersion(id)
    if (kept) store.keepVersion(kept)
    store.updateChapter(id, { humanizedContent: (await author.plainText(id)).replaceAll('，', '，就') })
  }),
  state: make('states', async (author, id) => {
    await author.save()
    const { projectId, host } = author
    const db = await host.workspace.ensureWorkspaceDb()
    const event = author.plot()
    const delta = readStateDelta({ timeline: { events: [`${event}死在渡口`] } })
    applyStateDelta(db, projectId, findPlace(db, projectId, id), delta, { text: await author.plainText(id) })
    author.told.states.set(id, event)
  }),
}
