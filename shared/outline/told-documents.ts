// The working files as requests are told them: what the author has laid down, and apart from it those that tell how the
// story stood when they were written.
import { cleanEpisodeTitleBody, hasOwnName } from '@shared/text/episode-titles'
import { nowIso } from '@shared/values'
import type { OutlineVolume, ToldDocument, WorkflowDocument, WorkflowDocumentKey } from './types'
import { STATE_HEADING, withWorkflowTexts } from './workflow-documents'

type Told = WorkflowDocument & Pick<ToldDocument, 'when'>

const STATE_KEYS: readonly WorkflowDocumentKey[] = ['progress', 'current_status', 'resource_ledger']

export const tellsState = ({ key }: Pick<WorkflowDocument, 'key'>) => STATE_KEYS.includes(key)

/** The document with how things stand after that chapter below what it says already. Each chapter has one such section. */
export function withStateAfter(document: WorkflowDocument, chapterTitle: string, text: string): WorkflowDocument {
  const heading = `## 写到《${chapterTitle}》时`
  // Its own headings stand below this one.
  const state = text
    .trim()
    .replace(/^# .*\n+/, '')
    .replace(/^##? /gm, '### ')
  if (document.content.split('\n').includes(heading) || document.content.includes(state)) return document
  return { ...document, content: `${document.content.trim()}\n\n${heading}\n${state}\n`, updatedAt: nowIso() }
}

/** The volume after chapters were renamed, by their former titles: each state follows its own. */
export const withStatesRetitled = (volume: OutlineVolume, titles: ReadonlyMap<string, string>) =>
  withWorkflowTexts(volume, ({ content }) =>
    content.replace(new RegExp(STATE_HEADING, 'gm'), (line, title) =>
      line.replace(title, () => titles.get(title) ?? title),
    ),
  )

/**
 * Whether a state is of this chapter or a later one. One whose chapter has had another number since is known by its name; of a
 * chapter that has gone, nobody can say.
 */
export function createToComeTest(chapters: readonly { id: string; title: string }[], chapterId = '') {
  const place = chapters.findIndex(({ id }) => id === chapterId)
  const placeOf = (title: string, read = (each: string) => each) =>
    chapters.findLastIndex((chapter) => read(chapter.title) === read(title))
  return (title: string): boolean => {
    const titled = placeOf(title)
    const at = titled < 0 && hasOwnName(title) ? placeOf(title, cleanEpisodeTitleBody) : titled
    return place >= 0 && (at < 0 || at >= place)
  }
}

/** It began with a state that is still to come. */
export const isHeadingAlone = ({ content }: Pick<WorkflowDocument, 'content'>): boolean => /^#.*$/.test(content)

/** The latest state that doesn't tell of what is still to come. */
function asState(document: WorkflowDocument, isToCome: (chapterTitle: string) => boolean): Told {
  const [first = '', ...later] = document.content.split(STATE_HEADING)
  const states = later.flatMap((title, at) => (at % 2 === 0 ? { title, text: later[at + 1] ?? '' } : []))
  const latest = states.findLast(({ title }) => !isToCome(title))
  if (latest) return { ...document, content: latest.text.trim(), when: `写到《${latest.title}》` }
  return {
    ...document,
    content: first.trim(),
    when: states.length > 0 ? '开书' : `${document.updatedAt.slice(0, 10)}写下这些`,
  }
}

const DRAMA_PLAN = '# 微短剧创作方案\n'
const COPIED_FACTS = /^(?:项目|题材|规格)：.*\n*/gm

/** The title, genre and format that a drama began with stand in its plan. The project says what they are now. */
function withoutCopiedFacts(content: string): string {
  if (!content.startsWith(DRAMA_PLAN)) return content
  const [head = '', ...sections] = content.split(/^(?=## )/m)
  return [head.replace(COPIED_FACTS, ''), ...sections].join('')
}

export const asTold = (document: WorkflowDocument, isToCome = (_chapterTitle: string) => false): Told =>
  tellsState(document) ? asState(document, isToCome) : { ...document, content: withoutCopiedFacts(document.content) }
