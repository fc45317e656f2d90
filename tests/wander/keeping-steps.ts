// Versions, copies and archives: what comes back is what was there.
import { carryEditToItem } from '@renderer/chapter-studio/episode-item'
import { delay } from '@shared/async/waits'
import type { RequestMember } from '@shared/channels'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { type Author, Fault, type Steps, settled } from './author'
import { linesIn, numberOf, plotsIn, sentencesIn } from './marks'

/** All that its author sees of a book, whatever ids it has; with `textOf`, the texts as he means them. */
export async function portray(
  author: Author,
  read: (id: string) => string[] | Promise<string[]> = (id) => author.read(id),
): Promise<string> {
  const { store } = author
  const itemTitles = new Map(store.outlineItems.map(({ id, title }) => [id, title]))
  const lines = author.chapters.map(async ({ id, title, volumeId, outlineItemId, summary }) => {
    const beside = store.chapterParallelDocuments
      .filter(({ chapterId }) => chapterId === id)
      .map((document) => document.title)
    const text = (await read(id)).flatMap(sentencesIn)
    const volume = store.outlineVolumes.find((each) => each.id === volumeId)?.title
    return [volume, title, `{${text}}`, `tells ${itemTitles.get(outlineItemId)}`, summary.slice(0, 12), ...beside].join(
      ' | ',
    )
  })
  const plan = store.outlineItems.map(({ title, summary }) => `- ${title}: ${summary}`)
  return [...(await Promise.all(lines)), ...plan].join('\n')
}

export async function expectSame(author: Author, kind: string, before: string): Promise<void> {
  const after = await portray(author)
  if (before !== after) throw new Fault(kind, `\n${before}\n  became\n${after}`)
}

const MOST_LOOKS = 50

/** What is changed in one window is soon shown in the other. */
async function compareWindows(author: Author): Promise<void> {
  for (let looks = 1; looks <= MOST_LOOKS; looks++) {
    const here = await portray(author)
    await author.changeWindow()
    if ((await portray(author)) === here) return
    if (looks === MOST_LOOKS) await expectSame(author, 'other-window', here)
    await delay(20)
  }
}

async function invoke(author: Author, member: RequestMember, request: object) {
  const answer: { success: boolean; error?: string; selectedProjectId?: string } = await author.host.channels.invoke(
    member,
    request as never,
  )
  if (!answer.success) throw new Fault(member, answer.error ?? '')
  return answer.selectedProjectId ?? ''
}

async function compareOther(author: Author, kind: string, id: string, before: string): Promise<void> {
  const { store, projectId } = author
  await store.openProject(id)
  await expectSame(author, kind, before)
  await store.openProject(projectId)
  await settled()
}

export const KEEPING_STEPS: Steps = {
  saveVersion: {
    weight: 1,
    async run(author, random) {
      if (!author.written.length) return false
      const { id } = random.pick(author.written)
      const saved = await author.store.saveChapterVersion(id)
      if (!saved.success) throw new Fault('saveVersion', saved.error)
      author.keep(id)
    },
  },
  restore: {
    weight: 2,
    moves: 'titles',
    async run(author, random) {
      const { store } = author
      if (!author.kept.length) return false
      const { id } = random.pick(author.kept)
      const title = store.chapters.find((chapter) => chapter.id === id)?.title
      const versions = title ? await store.getChapterVersions(id) : []
      if (!versions.length) return false
      const version = await store.readChapterVersion(random.pick(versions).id)
      const text = linesIn(getPlainTextFromEditorContent(version?.content ?? ''))
      if (!version || !text.length || version.title.includes('去 AI')) return false
      author.keep(id)
      const former = author.chapter(id).summary
      const restored = await store.restoreChapterVersion(version.id)
      if (!restored.success) throw new Fault('restore', restored.error)
      carryEditToItem(store, id, undefined, former)
      author.means(id, text)
      // Its summary comes back with it.
      const plot = plotsIn(version.summary).find((each) => author.summedUp.has(each))
      if (plot) {
        author.told.summaries.set(id, plot)
        author.made.summaries.set(id, author.summedUp.get(plot)!)
      }
      const now = author.chapter(id).title
      if (numberOf(now) !== numberOf(title!)) throw new Fault('restore-number', `${title} became ${now}`)
    },
  },
  reopen: {
    weight: 1,
    async run(author) {
      await author.save()
      const before = await portray(author)
      await author.reopen()
      await expectSame(author, 'reopen', before)
    },
  },
  otherWindow: {
    weight: 2,
    async run(author) {
      await author.save()
      await compareWindows(author)
    },
  },
  bothWindows: {
    weight: 2,
    async run(author, random) {
      const [one, other] = random.shuffle(author.chapters)
      if (!other) return false
      await author.write(one!.id, [...author.textOf(one!.id), author.sentence(random)])
      const { page } = author
      await author.changeWindow()
      await author.page.inside(() => author.write(other.id, [...author.textOf(other.id), author.sentence(random)]))
      // Both are saved at the same time.
      await Promise.all([page.inside(() => page.store.flushBeforeClose()), author.page.inside(() => author.save())])
      await compareWindows(author)
    },
  },
  copy: {
    weight: 1,
    async run(author) {
      await author.save()
      const before = await portray(author)
      const id = await author.store.duplicateProjectAsLocal(author.projectId, {})
      await author.save()
      await compareOther(author, 'copy', id, before)
    },
  },
  archive: {
    weight: 1,
    async run(author) {
      const { host, projectId } = author
      await author.save()
      const before = await portray(author)
      await invoke(author, 'exportProjectArchive', { projectId, projectTitle: '书' })
      const file = { filePath: host.archive }
      const id = await invoke(author, 'importProjectArchive', { ...file, mode: 'new-project' })
      await author.store.initialize()
      await compareOther(author, 'archive', id, before)
      await invoke(author, 'importProjectArchive', { ...file, mode: 'overwrite-project', targetProjectId: projectId })
      await author.store.initialize()
      await author.store.openProject(projectId)
      await settled()
      await expectSame(author, 'archive-over', before)
    },
  },
}
