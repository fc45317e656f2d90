// Pictures are drawn from the worldview. Many a book has none, and states its time in the premise or in its first lines.
import { isPreludeHeading } from '@shared/text/headings'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import type { ProjectWorkspace as Book } from '@shared/workspace/types'
import { statedTimesIn, storyTime } from './story-time'

type Entry = Pick<Book['worldviewEntries'][number], 'type' | 'title' | 'content'>

const WITH_THE_TIME = ['current_status', 'novel_setting', 'task_plan']
const FIRST_LINES = 300
/** On the board of an adaptation. */
const OF_ITS_BOOK = /^(?:类型承诺|全书概括)：.+/gm
const statesTime = (text: string) => statedTimesIn(text).length > 0

/** A prologue often plays long before. */
export const openingChapterOf = ({ chapters }: Pick<Book, 'chapters'>) =>
  chapters.find(({ title }) => !isPreludeHeading(title))

/** With what the opening says of the time, where no entry does. `told` are those that a request has room for. */
export function datedWorldview(book: Book, told: readonly Entry[] = book.worldviewEntries): readonly Entry[] {
  if (book.worldviewEntries.some(({ title, content }) => statesTime(`${title}：${content}`))) return told
  const [volume] = book.outlineVolumes
  const papers = volume?.workflowDocuments.filter(({ key }) => WITH_THE_TIME.includes(key)) ?? []
  const chapter = openingChapterOf(book)
  const begun = [volume, book.outlineItems[0], chapter].map((record) => record?.summary ?? '')
  const firstLines = getPlainTextFromEditorContent(chapter?.content).slice(0, FIRST_LINES)
  const adapted = book.fusionWorkspace?.globalInstruction.match(OF_ITS_BOOK) ?? []
  // 都市 with a bowl of 乾隆年间 plays at no sure time.
  const texts = [...begun, ...papers.map(({ content }) => content), firstLines, adapted.join('\n')]
  const text = texts.find((one) => storyTime(one) && statesTime(one))
  const content = text?.split(/(?<=[。！？\n])/).find(statesTime) ?? adapted.findLast((one) => storyTime(one))
  return content ? [{ type: '时代', title: '时代背景', content: content.trim() }, ...told] : told
}
