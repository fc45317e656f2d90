// Dialogs that the page side of the layer shows, in a world of its own that the page's scripts cannot reach.
import type { OpenFilesOptions } from '../types'
import type { Box, BoxAnswer } from '../wire'
import type { ChromiumWindow } from './chromium-window'

async function callInPage(
  window: ChromiumWindow,
  pageScript: string,
  name: string,
  argument: unknown,
  byValue: boolean,
) {
  const { session, id: frameId } = window
  const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId, worldName: 'desktop' })
  const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
    executionContextId,
    functionDeclaration: `function (argument) {\n${pageScript}\nreturn desktopPage.${name}(argument)\n}`,
    arguments: [{ value: argument }],
    awaitPromise: true,
    userGesture: true,
    returnByValue: byValue,
  })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result
}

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
