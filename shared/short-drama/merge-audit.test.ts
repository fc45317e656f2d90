/*
 * Checks which verdict holds when a model's audit is merged with a local report that already
 * carries two warnings, a number that still passes while a third distinct one asks for revision.
 */
import type { AuditIssue, ChapterAuditResult, QualityStatus } from '@shared/ai/audit'
import { expect, test } from 'vitest'
import { mergeShortDramaAuditResult } from './merge-audit'

const warning = (ref: string, hint = '改'): AuditIssue => ({ severity: 'warning', category: 'format', ref, hint })
const report = (qualityStatus: QualityStatus) => ({
  ...{ profileId: 'general_short_drama', profileName: '通用', metrics: {}, checks: [] },
  ...{ pass: qualityStatus !== 'fail', qualityStatus, issues: [warning('甲'), warning('')] },
})

// ' 甲 ' equals the local 甲 once trimmed, so its other hint adds nothing. Without a passage the
// hint tells warnings apart, and 别的意见 becomes the third. A refusal means fail only if no status
// comes with it.
test.each<[string, Partial<ChapterAuditResult> | undefined, QualityStatus, QualityStatus]>([
  ['no audit', undefined, 'pass', 'pass'],
  ['the same passage named again', { issues: [warning(' 甲 ', '换个说法')] }, 'pass', 'pass'],
  ['a third warning without a passage', { issues: [warning('', '别的意见')] }, 'pass', 'needs-revision'],
  ['a critical issue', { pass: true, issues: [{ ...warning('乙'), severity: 'critical' }] }, 'pass', 'fail'],
  ['a bare refusal', { pass: false }, 'pass', 'fail'],
  ['a refusal with a milder status', { pass: false, qualityStatus: 'needs-revision' }, 'pass', 'needs-revision'],
  ['a failed local report', { pass: true, qualityStatus: 'pass' }, 'fail', 'fail'],
])('two local warnings and %s', (_, audit, local, qualityStatus) => {
  expect(mergeShortDramaAuditResult(audit, report(local))).toMatchObject({
    qualityStatus,
    pass: qualityStatus !== 'fail',
  })
})
