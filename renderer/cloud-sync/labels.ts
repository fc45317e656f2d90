import { ASSET_KIND_LIST } from '@shared/assets/kinds'
import type { CloudProjectPreview } from '@shared/cloud/project-sync'
import type { CloudWorkspaceConflict } from '@shared/cloud-sync/conflicts'
import type { CloudMediaHistoryItem } from '@shared/images/types'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asRecord, asText, trimmedText } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { canonicalConflictPayloadText } from './conflict-text'

const TWO = '2-digit'
/** Made at its first use: it takes a fiftieth of a second, for which every start would wait. */
let timeFormat: Intl.DateTimeFormat | undefined

export function formatCloudHistoryTime(value: string | null | undefined): string {
  if (!value) return '未知时间'
  const time = Date.parse(value)
  if (Number.isNaN(time)) return value
  timeFormat ??= new Intl.DateTimeFormat('zh-CN', { month: TWO, day: TWO, hour: TWO, minute: TWO })
  return timeFormat.format(time)
}

export const cloudWorkKindLabel = ({ projectKind }: Pick<CloudProjectPreview, 'projectKind'>) =>
  projectKind === 'short-drama' ? '微短剧剧本' : '小说项目'

const LOG_STATUS_LABELS: Record<string, string> = {
  pending: '等待上传',
  in_flight: '正在上传',
  retry: '等待重试',
  blocked: '被拒绝',
  conflict: '有内容差异',
  done: '完成',
  succeeded: '完成',
  failed: '失败',
}

export const syncLogStatusLabel = (status: string) => LOG_STATUS_LABELS[status] ?? status

export const syncPhaseLabel = (phase: string) => (phase === 'cloud-authoritative-reset' ? '从团队云重新校准' : phase)

const ENTITY_TYPE_LABELS: Record<string, string> = {
  project: '项目信息',
  worldview_entry: '世界观',
  character: '角色',
  organization: '组织',
  character_relationship: '人物关系',
  organization_membership: '组织成员',
  scene_family: '场景族组',
  scene_location: '场景',
  prop_item: '道具',
  inspiration_entry: '灵感',
  outline_volume: '分卷/分组',
  outline_item: '大纲',
  chapter: '章节/分集',
  chapter_asset_association: '章节素材',
  chapter_version: '历史版本',
  chapter_parallel_document: '剧本拆分文档',
  assistant_session: '全局助手的对话',
  workflow_document: '流程文档',
  plot_thread: '剧情线',
  visual_style_profile: '视觉风格',
  fusion_workspace: '融合开书',
  knowledge_document: '知识文档',
  reference_work: '参考作品',
  asset: '资源文件',
}

export const cloudEntityTypeLabel = (type: string) =>
  type.startsWith('story_') ? '故事状态' : (ENTITY_TYPE_LABELS[type] ?? type)

/** What a picture was drawn for. A record that is gone is told by its id. */
export function mediaTargetLabel(item: CloudMediaHistoryItem, workspace: ProjectWorkspace | undefined): string {
  if (item.kind !== 'image' || !item.targetType) return ''
  const { requestKind, targetType, targetId } = item
  if (requestKind === 'canvas_image') return '砚舟画布'
  const kind = ASSET_KIND_LIST.find(({ entityType }) => entityType === targetType)
  const record = kind && workspace?.[kind.collection].find(({ id }) => id === targetId)
  return `${cloudEntityTypeLabel(targetType)} · ${record?.name || targetId}`
}

export type ConflictSide = 'local' | 'remote'

export function cloudConflictTitle({ localPayload, remotePayload, entityId }: CloudWorkspaceConflict): string {
  const names = [localPayload, remotePayload].map(asRecord).flatMap(({ title, name }) => [title, name])
  return names.map((name) => trimmedText(name)).find(Boolean) ?? entityId
}

function sideText({ entityType, ...conflict }: CloudWorkspaceConflict, side: ConflictSide): string {
  const payload = conflict[`${side}Payload`]
  return entityType === 'chapter'
    ? getPlainTextFromEditorContent(asText(asRecord(payload).content))
    : JSON.stringify(payload ?? null, null, 2)
}

/** A chapter as its author reads it, anything else in its stored form, so that nothing of the difference is hidden. */
export function cloudConflictPayloadText(conflict: CloudWorkspaceConflict, side: ConflictSide): string {
  if (conflict.entityType === 'chapter') return canonicalConflictPayloadText(conflict, side)
  return conflict[`${side}Deleted`] ? '（此版本已删除）' : sideText(conflict, side)
}

export function cloudConflictPayloadDetail(conflict: CloudWorkspaceConflict, side: ConflictSide): string {
  if (conflict[`${side}Deleted`]) return '已删除'
  const text = sideText(conflict, side)
  const lines = text ? text.split(/\r?\n/).length : 0
  return `${text.length.toLocaleString('zh-CN')} 字符 · ${lines.toLocaleString('zh-CN')} 行`
}
