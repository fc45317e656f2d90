// Reads the props of one chunk. A bad candidate never fails the step: it is dropped, and the result says why.
import type { AiTaskHandler } from '@shared/ai/handler'
import { textsUnder } from '@shared/ai/reply-checks'
import { groundPropJson, parsePropJson, readPlainRecords } from './prop-json'
import { buildPropExtractionPrompt } from './prop-prompt'
import { anchorPropText, parsePropText, withIssues } from './prop-text'

export const propExtractionHandler: AiTaskHandler<'fulltext-prop-extract'> = {
  name: 'fulltext-prop-extract',
  outputType: 'text',
  maxSkills: 1,
  defaultCapabilities: ['worldview'],
  repairOnValidationFailure: false,
  buildPrompt: buildPropExtractionPrompt,
  normalize: (reply, { context }) =>
    /^\s*(?:[{[]|```json)/i.test(reply)
      ? (readPlainRecords(reply) ?? parsePropJson(reply, context))
      : parsePropText(reply),
  finalizeWithInput: (result, { context }) =>
    result.propText ? anchorPropText(result, context.chunkText) : groundPropJson(result, context),
  texts: textsUnder('description', 'visualDescription', 'storyFunction'),
  validate: ({ props }) => Array.isArray(props),
  // The last prop may be half written. The issue has the chunk asked again.
  preserveTruncatedExtraction: (result) =>
    withIssues({ ...result, props: result.props.slice(0, -1) }, ['回答达到输出上限，末尾的道具没有写完']),
}
