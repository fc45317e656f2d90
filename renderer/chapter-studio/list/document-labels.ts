import { writingLineLabel } from '@renderer/ai/strip/use-model-lines'
import type { ScriptSplitRun } from '@renderer/store/split-runs'
import { resolveScriptSplitPublicationState } from '@renderer/storyboard/publication-state'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { WaitingDocument } from '@shared/cloud-sync/document-status'
import { resolveAutomaticStoryboardDuration } from '@shared/storyboard/source-context'
import { isAutomaticStoryboardSkillId, knownSplitSkill } from '@shared/storyboard/split-profiles'
import { isConflictCopy } from '@shared/text/title-marks'

const AUTOMATIC_LABEL = '自动分镜'
const UNKNOWN_DURATION_HINT = '这是旧版分镜稿，生成时没有记录分镜时长。新生成的分镜稿会保存对应时长。'

/** Why an episode cannot be deleted just now. */
export const BEING_SPLIT = '本集正在拆分，完成或取消后才能删除。'

export function parallelDocumentSkillLabel({ skillId, skillName, title }: ChapterParallelDocument): string {
  if (isAutomaticStoryboardSkillId(skillId)) return AUTOMATIC_LABEL
  return skillName.trim() || knownSplitSkill(skillId)?.label || title.trim() || '未命名 Skill'
}

export function pendingScriptSplitLabel({ skillId, skillName, storyboardDuration, modelKey }: ScriptSplitRun): string {
  if (!isAutomaticStoryboardSkillId(skillId)) {
    const label = knownSplitSkill(skillId)?.label
    return label ? `${label}生成中` : `拆分中 · ${skillName}`
  }
  const model = writingLineLabel(modelKey)
  return `${AUTOMATIC_LABEL} · ${storyboardDuration || '30'}秒${model && ` · ${model}`}生成中`
}

interface DocumentTag {
  text: string
  hint?: string
  /** It asks for something. */
  tone?: 'warning' | 'error'
  /** A narrow list cuts this one, and leaves the others whole. */
  mayBeCut?: boolean
}

const PUBLICATION_TAGS = {
  'publish-failed': { text: '待发布', tone: 'error' },
  publishing: { text: '发布中', tone: 'warning' },
  'local-checkpoint': { text: '本机检查点', tone: 'warning' },
} as const

/** It bears the name, length and model of the document that it was taken from. */
const COPY_TAG = { text: '副本', tone: 'warning' } as const

function durationTag(document: ChapterParallelDocument): DocumentTag | undefined {
  const duration = resolveAutomaticStoryboardDuration(document)
  if (duration) return { text: `${duration}秒` }
  return isAutomaticStoryboardSkillId(document.skillId) ? { text: '旧版', hint: UNKNOWN_DURATION_HINT } : undefined
}

/** Whether it is a copy, or finished and in the cloud; else the length of its segments and the model that wrote it. */
export function parallelDocumentTags(
  document: ChapterParallelDocument,
  waits?: WaitingDocument['state'],
): DocumentTag[] {
  const model = writingLineLabel(document.modelKey)
  const origin = [durationTag(document) ?? [], model ? { text: model, mayBeCut: true } : []].flat()
  const state = resolveScriptSplitPublicationState(document, waits)
  const tag = isConflictCopy(document) ? COPY_TAG : state && PUBLICATION_TAGS[state]
  // A narrow list has no room for more.
  return tag ? [{ ...tag, hint: origin.map(({ text }) => text).join(' · ') }] : origin
}
