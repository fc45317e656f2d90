import type { AppStore } from '@renderer/store'
import { replaceBody, titleOfChapter } from '@renderer/store/write-body'
import { manuscriptToHtml } from '@shared/text/editor-html'
import { type DraftTarget, missingTargetError, unitLabel } from './target'

/** Writes the texts of one run into its chapter, which said `given` when the run began. */
export function createDraftWriter(store: AppStore, target: DraftTarget, given: string) {
  const titleAsked = titleOfChapter(store, target)
  const words = {
    overtaken: '正文在生成期间有改动，新稿没有写入',
    gone: missingTargetError(target).message,
    unsaved: '',
    lost: `${unitLabel(target)}已生成，但正式正文写回校验失败，原正文未覆盖。`,
  }
  return async (text: string, isInsisted = false): Promise<void> => {
    const html = manuscriptToHtml(text)
    await replaceBody(store, target, { html, given: isInsisted ? undefined : given, titleAsked, words })
    given = text
  }
}
