/*
 * Lets the author choose several files and stages each one, so that a later call can find it by
 * its path. Failures come back as an answer, not as a throw.
 */
import type { WebContext } from '../core/context'
import { pickScopedBrowserFiles } from './choose-files'
import { MAX_CHOSEN_FILES } from './staged-files'

interface StagedFile {
  file: File
  filePath: string
}

type Picked =
  | { success: true; canceled: boolean; files: StagedFile[] }
  | { success: false; canceled: false; files: []; error: string }

/** Several files for a later member, which finds them by their paths. */
export async function pickStagedFiles(context: WebContext, accept: string): Promise<Picked> {
  const fence = context.captureFence()
  try {
    const files = await pickScopedBrowserFiles(context, fence, { accept, multiple: true })
    // Thrown before anything is staged, so a choice of 101 files leaves none behind.
    if (files.length > MAX_CHOSEN_FILES) throw new Error(`单次最多选择 ${MAX_CHOSEN_FILES} 个文件，请分批选择后重试。`)
    // Uses the fence from before the chooser opened, which was checked again once it closed.
    const staged = files.map((file) => ({ file, filePath: context.stagedBrowserFiles.stageBrowserFile(file, fence) }))
    return { success: true, canceled: !files.length, files: staged }
  } catch (error) {
    return { success: false, canceled: false, files: [], error: context.failed(error).error }
  }
}
