import type { ChapterParallelDocument, ChapterRecord } from '@shared/chapters/types'
import type { MessageApi } from 'naive-ui'
import type { ScriptSplitRunOptions, SplitSkill } from '../run-options'

export interface SplitRunRequest extends ScriptSplitRunOptions {
  /** Where the run tells the author how it goes. */
  message?: Pick<MessageApi, 'info' | 'success' | 'warning' | 'error'>
}

/** Nothing when the run was refused, failed or was canceled: `onError` has the reason. Never rejects by itself. */
export async function runScriptSplit(
  _chapter: Pick<ChapterRecord, 'id'>,
  _skill: SplitSkill,
  _modelKey: string,
  { onError }: SplitRunRequest = {},
): Promise<ChapterParallelDocument | null> {
  onError?.(new Error('剧本拆分暂不可用。'))
  return null
}
