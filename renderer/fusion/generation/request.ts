import type { Question } from '@renderer/design/confirm'
import { clamp, finiteNumber } from '@shared/values'

interface Bounds {
  min: number
  max: number
}

/** A cleared field is null. */
export interface RangeForm {
  start: number | null
  end: number | null
}

export function boundedRange(form: RangeForm, { min, max }: Bounds): { start: number; end: number } {
  const start = clamp(Math.round(finiteNumber(form.start) ?? min), min, max)
  return { start, end: clamp(Math.round(finiteNumber(form.end) ?? start), start, max) }
}

/** What the author settles before something is generated: which episodes, and what to mind. */
export interface GenerationRequest {
  title: string
  action: string
  unit: string
  range?: Bounds & { start: number; end: number }
  instruction?: string
  placeholder?: string
  /** What it is made from, for the range that is settled. */
  material?(range: { start: number; end: number }): string
  /** Asked before everything in the range is written anew, although it is there. */
  rewriteQuestion?(range: { start: number; end: number }): Question | undefined
  /** The dialog stays until a promise has answered true. */
  submit(settled: { start: number; end: number; instruction: string; isRewrite: boolean }): unknown
}
