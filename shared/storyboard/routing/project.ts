// A reference holds rules for every phase and examples for a reader who learns. What the call at hand has no use for
// is left out of it.
import type { TextRange } from '@shared/text/flexible-range'
import { readMarkdownLines, unfencedLines } from '../../markdown/lines'

/**
 * The result of each projection and the input of the next, so steps can be chained while their
 * labels add up.
 */
export interface StoryboardProjection {
  content: string
  /** What was left out, in the order of its removal. */
  omittedSections: string[]
}

/**
 * Spans the heading's line and all below it, up to the next heading of the same or a higher rank.
 */
interface Heading extends TextRange {
  title: string
  level: number
  /** Just after the heading's line. */
  body: number
}

interface CodeBlock extends TextRange {
  /** The first word of the info text, in lower case. */
  language: string
}

type Languages = readonly string[]

const EXAMPLE_WORDS = /示例|范例|示范|正例|反例|样例|example/i
/**
 * How many characters before a fence are searched for a word that marks it as an example.
 */
const EXAMPLE_REACH = 180

const untouched = (content: string): StoryboardProjection => ({ content, omittedSections: [] })

/**
 * An undefined span means that nothing was found: the text stays and no label is added. The span
 * has to be measured on this very content, because each removal shifts the offsets behind it.
 */
function without({ content, omittedSections }: StoryboardProjection, span: TextRange | undefined, label: string) {
  if (!span) return { content, omittedSections }
  return {
    content: content.slice(0, span.start) + content.slice(span.end),
    omittedSections: [...omittedSections, label],
  }
}

/**
 * Lines inside fences are skipped, so a # comment in a code sample neither counts as a heading nor
 * ends a section.
 */
