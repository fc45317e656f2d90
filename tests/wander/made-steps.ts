// What is made from a chapter's text and has to say later that the text is another one by now.
import { applyStateDelta } from '@main/story-state/apply-delta'
import { findPlace } from '@main/story-state/follow-chapters'
import { sourceFieldsOf, sourceMarkOf } from '@shared/chapters/source-mark'
import { readStateDelta } from '@shared/story-state/delta'
import type { Random } from '../torture/random'
import type { Author, Step, Steps } from './author'

const make = (kind: keyof Author['made'], run: (author: Author, id: string) => Promise<unknown>): Step => ({
  weight: 2,
  async run(author: Author, random: Random) {
    if (!author.written.length) return false
    const { id } = random.pick(author.written)
    await run(author, id)
    author.made[kind].set(id, author.textOf(id).join('\n'))
  },
})

export const MADE_STEPS: Steps = {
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
    author.store.updateChapter(id, { summary: `${plot}当众认了账。`, summarySource })
    author.told.summaries.set(id, plot)
  }),
  humanize: make('humanized', async (author, id) => {
    const { store } = author
    if (author.chapter(id).humanizedContent) store.keepHumanizedText(id, await store.readHumanizedText(id))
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
