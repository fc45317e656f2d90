// Pictures are drawn from the worldview. Many a book has none, and states its time in the premise alone.
import type { ProjectWorkspace } from '@shared/workspace/types'
import { statedTimesIn, storyTime } from './story-time'

type Entry = Pick<ProjectWorkspace['worldviewEntries'][number], 'type' | 'title' | 'content'>
type Book = Pick<ProjectWorkspace, 'worldviewEntries' | 'outlineVolumes' | 'outlineItems' | 'chapters'>

const WITH_THE_TIME = ['current_status', 'novel_setting', 'task_plan']
const statesTime = (text: string) => statedTimesIn(text).length > 0

/** With what the opening says of the time, where no entry does. `told` are those that a request has room for. */
export function datedWorldview(book: Book, told: readonly Entry[] = book.worldviewEntries): readonly Entry[] {
  if (book.worldviewEntries.some(({ title, content }) => statesTime(`${title}：${content}`))) return told
  const [volume] = book.outlineVolumes
  const papers = volume?.workflowDocuments.filter(({ key }) => WITH_THE_TIME.includes(key)) ?? []
  const begun = [volume, book.outlineItems[0], book.chapters[0]].map((record) => record?.summary ?? '')
  // 都市 with a bowl of 乾隆年间 plays at no sure time.
  const text = [...begun, ...papers.map(({ content }) => content)].find((one) => storyTime(one) && statesTime(one))
  const content = text?.split(/(?<=[。！？\n])/).find(statesTime)
  return content ? [{ type: '时代', title: '时代背景', content: content.trim() }, ...told] : told
}
