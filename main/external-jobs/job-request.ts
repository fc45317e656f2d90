import { EXECUTION_MODES, type PlanAExecutionMode, type PlanAExternalJobRequest } from '@shared/external-jobs/types'
import { asRecord, isOneOf, isRecord } from '@shared/values'
import { apiError } from './errors'
import { hasText, isFencingToken } from './outbox-entry'

type Rules = Record<string, (value: unknown) => boolean>

const isOptionalText = (value: unknown) => value === undefined || typeof value === 'string'
const isOptionalMode = (value: unknown) => value === undefined || isOneOf(value, EXECUTION_MODES)

const REQUEST_RULES: Rules = {
  projectId: hasText,
  nodeId: hasText,
  chapterId: isOptionalText,
  executionMode: isOptionalMode,
  toolId: isOptionalText,
  operationId: hasText,
  inputPayload: isRecord,
  billingProjectId: isOptionalText,
  billingProjectName: isOptionalText,
  job: isRecord,
}
const JOB_RULES: Rules = {
  jobId: hasText,
  fencingToken: isFencingToken,
  leaseUntil: (value) => typeof value === 'string' && !Number.isNaN(Date.parse(value)),
  executionMode: isOptionalMode,
  toolKind: isOptionalText,
}

function brokenField(value: unknown, rules: Rules): string | undefined {
  const record = asRecord(value)
  return Object.keys(rules).find((field) => !rules[field]!(record[field]))
}

const invalidField = (request: unknown) => {
  const inJob = brokenField(asRecord(request).job, JOB_RULES)
  return brokenField(request, REQUEST_RULES) ?? (inJob && `job.${inJob}`)
}

const isJobRequest = (value: unknown): value is PlanAExternalJobRequest => !invalidField(value)

/** A page of the web sends it, so nothing is taken for granted. */
export function parseJobRequest(value: unknown): PlanAExternalJobRequest {
  if (isJobRequest(value)) return value
  const message = `Plan A job request is invalid: ${invalidField(value)}`
  throw apiError(message, { code: 'INVALID_REQUEST', dispatched: false })
}

export function modeOf({ executionMode, job }: PlanAExternalJobRequest): PlanAExecutionMode {
  return executionMode ?? job.executionMode ?? 'jimeng_local'
}