export function headings(text: string): Heading[] {
  const found = unfencedLines(text).flatMap(({ text: line, offset, end }) => {
    const [, marks, title = ''] = /^(#{1,6})[ \t]+(.*)$/.exec(line) ?? []
    return marks && title.trim() ? [{ title: title.trimEnd(), level: marks.length, start: offset, body: end }] : []
  })
  return found.map((heading, index) => {
    // With ## A, ### B, ## C, both A and B end where C starts, and C runs to the end of the text.
    // Removing A therefore takes B along.
    const next = found.slice(index + 1).find(({ level }) => level <= heading.level)
    return { ...heading, end: next?.start ?? text.length }
  })
}

/** The only section of this title at level 2. */
export function section(text: string, title: string): Heading | undefined {
  // Two sections of the same title give undefined, so a caller leaves the text alone instead of
  // cutting the wrong one.
  const [found, ...others] = headings(text).filter((heading) => heading.level === 2 && heading.title === title)
  return others.length ? undefined : found
}

/** The closed ones. */
function codeBlocks(text: string): CodeBlock[] {
  const blocks: CodeBlock[] = []
  let opening: Omit<CodeBlock, 'end'> | undefined
  for (const line of readMarkdownLines(text)) {
    // A block is recorded once its closing fence comes; one left open is not reported and so not
    // removed. An opening line "```JSON sample" gives the language json, one without info text
    // gives an empty string.
    if (line.fence === 'opening') {
      const language = /^[ \t]*[`~]+[ \t]*(\S*)/.exec(line.text)?.[1]?.toLowerCase() ?? ''
      opening = { start: line.offset, language }
    } else if (line.fence === 'closing' && opening) blocks.push({ ...opening, end: line.end })
  }
  return blocks
}

/** The first block between the two offsets, if it is of this language. */
export function firstCodeBlock(text: string, start: number, end: number, language: string): TextRange | undefined {
  // The language is checked after the first block is picked. If that one is of another language
  // the result is undefined, even if a later block would fit.
  const first = codeBlocks(text).find((block) => block.start >= start && block.start < end)
  return first?.language === language ? first : undefined
}

function removeBlocks(text: string, labelOf: (block: CodeBlock) => string | undefined): StoryboardProjection {
  const labelled = codeBlocks(text).flatMap((block) => {
    const label = labelOf(block)
    return label ? [{ block, label }] : []
  })
  // Cuts from last to first, so the offsets of earlier blocks stay valid. With blocks at 10–20 and
  // 50–60, cutting the first one first would move the second to 40–50. The labels are collected
  // apart, in the order of the text.
  const { content } = labelled.reduceRight((rest, { block, label }) => without(rest, block, label), untouched(text))
  return { content, omittedSections: labelled.map(({ label }) => label) }
}

/**
 * Judges a fence by its surroundings, not its content: the nearest heading above it, of whatever
 * level, and the 180 characters before it.
 */
export function omitExampleFences(text: string): StoryboardProjection {
  const titles = headings(text)
  return removeBlocks(text, ({ start }) => {
    const heading = titles.findLast((candidate) => candidate.start < start)
    const lead = `${heading?.title ?? ''}\n${text.slice(Math.max(0, start - EXAMPLE_REACH), start)}`
    return EXAMPLE_WORDS.test(lead) ? '纯示例 fenced block' : undefined
  })
}

/**
 * Languages are compared exactly and in lower case, so each spelling, such as markdown and md, has
 * to be listed.
 */
export function removeCodeBlocks(text: string, languages: Languages): StoryboardProjection {
  return removeBlocks(text, ({ language }) =>
    languages.includes(language) ? `${language || 'code'} fenced block` : undefined,
  )
}

/**
 * Reads the headings anew for each title, as every cut moves the rest. The first match goes with
 * its subsections, and a title that is not there leaves no label.
 */
function removeSections(projection: StoryboardProjection, level: 2 | 3, ...titles: string[]): StoryboardProjection {
  return titles.reduce(
    (rest, title) =>
      without(
        rest,
        headings(rest.content).find((heading) => heading.level === level && heading.title === title),
        `${'#'.repeat(level)} ${title}`,
      ),
    projection,
  )
}

/**
 * Stricter than removeSections: level 2, and a title that occurs twice is left in place.
 */
function removeUniqueSections(projection: StoryboardProjection, ...titles: string[]): StoryboardProjection {
  return titles.reduce((rest, title) => without(rest, section(rest.content, title), title), projection)
}

function removeSectionBlock(
  projection: StoryboardProjection,
  title: string,
  language: string,
  withLead = false,
): StoryboardProjection {
  // With withLead the cut starts at the section's heading, so the sentences leading up to the
  // sample go too. What follows the block stays in either case.
  const found = section(projection.content, title)
  const block = found && firstCodeBlock(projection.content, found.body, found.end, language)
  const span = block && { start: withLead ? found.start : block.start, end: block.end }
  return without(projection, span, `${title} / ${language}示例${withLead ? '及引导' : ''}`)
}

function removeSampleRecords(projection: StoryboardProjection): StoryboardProjection {
  const { content, omittedSections } = projection
  const found = section(content, '专项回读')
  if (!found) return projection
  // Each match takes its line break along, so no empty lines remain where the records stood.
  const records = /^- (?:小说模式：已完整回读 |`reference_calibration`（如写入requirements）).*(?:\r?\n|$)/gm
  const body = content.slice(found.body, found.end)
  const kept = body.replace(records, '')
  if (kept === body) return projection
  return {
    content: content.slice(0, found.body) + kept + content.slice(found.end),
    omittedSections: [...omittedSections, '专项回读 / 样例学习记录'],
  }
}

/**
 * These paths are compared whole in the switches below, so a reference passed under another prefix
 * would fall to the default case.
 */
const NOVEL_INPUT = 'references/novel-input.md'
const CONTINUITY = 'references/novel-input-continuity.md'
const WORKFLOW = 'references/production-workflow.md'
const CONTRACT = 'references/output-contract.md'
const GOLDEN_EXAMPLE = 'references/golden-example-structure.md'

/** Whose fences are worked examples, which a reviewer would take for rules. */
const WITH_EXAMPLES = [
  /^references\/(?:genres|modules)\//,
  /^references\/.*(?:performance|expression).*\.md$/,
  /^references\/(?:wild-camera(?:-[a-z]+)?|emotion-impact-restrained|(?:aspect-ratio|audio|medium)-[^/]+)\.md$/,
  /^modules\/wuxi-action-director\//,
]

function projectSectionsForReview(file: string, text: string): StoryboardProjection {
  const whole = untouched(text)
  switch (file) {
    case NOVEL_INPUT: {
      // The calibration sections go whole, but 专项回读 stays for a review and loses just its sample
      // records. The two focused projections remove that section entirely.
      const rules = removeUniqueSections(whole, '小说模式：固定成功样例校准', '样例校准契约')
      return removeSampleRecords(removeSectionBlock(rules, '本地来源清单示例', 'json', true))
    }
    case WORKFLOW:
      return removeUniqueSections(whole, '本地辅助复核')
    case CONTINUITY:
      return removeSectionBlock(removeSectionBlock(whole, '连续性账本', 'markdown'), '可执行重点验收清单', 'json')
    default:
      return whole
  }
}

/**
 * Sections go first and example fences second, on the shortened text, so the labels follow that
 * order too. Files outside WITH_EXAMPLES keep their remaining fences.
 */
export function projectStoryboardReviewReference(file: string, text: string): StoryboardProjection {
  const { content, omittedSections } = projectSectionsForReview(file, text)
  if (!WITH_EXAMPLES.some((pattern) => pattern.test(file))) return { content, omittedSections }
  const rest = omitExampleFences(content)
  return { content: rest.content, omittedSections: [...omittedSections, ...rest.omittedSections] }
}

const CONTINUITY_TEMPLATES: Languages = ['markdown', 'md', 'json']

/**
 * Planning does without the rules for writing out each segment and for the closing self-check. A
 * file without a case of its own comes through whole.
 */
export function projectStoryboardFocusedPlanReference(file: string, text: string): StoryboardProjection {
  const whole = untouched(text)
  switch (file) {
    case CONTINUITY:
      return removeCodeBlocks(text, CONTINUITY_TEMPLATES)
    case CONTRACT:
      return removeSections(whole, 2, '5. 视频分镜块', '6. 自检尾部')
    case WORKFLOW:
      return removeSections(whole, 3, '5. 编写逐视频镜头表', '6. 最后写自检与独立软校验')
    case NOVEL_INPUT:
      return removeSections(removeSections(whole, 2, '样例校准契约', '专项回读'), 3, '白描改编正反例')
    case GOLDEN_EXAMPLE:
      return removeSections(
        whole,
        2,
        '按例子写自然对白',
        '小说到分镜的因果转译',
        '剧情聚焦与精炼：逐项对照',
        '截图版式复刻',
        '样例校准卡（内部）',
      )
    default:
      return whole
  }
}

const PLANNING = '1. 先做五维导演规划'
const DISPATCH = '已选模块的统一导演调度'

/** Of the planning only the dispatch of the chosen modules serves a batch. */
export function removePlanningWorkflowAndPreserveDirectorDispatch(text: string): StoryboardProjection {
  const planning = headings(text).find(({ level, title }) => level === 3 && title === PLANNING)
  if (!planning) return untouched(text)
  // The dispatch heading counts just inside the planning section. If it is missing or occurs
  // twice, nothing is kept and the whole section goes.
  const [dispatch, ...others] = headings(text).filter(
    ({ level, title, start }) => level === 4 && title === DISPATCH && start > planning.start && start < planning.end,
  )
  // Trimmed and followed by an empty line, so that the heading after the cut still starts on a
  // line of its own.
  const kept = dispatch && !others.length ? `${text.slice(dispatch.start, dispatch.end).trim()}\n\n` : ''
  return {
    content: text.slice(0, planning.start) + kept + text.slice(planning.end),
    omittedSections: [`### ${PLANNING}`, ...(kept ? [`### ${PLANNING}（仅保留 #### ${DISPATCH}）`] : [])],
  }
}

/**
 * The counterpart of the plan projection: it drops the parts about header, outline and beat
 * summaries and keeps those about writing segments. The self-check rules stay for the final batch
 * alone.
 */
export function projectStoryboardFocusedBatchReference(
  file: string,
  text: string,
  { isFinalBatch }: { isFinalBatch: boolean },
): StoryboardProjection {
  // Spread into the title lists below: in the final batch it adds nothing, so that section is not
  // removed.
  const unlessFinal = (title: string) => (isFinalBatch ? [] : [title])
  switch (file) {
    case CONTINUITY:
      return removeCodeBlocks(text, CONTINUITY_TEMPLATES)
    case CONTRACT:
      return removeSections(
        untouched(text),
        2,
        '1. 文档头部',
        '2. 视觉与连续性锁定',
        '3. 分镜大纲',
        '4. B-ID / G-ID导演节拍封装摘要',
        ...unlessFinal('6. 自检尾部'),
      )
    case WORKFLOW:
      // The planning goes first, leaving its dispatch part behind. Cutting section 2 afterwards
      // starts at that section's own heading, so the kept part is not touched.
      return removeSections(
        removePlanningWorkflowAndPreserveDirectorDispatch(text),
        3,
        '2. 锁定视觉和连续性',
        '3. 生成分镜大纲',
        '4. 生成 B-ID / G-ID 节拍封装摘要',
        ...unlessFinal('6. 最后写自检与独立软校验'),
      )
    // Unlike for a plan, 白描改编正反例 stays, since a batch writes the actual segments.
    case NOVEL_INPUT:
      return removeSections(untouched(text), 2, '样例校准契约', '专项回读')
    default:
      return untouched(text)
  }
}
