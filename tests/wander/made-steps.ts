// What is made from a chapter's text and has to say later that the text is another one by now.
import { applyStateDelta } from '@main/story-state/apply-delta'
import { findPlace } from '@main/story-state/follow-chapters'
import { createProposals } from '@renderer/assistant/chapter/proposals'
import { sourceFieldsOf, sourceMarkOf } from '@shared/chapters/source-mark'
import { readStateDelta } from '@shared/story-state/delta'
import { effectScope } from 'vue'
import type { Random } from '../torture/random'
import { type Author, Fault, type Step, type Steps } from './author'
import { isScene } from './marks'

const make = (kind: keyof Author['made'], run: (author: Author, id: string) => Promise<unknown>): Step => ({
  weight: 2,
  async run(author: Author, random: Random) {
    if (!author.written.length) return false
    const { id } = random.pick(author.written)
    await run(author, id)
    author.made[kind].set(id, author.textOf(id).join('\n'))
  },
})

/** The assistant proposes another sentence. Before it is accepted, the author may write on. */
async function acceptEdit(author: Author, random: Random): Promise<unknown> {
  if (!author.written.length) return false
  const { id: chapterId } = random.pick(author.written)
  const given = author.textOf(chapterId)
  const at = random.between(0, given.length - 1)
  const [old, wording] = [given[at]!, author.sentence(random)]
  if (isScene(old)) return false
  await author.save()
  const oldContent = (await author.store.peekChapterBody(author.chapter(chapterId), author.projectId)) ?? ''
  const newContent = oldContent.replace(old, wording)
  const edit = {
    proposalId: 'edit',
    chapterId,
    documentId: '',
    editType: 'replace',
    preview: '',
    oldContent,
    newContent,
  }
  const scope = effectScope(true)
  const proposals = scope.run(() => createProposals(author.store))!
  proposals.receiveProposal(edit, author.projectId, 'reply')
  const typed = random.chance(0.5) ? [author.sentence(random)] : []
  if (typed.length) await author.write(chapterId, [...given, ...typed])
  author.keep(chapterId)
  const accepted = await proposals.acceptEditProposal('edit').finally(() => scope.stop())
  if (accepted !== 1) throw new Fault('assistant', `the edit of ${author.chapter(chapterId).title} isn't accepted`)
  author.means(chapterId, [...given.with(at, wording), ...typed])
}

export const MADE_STEPS: Steps = {
  acceptEdit: { weight: 2, run: acceptEdit },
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
