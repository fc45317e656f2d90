import {
  type NewScreenplayArtifact,
  SCREENPLAY_KINDS,
  type ScreenplayArtifact,
  type ScreenplayArtifactVersion,
} from '@shared/ai/screenplay-artifacts'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskPayload } from '@shared/ai/types'
import { textFingerprint } from '@shared/text/fingerprint'
import { asRecord, asText, isOneOf, isRecord, trimmedList, trimmedText } from '@shared/values'
import type { AiTaskOutcome } from '../runner/task-run'

export interface ScreenplayArtifactStore {
  createScreenplayArtifact(artifact: NewScreenplayArtifact): Promise<ScreenplayArtifact>
  createScreenplayArtifactVersion(version: ScreenplayArtifactVersion): Promise<ScreenplayArtifact>
}

const MAIN_ARTIFACTS: Partial<Record<AiTaskKind, Pick<NewScreenplayArtifact, 'kind' | 'title'>>> = {
  'screenplay-create': { kind: 'draft', title: '剧本候选草稿' },
  'screenplay-review': { kind: 'review', title: '剧本专项审阅' },
  'screenplay-repair': { kind: 'repair', title: '剧本修订版本' },
}

/** What a finished task leaves in the project's screenplay store, in the order of storing. Mostly nothing. */
export function screenplayArtifactsOf(
  { task, context }: AiTaskPayload,
  { result, meta }: AiTaskOutcome,
): NewScreenplayArtifact[] {
  const main = MAIN_ARTIFACTS[task]
  if (!main || !meta.projectId) return []
  const common = {
    projectId: meta.projectId,
    sourceArtifactId: trimmedText(context.sourceArtifactId) || undefined,
    sourceHash: trimmedText(context.sourceHash) || textFingerprint(asText(context.sourceText)),
    skillId:
      meta.usedSkills.find((id) => id.startsWith('screenplay-')) ?? trimmedList(context.forcedSkillIds)[0] ?? task,
    skillVersion: '1.0.0',
  }
  const asJson = (value: unknown) => ({ payload: asRecord(value), markdown: JSON.stringify(asRecord(value), null, 2) })
  const plans: NewScreenplayArtifact[] = [
    { ...common, kind: 'brief', title: '剧本方向卡', ...asJson(result.projectBrief) },
    { ...common, kind: 'outline', title: '剧本大纲', ...asJson(result.outline) },
  ]
  return [
    ...(task === 'screenplay-create' ? plans : []),
    {
      ...common,
      kind: main.kind,
      title: trimmedText(context.title) || main.title,
      payload: result,
      markdown: asText(result.reportMarkdown) || asText(result.synthesisMarkdown) || asText(result.revisedText),
    },
  ]
}

/** A request that names an artifact adds a version to it; any other makes a new artifact. */
export async function saveScreenplayArtifact(store: ScreenplayArtifactStore, request: unknown) {
  const { kind, payload, markdown, ...fields } = asRecord(request)
  const artifactId = trimmedText(fields.artifactId)
  const source = { projectId: trimmedText(fields.projectId), sourceHash: asText(fields.sourceHash) }
  if (artifactId) {
    return store.createScreenplayArtifactVersion({
      ...source,
      artifactId,
      ...(isRecord(payload) && { payload }),
      ...(typeof markdown === 'string' && { markdown }),
    })
  }
  if (!isOneOf(kind, SCREENPLAY_KINDS)) throw new Error('无效的 screenplay artifact 类型')
  return store.createScreenplayArtifact({
    ...source,
    kind,
    title: asText(fields.title),
    sourceArtifactId: trimmedText(fields.sourceArtifactId) || undefined,
    skillId: asText(fields.skillId),
    skillVersion: asText(fields.skillVersion),
    payload: asRecord(payload),
    markdown: asText(markdown),
  })
}
