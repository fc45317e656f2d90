/*
 * Shows boxes and file choosers by calling functions of the page script inside a window, and hands
 * back what the user chose. `createDialogs` finds a window to carry the dialog, and `ask` shows
 * the box there or, if that page does not respond, in a small window made for it. The path dialogs
 * receive `ask` too and so share this fallback. With no window at all, nothing is shown and the
 * answer is a canceled or empty one.
 */
import { createPathDialogs } from '../system/path-dialogs'
import type { AppWindow, Dialogs, OpenFilesOptions, PageResponse, WindowOptions } from '../types'
import type { Box, BoxAnswer } from '../wire'
import { callInPage } from './call-in-page'
import { ChromiumWindow } from './chromium-window'

// Dialogs that the page side of the layer shows.

async function showBox(window: ChromiumWindow, pageScript: string, box: Box): Promise<BoxAnswer> {
  return (await callInPage(window, pageScript, 'showBox', box, true)).value
}

/** The system's chooser, through a file input; the engine tells the paths of what was picked. */
async function chooseFiles(window: ChromiumWindow, pageScript: string, options: OpenFilesOptions) {
  // The chooser offers "all files" by itself.
  const extensions = (options.filters ?? []).flatMap((filter) => filter.extensions).filter((ending) => ending !== '*')
  const choice = { accept: extensions.map((ending) => `.${ending}`).join(), multiple: options.multiple ?? false }
  // Asked for by reference, not by value: the picked files must stay objects in the page, as
  // `DOM.getFileInfo` takes their object ids.
  const { objectId = '' } = await callInPage(window, pageScript, 'chooseFiles', choice, false)
  const { result } = await window.session.send('Runtime.getProperties', { objectId, ownProperties: true })
  // An array lists its `length` among its own properties. For two files the names are "0", "1" and
  // "length", and only the first two are kept.
  const files = result.filter(({ name }) => /^\d+$/.test(name)).flatMap(({ value }) => value?.objectId ?? [])
  const infos = await Promise.all(files.map((file) => window.session.send('DOM.getFileInfo', { objectId: file })))
  return infos.map(({ path }) => path).filter(Boolean)
}

export const BOX_PAGE_PATH = '/~desktop/box'
export const BOX_PAGE: PageResponse = {
  headers: { 'content-type': 'text/html; charset=utf-8' },
  body: '<!doctype html><meta name="color-scheme" content="light dark">',
}
const BOX_WINDOW = { width: 520, height: 280 }
const ANSWER_WITHIN_MS = 3000

interface DialogOptions {
  pageScript: string
  useSystemChoosers: boolean
  activeWindow(): ChromiumWindow | undefined
  openBoxWindow(options: WindowOptions): Promise<ChromiumWindow>
}

export function createDialogs({ pageScript, useSystemChoosers, activeWindow, openBoxWindow }: DialogOptions): Dialogs {
  // A named window of another kind is passed over in favor of the active one.
  const carrier = (named?: AppWindow) => (named instanceof ChromiumWindow ? named : activeWindow())

  /** A crashed or hung page can show nothing, so its box gets a small window of its own. */
  async function ask(named: AppWindow | undefined, box: Box): Promise<BoxAnswer> {
    const canceled = { button: box.cancelId, input: '' }
    const window = carrier(named)
    if (!window) return canceled
    if (await window.responds(ANSWER_WITHIN_MS)) return showBox(window, pageScript, box).catch(() => canceled)
    if (window.isClosed()) return canceled

    const own = await openBoxWindow({
      path: BOX_PAGE_PATH,
      title: box.title,
      icon: window.options.icon,
      // Centers the box in the work area: at 1920 by 1080 from 0, 0 it stands at left (1920 - 520)
      // / 2 = 700 and top (1080 - 280) / 2 = 400.
      place: ({ left, top, width, height }) => ({
        bounds: {
          ...BOX_WINDOW,
          left: left + Math.round((width - BOX_WINDOW.width) / 2),
          top: top + Math.round((height - BOX_WINDOW.height) / 2),
        },
      }),
    })
    // The box goes when the window it stands in for closes. Once there is an answer this is no
    // longer needed, as the box window is destroyed below.
    const stopFollowing = window.on('closed', () => void own.destroy())
    const answer = await showBox(own, pageScript, box).catch(() => canceled)
    stopFollowing()
    await own.destroy()
    return answer
  }

  const paths = createPathDialogs(ask, useSystemChoosers)
  return {
    async openFiles(options) {
      const window = carrier(options.window)
      return window && !window.isCrashed() ? chooseFiles(window, pageScript, options) : []
    },
    saveFile: async (options) => carrier(options.window) && paths.saveFile(options),
    pickFolder: async (options) => carrier(options.window) && paths.pickFolder(options),
    // Without a `cancelId` the last button stands for canceling: with three buttons that is 2.
    async message({ window, defaultId = 0, cancelId, ...box }) {
      return (await ask(window, { ...box, defaultId, cancelId: cancelId ?? box.buttons.length - 1 })).button
    },
  }
}
