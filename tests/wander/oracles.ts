// What must hold after every step, whatever the author has done.

import { findPlace, findUntoldChapters } from '@main/story-state/follow-chapters'
import { buildStoryStateContext } from '@main/story-state/read'
import { createDraftForm, toDraftConfig } from '@renderer/chapter-studio/first-draft/config'
import { gatherDraftMaterial } from '@renderer/chapter-studio/first-draft/material'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import type { ChapterRecord } from '@shared/chapters/types'
import { cleanEpisodeTitleBody } from '@shared/text/episode-titles'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { type Author, Fault, type Step } from './author'
import { plotsIn, sentencesIn } from './marks'

/** Call it before a step; what it answers, after it. */
export function watchStructure(author: Author, { moves }: Step) {
  const before = author.chapters.map(({ id, title, outlineItemId }) => ({ id, title, outlineItemId }))
  return () => {
    const after = new Map(author.chapters.map((chapter, place) => [chapter.id, { ...chapter, place }]))
    if (after.size < author.store.chapters.length) throw new Fault('volume-gone', 'some chapters lie in none')
    const items = new Set(author.store.outlineItems.map(({ id }) => id))
    let last = -1
    for (const { id, title, outlineItemId } of before) {
      const now = after.get(id)
      if (!now) {
        if (!moves) throw new Fault('chapter-gone', title)
        continue
      }
      if (moves !== 'order' && now.place < last) throw new Fault('order', `${title} stands before another one now`)
      last = now.place
      if (!moves && now.title !== title) throw new Fault('title', `${title} became ${now.title}`)
      const [former, present] = [outlineItemId, now.outlineItemId].map((itemId) => (items.has(itemId) ? itemId : ''))
      if (former !== present && (!moves || (moves === 'titles' && former)))
        throw new Fault('tie', `${title} tells another plan`)
    }
  }
}

export async function checkTexts(author: Author): Promise<void> {
  for (const { id, title } of author.store.chapters) {
    const [text, meant] = [(await author.read(id)).join('\n'), author.textOf(id).join('\n')]
    if (text !== meant) throw new Fault('text', `${title} says\n${text}\n  instead of\n${meant}`)
  }
}

async function checkVersions({ kept, store }: Author): Promise<void> {
  for (const { id, title } of store.chapters) {
    const wanted = kept.filter((one) => one.id === id)
    if (!wanted.length) continue
    const versions = await Promise.all(
      (await store.getChapterVersions(id)).map((version) => store.readChapterVersion(version.id)),
    )
    const found = new Set(
      versions.map((version) => sentencesIn(getPlainTextFromEditorContent(version?.content ?? '')).join()),
    )
    const lost = wanted.find(({ text }) => !found.has(sentencesIn(text).join()))
    if (lost) throw new Fault('version', `no version of ${title} says\n${lost.text}`)
  }
}

async function checkMarks(author: Author): Promise<void> {
  const { store, projectId, made } = author
  const answer = await author.host.channels.invoke('listOutdated', { projectId })
  if (!answer.success) throw new Fault('listOutdated', answer.error ?? '')
  const db = await author.host.workspace.ensureWorkspaceDb()
  const untold = findUntoldChapters(db, projectId).map(({ place }) => place)
  const states = store.chapters.flatMap(({ id }) => (untold.includes(findPlace(db, projectId, id) ?? 0) ? id : []))
  const outdated = { ...answer, states }
  const read = db
    .prepare("SELECT chapter_id FROM story_timeline WHERE project_id = ? AND events_json <> '[]'")
    .pluck()
    .all(projectId)
  const reviewed = db
    .prepare('SELECT chapter_id FROM chapter_review_sessions WHERE project_id = ?')
    .pluck()
    .all(projectId)
  const stands: { [Kind in keyof typeof made]: (chapter: ChapterRecord) => boolean } = {
    reviews: ({ id }) => reviewed.includes(id),
    humanized: ({ humanizedContent }) => humanizedContent !== '',
    summaries: ({ summarySource }) => !!summarySource,
    // A copy beside the book tells nothing of the story.
    states: ({ id }) => read.includes(id) && findPlace(db, projectId, id) !== undefined,
    storyboards: ({ id, title }) => {
      if (store.chapterParallelDocuments.some(({ chapterId }) => chapterId === id)) return true
      throw new Fault('storyboard-gone', title)
    },
  }
  for (const kind of ['reviews', 'humanized', 'summaries', 'states', 'storyboards'] as const)
    for (const chapter of store.chapters) {
      const text = made[kind].get(chapter.id)
      if (text === undefined || !stands[kind](chapter)) continue
      const isOfToday = author.tells(kind, text) === author.tells(kind, author.textOf(chapter.id).join('\n'))
      if (outdated[kind].includes(chapter.id) === isOfToday)
        throw new Fault(
          `mark-${kind}`,
          `${chapter.title} ${isOfToday ? 'is of today and counts as older' : 'counts as of today'}`,
        )
    }
}

