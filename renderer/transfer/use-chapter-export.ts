import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { leavingTitle } from '@shared/chapters/heading'
import type { ChapterRecord } from '@shared/chapters/types'
import { unitWordsOf } from '@shared/text/unit-words'
import { toFileStem } from '@shared/transfer/file-names'
import { leavingText } from '@shared/transfer/leaving-text'
import { useMessage } from 'naive-ui'

const CHANNELS = { TXT: 'exportChapterTxt', DOCX: 'exportChapterDocx' } as const

/** Exports one chapter of the open project, and reports the outcome by itself. */
export function useChapterExport() {
  const store = useAppStore()
  const message = useMessage()

  return async function exportChapter(
    listed: Pick<ChapterRecord, 'id' | 'title'>,
    format: keyof typeof CHANNELS,
  ): Promise<void> {
    const { unit } = unitWordsOf(store.currentProject?.projectKind)
    store.flushEditorContent()
    await store.flushChapterMutations()
    const stored = await store.readChapterWithBody(listed.id).catch(() => undefined)
    const chapter = stored && { ...stored, title: leavingTitle(stored) }
    const title = (chapter ?? listed).title.trim() || `未命名${unit}`
    if (!chapter) return void message.error(`《${title}》正文读取失败，未执行导出`)

    const isProse = store.currentProject?.projectKind !== 'short-drama'
    const answer = await platformApi[CHANNELS[format]]({
      title: chapter.title,
      content: leavingText({ ...chapter, isProse }),
      ...(format === 'DOCX' && { body: chapter.content, isProse }),
      defaultFileName: `${toFileStem(title, unit)}.${format.toLowerCase()}`,
      unitLabel: unit,
    }).catch(() => undefined)
    if (answer?.success) message.success(`已导出《${title}》${format}`)
    else if (!answer?.canceled) message.error(answer?.error || `导出${unit} ${format} 失败`)
  }
}
