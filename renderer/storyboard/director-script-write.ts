import type { AppStore } from '@renderer/store'
import {
  type ChapterAddress,
  isStillToReplace,
  readStoredBody,
  titleOfChapter,
  writeChapterBody,
} from '@renderer/store/write-body'
import { delay } from '@shared/async/waits'
import { carryHeading } from '@shared/chapters/heading'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { errorMessage } from '@shared/values'

/** By then every late report of the editor has come. */
const SETTLE_MS = 750
const LAST_SETTLE_MS = 120

export const episodeGone = () => new Error('当前分集已不存在。')
export const conversionCanceled = () => new Error('导演剧本转化已取消。')
const notSaved = (reason: unknown) => new Error(`导演剧本已生成，但正文保存失败：${errorMessage(reason)}`)

/** Makes a version of the old text. Fails when the episode no longer has the text that was converted. */
async function keepOldText(store: AppStore, address: ChapterAddress, given: string) {
  const version = await store.saveChapterVersion(address.chapterId, address.projectId)
  const told = '正文在转化期间有改动，导演剧本没有写入'
  if (!(await isStillToReplace(store, address, { given, told }))) throw episodeGone()
  if (!version.success) throw notSaved(version.error)
}

/** The script is written when the database gives it back, also a moment later. */
export async function replaceWithDirectorScript(
  store: AppStore,
  address: ChapterAddress,
  { title, converted, script, signal }: { title: string; converted: string; script: string; signal?: AbortSignal },
): Promise<void> {
  const html = carryHeading(serializePlainTextToHtml(script), title, titleOfChapter(store, address))
  const isScript = (body?: string) =>
    body !== undefined && getPlainTextFromEditorContent(body) === getPlainTextFromEditorContent(html)
  async function write(): Promise<boolean> {
    if (signal?.aborted) throw conversionCanceled()
    const stored = await writeChapterBody(store, address, html).catch((error) => {
      throw notSaved(error)
    })
    return isScript(stored)
  }
  async function isStillThere(afterMs: number): Promise<boolean> {
    await delay(afterMs)
    await store.flushChapterMutations()
    return isScript(await readStoredBody(address))
  }

  await keepOldText(store, address, converted)
  if (!(await write())) await write()
  if (await isStillThere(SETTLE_MS)) return
  await write()
  if (await isStillThere(LAST_SETTLE_MS)) return
  await store.reloadChapterFromDb(address.chapterId, address.projectId)
  throw new Error('导演剧本已生成，但正式正文写回校验失败，原正文未覆盖。')
}