async function checkRequest(author: Author, chapter: ChapterRecord): Promise<void> {
  const { store, projectId, told } = author
  const { id, title } = chapter
  const project = store.currentProject!
  const config = toDraftConfig(createDraftForm(project, chapter), project, chapter)
  const target = { projectId, chapterId: id, isShortDrama: author.isDrama }
  const { context } = await gatherDraftMaterial(store, target, config)
  const db = await author.host.workspace.ensureWorkspaceDb()
  const state = buildStoryStateContext(db, projectId, [], findPlace(db, projectId, id))
  // What the author has deleted since the reading is named there as deleted.
  const request = JSON.stringify([context, { ...state, untoldChapters: [] }])
  const quote = (mark: string) =>
    `${title} is told of ${mark}: …${request.slice(Math.max(0, request.indexOf(mark) - 150)).slice(0, 200)}`

  const chapters = chaptersOfBook(author.chapters)
  const present = new Set(chapters.flatMap((each) => sentencesIn(author.textOf(each.id).join())))
  const old = sentencesIn(request).find((mark) => !present.has(mark))
  if (old) throw new Fault('told-old-text', quote(old))

  const at = chapters.findIndex((each) => each.id === id)
  const items = new Map(store.outlineItems.map((item) => [item.id, item]))
  const { presentPlan, tellersOf, ownItemOf } = bookOf(store)
  const isBlank = ({ id }: ChapterRecord) => author.textOf(id).length === 0
  const plots = new Set([
    ...store.outlineItems.flatMap(({ summary, conflict }) => plotsIn(summary + conflict)),
    // What a deleted plan has left to a written chapter is the chapter's own.
    ...chapters.flatMap((each) => (isBlank(each) || ownItemOf(each) ? [] : plotsIn(each.summary))),
    ...chapters.flatMap((each) => told.summaries.get(each.id) ?? []),
    ...chapters.slice(0, at).flatMap((each) => told.states.get(each.id) ?? []),
  ])
  const oldPlot = plotsIn(request).find((mark) => !plots.has(mark))
  if (oldPlot) throw new Fault('told-old-plot', quote(oldPlot))

  const item = items.get(chapter.outlineItemId)
  // It has the chapter's number, and mostly its name.
  const tellers = tellersOf(chapter.outlineItemId)
  const [toldName = '', ...names] = [context.currentOutlineItem, item, chapter, ...tellers].map((one) =>
    cleanEpisodeTitleBody(one?.title),
  )
  if (!names.includes(toldName))
    throw new Fault('told-other-plan', `${title} is told ${context.currentOutlineItem?.title}, not ${item?.title}`)
  const plot = item && plotsIn(item.summary)[0]
  if (plot && !request.includes(plot)) throw new Fault('told-no-plot', `${title} isn't told ${plot}`)
  // Of one that several tell, each may have a part of its own.
  const isShared = tellers.length > 1
  const own = plotsIn(JSON.stringify([context.chapterSummary, context.currentOutlineItem]))
  const other = own.find((mark) => !item?.summary.includes(mark))
  if (plot && !isShared && isBlank(chapter) && other)
    throw new Fault('told-other-plot', `${title} is told ${other}, not ${plot}`)
  const written = new Set(chapters.filter((each) => !isBlank(each)).map((each) => each.title))
  const part = context.outlineChapterSplit?.previousParts.find((each) => !written.has(each.title))
  if (part) throw new Fault('told-blank-part', `${title} is to go on from ${part.title}, which is blank`)

  // What the plan lists before the current plot has happened, and what stands behind it is still to come.
  const current = context.outlineItems.findIndex(({ isCurrent }) => isCurrent)
  const astray = context.outlineItems.find(({ title: name }, place) => {
    const called = presentPlan().filter((each) => each.title === name)
    const places = called.flatMap((each) => tellersOf(each.id)).map((each) => chapters.indexOf(each))
    return place !== current && places.length > 0 && places.every((one) => (place < current ? one > at : one < at))
  })
  if (astray && current >= 0 && !isShared)
    throw new Fault('told-order', `${title} is told ${astray.title} in the wrong place`)

  const planOf = ({ outlineItemId }: ChapterRecord) => items.get(outlineItemId)?.summary
  const previous = chapters
    .slice(0, at)
    .findLast((each) => author.textOf(each.id).length > 0 || plotsIn(each.summary + planOf(each)).length > 0)
  const ending = previous && sentencesIn(author.textOf(previous.id).join()).at(-1)
  if (ending && sentencesIn(context.previousChapterHandoff?.endingText ?? '').at(-1) !== ending)
    throw new Fault('told-no-end', `${title} isn't told how ${previous.title} ends`)
}

export async function checkAll(author: Author): Promise<void> {
  await checkVersions(author)
  await checkMarks(author)
  for (const chapter of chaptersOfBook(author.chapters)) await checkRequest(author, chapter)
}
