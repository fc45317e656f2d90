// An audit as the author reads it.
import {
  AUDIT_FAILURE_CATEGORY,
  type AuditSeverity,
  type ChapterAuditResult,
  type DimensionScore,
  type QualityStatus,
} from '@shared/ai/audit'
import { clamp, cutText } from '@shared/values'

const VERDICTS = {
  pass: { label: '质检建议：可用', tone: 'success', advice: '正文已保存。当前审计未发现硬伤，可继续人工微调。' },
  'needs-revision': {
    label: '质检建议：需修改',
    tone: 'warning',
    advice: '正文已保存。以下为修改建议，不会阻止你继续使用或编辑稿件。',
  },
  fail: {
    label: '质检建议：重点修改',
    tone: 'danger',
    advice: '正文已保存。当前只提示高风险修改项，不会删除稿件或阻止后续人工处理。',
  },
} as const satisfies Record<QualityStatus, unknown>

export const SEVERITY_LABELS: Record<AuditSeverity, string> = { critical: '严重', warning: '建议', hint: '提示' }

/** A category that is not listed is shown as the model wrote it. */
const CATEGORY_LABELS = new Map(
  Object.entries({
    payoff: '兑现',
    'ending-change': '章尾变化',
    hold: '底牌',
    'do-not-do': '红线',
    'opening-hook': '开头钩子',
    'ending-hook': '结尾钩子',
    'word-count': '字数',
    'hard-rule': '硬规则',
    'main-style': '主文风',
    'beat-pool': '桥段池',
    'project-constraint': '项目约束',
    format: '格式',
    typo: '错别字',
    dialogue: '台词',
    filmable: '可拍性',
    'event-closure': '事件闭环',
    'information-or-relationship': '信息与关系',
    'type-fit': '题材契合',
    'emotional-reward': '情绪回报',
    hook: '开场与集尾',
    continuity: '衔接与因果',
    wording: '用词',
    punctuation: '标点',
    grammar: '语病',
    [AUDIT_FAILURE_CATEGORY]: '质检未完成',
  }),
)

export function describeAudit({ pass, qualityStatus, issues, dimensionScores = [] }: ChapterAuditResult) {
  const counts = Object.entries(SEVERITY_LABELS).map(
    ([severity, label]) => `${issues.filter((issue) => issue.severity === severity).length} ${label}`,
  )
  return {
    ...VERDICTS[qualityStatus ?? (pass ? 'pass' : 'fail')],
    summary: `共 ${issues.length} 项：${counts.join(' / ')}`,
    issues: issues.map((issue) => ({ ...issue, category: CATEGORY_LABELS.get(issue.category) ?? issue.category })),
    scores: dimensionScores.filter(({ dimension, score }) => dimension && Number.isFinite(score)).slice(0, 6),
  }
}

export const RADAR_CENTRE = 88
const RADAR_RADIUS = 54
const RADAR_LABEL_RADIUS = 72

function textAnchor(x: number) {
  if (Math.abs(x - RADAR_CENTRE) <= 6) return 'middle'
  return x > RADAR_CENTRE ? 'start' : 'end'
}

/** The first axis points up, the others follow clockwise. */
export function layOutRadar(scores: readonly DimensionScore[]) {
  function pointAt(axis: number, radius: number) {
    const angle = (axis / scores.length - 0.25) * 2 * Math.PI
    return { x: RADAR_CENTRE + radius * Math.cos(angle), y: RADAR_CENTRE + radius * Math.sin(angle) }
  }
  const polygon = (shareOf: (entry: DimensionScore) => number) =>
    scores
      .map((entry, axis) => pointAt(axis, RADAR_RADIUS * shareOf(entry)))
      .map(({ x, y }) => `${x.toFixed(1)},${y.toFixed(1)}`)
      .join(' ')

  return {
    grid: [0.25, 0.5, 0.75, 1].map((share) => polygon(() => share)),
    area: polygon(({ score }) => clamp(Math.round(score), 0, 10) / 10),
    axes: scores.map(({ dimension }, axis) => {
      const place = pointAt(axis, RADAR_LABEL_RADIUS)
      const label = { ...place, text: cutText(dimension, 6, '…'), anchor: textAnchor(place.x) }
      return { end: pointAt(axis, RADAR_RADIUS), label }
    }),
  }
}
