/*
 * Asks for a file to save to or for a folder, and gives back the path, or nothing on cancel. The
 * system's chooser comes first if it is enabled; where it gives no answer, a box with a text field
 * takes over and returns with a reason until the input holds. Both dialogs share the last folder
 * used, against which default paths are resolved.
 */
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, extname, isAbsolute, join, resolve } from 'node:path'
import type { AppWindow, Dialogs, FileFilter } from '../types'
import type { Box, BoxAnswer } from '../wire'
import { askSystemChooser, type PathQuestion } from './system-chooser'

type Ask = (box: Box) => Promise<BoxAnswer>

/**
 * Any failure, not just a missing entry, counts as nothing being there.
 */
const statOf = (path: string) => stat(path).catch(() => undefined)

/** Save and folder dialogs: the system's chooser where there is one, else a box that asks for the path. */
export function createPathDialogs(
  askOn: (window: AppWindow | undefined, box: Box) => Promise<BoxAnswer>,
  useSystemChoosers: boolean,
): Pick<Dialogs, 'saveFile' | 'pickFolder'> {
  let lastFolder = homedir()

  async function choose(ask: Ask, question: PathQuestion) {
    // A cancel is an answer without a path and ends the question; only an absent answer leads on
    // to the box.
    const chosen = useSystemChoosers ? await askSystemChooser(question) : undefined
    return chosen ? { path: chosen.path, confirmed: true } : { path: await askForPath(ask, question), confirmed: false }
  }

  return {
    async saveFile({ window, title, defaultPath, filters }) {
      const ask: Ask = (box) => askOn(window, box)
      let suggestion = resolve(lastFolder, defaultPath)
      for (;;) {
        const { path: chosen, confirmed } = await choose(ask, { kind: 'save', title, suggestion })
        if (!chosen) return undefined
        const path = withEnding(chosen, filters)
        lastFolder = dirname(path)
        // The system's chooser has asked about the name as it was typed, not about one that we completed.
        if ((confirmed && path === chosen) || (await mayWrite(ask, path))) return path
        // After a refusal to replace, the question comes again with the refused path filled in.
        suggestion = path
      }
    },
    async pickFolder({ window, title, defaultPath = '' }) {
      const ask: Ask = (box) => askOn(window, box)
      const { path } = await choose(ask, { kind: 'folder', title, suggestion: resolve(lastFolder, defaultPath) })
      lastFolder = path ?? lastFolder
      return path
    },
  }
}

/** What stands behind the dot of 定稿 v1.2 is no ending: without its own, no dialog that opens files would show it. */
function withEnding(path: string, filters: FileFilter[] = []): string {
  const endings = filters.flatMap(({ extensions }) => extensions)
  const [usual = '*'] = endings
  // With the filter `pdf`, `定稿 v1.2` has the unlisted ending `2` and becomes `定稿 v1.2.pdf`, while
  // `A.PDF` stays. Without filters, or with `*` first, the path is left alone.
  return usual === '*' || endings.includes(extname(path).slice(1).toLowerCase()) ? path : `${path}.${usual}`
}

async function mayWrite(ask: Ask, path: string): Promise<boolean> {
  if (!(await statOf(path))) return true
  const message = `“${basename(path)}”已存在。要替换它吗？`
  // Cancel is the default button too, so replacing takes a deliberate choice.
  const box: Box = { type: 'warning', title: '替换文件', message, buttons: ['取消', '替换'], defaultId: 0, cancelId: 0 }
  return (await ask(box)).button === 1
}

async function askForPath(ask: Ask, { kind, title, suggestion }: PathQuestion): Promise<string | undefined> {
  const message = kind === 'save' ? '请输入文件的完整路径' : '请输入文件夹的完整路径'
  const buttons = ['取消', kind === 'save' ? '保存' : '选择']
  let input = suggestion
  let detail: string | undefined
  for (;;) {
    const answer = await ask({ title, message, detail, input, buttons, defaultId: 1, cancelId: 0 })
    if (answer.button === 0) return undefined
    input = answer.input.trim()
    // `~/a` is looked up in the home folder, but `~name` stays as typed and is then turned down as
    // not absolute.
    const path = /^~([/\\]|$)/.test(input) ? join(homedir(), input.slice(1)) : input
    detail = await problemWith(path, kind)
    if (!detail) return resolve(path)
  }
}

async function problemWith(path: string, kind: PathQuestion['kind']): Promise<string | undefined> {
  // Comes first, since `stat` would look up a relative path from the process's working directory.
  if (!isAbsolute(path)) return '这不是完整的路径。'
  const folder = kind === 'save' ? dirname(path) : path
  if (!(await statOf(folder))?.isDirectory()) return `文件夹“${folder}”不存在。`
  if (kind === 'save' && (await statOf(path))?.isDirectory()) return '这是一个文件夹，请在后面加上文件名。'
  return undefined
}
