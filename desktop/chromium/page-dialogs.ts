// Dialogs that the page side of the layer shows.
import type { OpenFilesOptions } from '../types'
import type { Box, BoxAnswer } from '../wire'
import { callInPage } from './call-in-page'
import type { ChromiumWindow } from './chromium-window'

export async function showBox(window: ChromiumWindow, pageScript: string, box: Box): Promise<BoxAnswer> {
  return (await callInPage(window, pageScript, 'showBox', box, true)).value
}

/** The system's chooser, through a file input; the engine tells the paths of what was picked. */
export async function chooseFiles(window: ChromiumWindow, pageScript: string, options: OpenFilesOptions) {
  // The chooser offers "all files" by itself.
  const extensions = (options.filters ?? []).flatMap((filter) => filter.extensions).filter((ending) => ending !== '*')
  const choice = { accept: extensions.map((ending) => `.${ending}`).join(), multiple: options.multiple ?? false }
  const { objectId = '' } = await callInPage(window, pageScript, 'chooseFiles', choice, false)
  const { result } = await window.session.send('Runtime.getProperties', { objectId, ownProperties: true })
  const files = result.filter(({ name }) => /^\d+$/.test(name)).flatMap(({ value }) => value?.objectId ?? [])
  const infos = await Promise.all(files.map((file) => window.session.send('DOM.getFileInfo', { objectId: file })))
  return infos.map(({ path }) => path).filter(Boolean)
}
