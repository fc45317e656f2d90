// Sample reports of the two doctors, and a sample revision. Each quotes the screenplay in the prompt.
import { DIALOGUE_DIMENSIONS } from '@shared/ai/tasks/screenplay'
import { asRecord, asText, parseJson } from '@shared/values'
import { isSpeech, NOT_A_MODEL, quotableLines, reworded, textUnder } from './sample-cards'

/**
 * Writes sample reviews and a sample revision by quoting lines of the screenplay in the prompt.
 * review looks for the dialogue specialty in the prompt and picks one of two reports; both end in
 * report, which prints the findings as readable Markdown and repeats them in a fenced JSON block.
 * revision returns the whole script instead, with the ticked lines reworded.
 */
function report(title: string, findings: { title: string; sourceText: string }[], members: object): string {
  return [
    `## ${title}（示例）`,
    `【示例】${NOT_A_MODEL}连接模型后，这里是针对这份剧本的意见。`,
    ...findings.map((finding) => `### ${finding.title}\n\n> ${finding.sourceText}`),
    `\`\`\`json\n${JSON.stringify({ ...members, findings })}\n\`\`\``,
  ].join('\n\n')
}

function dialogueReport(lines: string[]): string {
  const speeches = lines.filter(isSpeech)
  // The first speech may have the language channel's card already.
  const findings = (speeches.length > 0 ? speeches : lines).slice(-1).map((line) => ({
    title: '示例：把话说得更像这个人',
    sourceText: line,
    replacementText: reworded(line, '示例台词'),
    reason: `【示例】${NOT_A_MODEL}`,
  }))
  const dimensions = DIALOGUE_DIMENSIONS.map((id, index) => ({
    id,
    status: index ? 'pass' : 'issue',
    note: '示例结论',
  }))
  return report('台词诊断', findings, { specialty: 'dialogue-diagnostic', dimensions })
}

function doctorReport(lines: string[]): string {
  // The set merges equal lines, so a script of one line gets a single must-fix finding instead of
  // the same quote twice.
  const findings = [...new Set([...lines.slice(0, 1), ...lines.slice(-1)])].map((line, index) => ({
    priority: index ? 'recommended' : 'must-fix',
    title: index ? '示例：结尾的悬念不够具体' : '示例：开场进入冲突太慢',
    explanation: `【示例】${NOT_A_MODEL}`,
    sourceText: line,
    suggestion: '示例：用一个看得见的动作把利害摆出来。',
    reviewerRoleIds: ['结构编辑'],
    disagreementLevel: 'low',
  }))
  const reviewers = [{ roleId: '结构编辑', position: '示例：先修开场，再修结尾。', evidenceRefs: lines.slice(0, 1) }]
  return report('剧本会诊', findings, { specialty: 'script-doctor', reviewers })
}

function review(prompt: string): string {
  const lines = quotableLines(textUnder(prompt, '剧本正文', '项目档案：'))
  return prompt.includes('当前 specialty=dialogue-diagnostic') ? dialogueReport(lines) : doctorReport(lines)
}

function revision(prompt: string): string {
  let script = textUnder(prompt, '待修订剧本', '严格按下面两段输出')
  for (const [, finding] of textUnder(prompt, '作者勾选的问题', '待修订剧本：').matchAll(/^\d+\. (\{.+)$/gm)) {
    const line = asText(asRecord(parseJson(finding)).sourceText)
    // A string pattern replaces the first occurrence only. The replacement is a function so that a
    // $ in the script is inserted as it stands.
    if (line) script = script.replace(line, () => reworded(line, '示例修订'))
  }
  return `【修订后剧本】\n${script}\n【修订说明】\n【示例】${NOT_A_MODEL}只在勾选的各处加上了“（示例修订）”。`
}

export const SCREENPLAY_SAMPLES: Record<string, (prompt: string) => string> = {
  'screenplay-review': review,
  'screenplay-repair': revision,
}
