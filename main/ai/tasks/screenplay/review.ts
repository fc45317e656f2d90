// The two doctors: a consultation on the whole script, and a diagnosis of its dialogue.
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { withoutMarkdown } from '@shared/ai/manuscript'
import { block, blocks, field, lines, optionalBlock, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import {
  DIALOGUE_DIMENSIONS,
  type DialogueDiagnosis,
  type ScreenplayReview,
  type ScreenplaySpecialty,
  type ScriptDoctorReport,
} from '@shared/ai/tasks/screenplay'
import type { AiTaskContext } from '@shared/ai/types'
import { createQuotationReader } from '@shared/text/flexible-range'
import {
  asList,
  asRecord,
  asText,
  dropUndefined,
  recordList,
  trimmedList,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import { writingRules } from '../prompt/references'
import { formatOutlineItems, formatWorldviewEntries, workflowDocumentBlocks } from '../prompt/story'
import { type ScreenplayReply, splitScreenplayReply } from './reply'

type Input = PromptInput<'screenplay-review'>

const SPECIALTY_RULES: Record<ScreenplaySpecialty, string> = {
  'dialogue-diagnostic':
    '只诊断台词，输出七维 dimensions 和 findings；sourceText 必须逐字存在，且尽量返回完整的“角色名（状态）：台词”整行，避免同名短语无法唯一定位；replacementText 必须可直接使用。先查看本地 dialogueLocalEvidence.repeatCandidates 和 lengthCandidates：它们是脚本提取的高召回候选，不是错误，只有确认没有新增态度、选择、压力、关系、情绪、动作后果或节奏功能时才出卡。',
  'script-doctor':
    '进行内部多角色圆桌会诊，输出 reviewers/findings/synthesisMarkdown；每条结论必须有正文证据，不冒充现实人士。',
}

export const DOCTOR_TASK = {
  outputType: 'text',
  maxSkills: 3,
  defaultCapabilities: ['settings', 'analysis', 'characters', 'relations', 'outline', 'project-skills'],
} as const

const requestedSpecialty = ({ context }: Input): ScreenplaySpecialty =>
  context.specialty === 'dialogue-diagnostic' ? 'dialogue-diagnostic' : 'script-doctor'

/** What neither a finding nor its mending may go against. */
export const castAndConstraints = ({ characters, relationships, projectConstraints }: AiTaskContext): string =>
  lines(
    field('人物档案', JSON.stringify(characters ?? [])),
    field('人物关系', JSON.stringify(relationships ?? [])),
    field('项目硬约束', JSON.stringify(projectConstraints ?? [])),
  )

/** Without an episode of its own, a text has no place in the outline. */
const planOf = ({ outlineItems }: AiTaskContext): string =>
  recordList(outlineItems).some(({ isCurrent }) => isCurrent) ? formatOutlineItems(outlineItems) : ''

function buildPrompt(input: Input) {
  const { context } = input
  const specialty = requestedSpecialty(input)
  const { repeatCandidates, lengthCandidates } = asRecord(context.dialogueLocalEvidence)
  const evidence = { repeatCandidates: asList(repeatCandidates), lengthCandidates: asList(lengthCandidates) }
  const system = `你是独立 screenplay-review 专项审阅器，当前 specialty=${specialty}。不要调用 short-drama-review，不修改正文，不写入章节。按云端 Skill 契约返回完整 Markdown 报告；若模型支持结构化输出，也可返回 JSON，但不要代码围栏。`
  const user = blocks(
    lines(
      SPECIALTY_RULES[specialty],
      '报告优先使用完整 Markdown，确保证据、问题卡和建议可直接阅读；如确需结构化返回，再使用 dimensions/findings 或 reviewers/findings/synthesisMarkdown 字段。',
      '写 Markdown 报告时，末尾必须按 Skill 契约附一个 json 代码块列出全部问题，否则作者无法逐条采纳；引文只取同一行之内的原文。',
    ),
    block('本地对白证据', JSON.stringify(evidence)),
    block('剧本正文', textOf(context.sourceText)),
    lines(
      field('项目档案', JSON.stringify(context.projectBrief ?? {})),
      castAndConstraints(context),
      workflowDocumentBlocks('项目资料', context),
      optionalBlock('集纲（【当前】是正在审的这一集，其余各集只用来核对前后）', planOf(context)),
      optionalBlock('世界观', formatWorldviewEntries(context.worldviewEntries)),
      writingRules(context, '剧本格式或用户要求'),
      field('用户要求', context.userPrompt),
      field('项目 skills', input.skillsBlock, '无'),
    ),
  )
  return withPreamble(input, { system, user })
}

/** A model may translate the words that stand for themselves. */
type Words<Key extends string> = readonly (readonly [Key, RegExp])[]
const VERDICTS = [
  ['pass', /^(?:pass|通过|合格|[没无]有?问题)/i],
  ['issue', /^(?:issue|有?问题|不合格)/i],
] as const
const PRIORITIES = [
  ['must-fix', /^(?:must|必须|必改)/i],
  ['debatable', /^(?:debatable|可?以?商榷)/i],
] as const
const DISAGREEMENTS = [
  ['high', /^(?:high|高|大)/i],
  ['medium', /^(?:medium|中)/i],
] as const

const inWords = <Key extends string, Other extends string>(value: unknown, words: Words<Key>, other: Other) =>
  words.find(([, pattern]) => pattern.test(trimmedText(value)))?.[0] ?? other

function readDialogueDiagnosis(json: UnknownRecord, markdown: string): DialogueDiagnosis {
  const dimensions = recordList(json.dimensions)
  // All seven come in their order, whatever they are called.
  const isInOrder = dimensions.length === DIALOGUE_DIMENSIONS.length
  return {
    specialty: 'dialogue-diagnostic',
    dimensions: DIALOGUE_DIMENSIONS.map((id, index) => {
      const given = dimensions.find((dimension) => dimension.id === id) ?? (isInOrder ? dimensions[index] : undefined)
      return { id, status: inWords(given?.status, VERDICTS, 'uncertain'), note: trimmedText(given?.note) }
    }),
    findings: recordList(json.findings).map((finding) =>
      dropUndefined({
        title: trimmedText(finding.title),
        sourceText: trimmedText(finding.sourceText),
        replacementText: trimmedText(finding.replacementText),
        reason: trimmedText(finding.reason),
        isUnplaced: finding.isUnplaced === true || undefined,
        characterId: trimmedText(finding.characterId) || undefined,
        sceneId: trimmedText(finding.sceneId) || undefined,
      }),
    ),
    reportMarkdown: trimmedText(json.reportMarkdown) || markdown,
  }
}

function readScriptDoctorReport(json: UnknownRecord, markdown: string): ScriptDoctorReport {
  return {
    specialty: 'script-doctor',
    reviewers: recordList(json.reviewers).map(({ roleId, position, evidenceRefs }) => ({
      roleId: trimmedText(roleId),
      position: trimmedText(position),
      evidenceRefs: trimmedList(evidenceRefs),
    })),
    findings: recordList(json.findings).map((finding) =>
      dropUndefined({
        priority: inWords(finding.priority, PRIORITIES, 'recommended'),
        title: trimmedText(finding.title),
        explanation: trimmedText(finding.explanation),
        sourceText: trimmedText(finding.sourceText),
        suggestion: trimmedText(finding.suggestion),
        reviewerRoleIds: trimmedList(finding.reviewerRoleIds),
        disagreementLevel: inWords(finding.disagreementLevel, DISAGREEMENTS, 'low'),
        isUnplaced: finding.isUnplaced === true || undefined,
      }),
    ),
    synthesisMarkdown: trimmedText(json.synthesisMarkdown) || markdown,
  }
}

/** JSON decides for itself. A report that does not say what it is, is what was asked for. */
function specialtyOf({ json = {} }: ScreenplayReply, input: Input): ScreenplaySpecialty {
  if (json.specialty === 'dialogue-diagnostic' || Array.isArray(json.dimensions)) return 'dialogue-diagnostic'
  return json.specialty || json.reviewers ? 'script-doctor' : requestedSpecialty(input)
}

function normalize(text: string, input: Input): ScreenplayReview {
  const reply = splitScreenplayReply(text)
  const json = reply.json ?? {}
  const script = asText(input.context.sourceText)
  const asWritten = createQuotationReader(script)
  const plain = (value: unknown) => withoutMarkdown(trimmedText(value), script)
  const findings = recordList(json.findings).map((finding) => {
    const sourceText = asWritten(plain(finding.sourceText))
    const isPlaced = sourceText !== '' && script.includes(sourceText)
    return { ...finding, sourceText, replacementText: plain(finding.replacementText), isUnplaced: !isPlaced }
  })
  const read = { ...json, findings }
  if (specialtyOf(reply, input) === 'script-doctor') return readScriptDoctorReport(read, reply.markdown)
  const diagnosis = readDialogueDiagnosis(read, reply.markdown)
  return Array.isArray(json.findings) ? diagnosis : { ...diagnosis, isUnlisted: true }
}

/** A reply that says nothing must not read as a script without faults. */
function saysSomething(result: ScreenplayReview): boolean {
  if (result.findings.length > 0) return true
  if (result.specialty === 'script-doctor') return result.synthesisMarkdown !== '' || result.reviewers.length > 0
  return result.reportMarkdown !== '' || result.dimensions.some(({ status, note }) => status !== 'uncertain' || note)
}

export const screenplayReviewHandler: AiTaskHandler<'screenplay-review'> = {
  ...DOCTOR_TASK,
  name: 'screenplay-review',
  buildPrompt,
  normalize,
  texts: textsUnder('synthesisMarkdown', 'reportMarkdown', 'explanation', 'suggestion', 'reason', 'note'),
  validate: saysSomething,
  describeValidationErrors: () => ['审阅报告没有任何内容'],
}
