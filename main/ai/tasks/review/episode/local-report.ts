import { type AuditIssue, resolveQualityStatus, type ShortDramaDeterministicReport } from '@shared/ai/audit'
import { ABOUT_EPISODE_TITLE, isSceneHeader } from '@shared/review/layout-findings'
import { resolveDeterministicReport } from '@shared/short-drama/episode-report'
import { resolveContextGenreProfile } from '@shared/short-drama/genre-recognition'
import type { UnknownRecord } from '@shared/values'
import { episodeText } from './duties'

const ABOUT_HEADER_FORM = /场景头|场号格式|场次格式/

/** The checks that need no model, without those that only ask for another layout. */
export function resolveReviewDeterministicReport(context: UnknownRecord): ShortDramaDeterministicReport {
  const text = episodeText(context)
  const report = resolveDeterministicReport(context, text, resolveContextGenreProfile(context))
  const hasScenes = text.split('\n').some(isSceneHeader)
  const isLayout = ({ category, ref }: AuditIssue) =>
    category === 'format' && (ABOUT_EPISODE_TITLE.test(ref) || (hasScenes && ABOUT_HEADER_FORM.test(ref)))
  const issues = report.issues.filter((issue) => !isLayout(issue))
  const qualityStatus = resolveQualityStatus(issues)
  return { ...report, issues, qualityStatus, pass: qualityStatus !== 'fail' }
}
