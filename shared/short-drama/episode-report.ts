// The checks of an episode that need no model. Only a text that is no script at all fails them outright. Word lists
// cannot judge a story: what they find is a hint and never the reason for a repair, and what they miss proves nothing.

import {
  type AuditSeverity,
  type DeterministicCheck,
  resolveQualityStatus,
  type ShortDramaDeterministicReport,
} from '@shared/ai/audit'
import { readScriptLine } from '@shared/screenplay/script-line'
import { withoutWhitespace } from '@shared/text/plain-text'
import { toSimplified } from '@shared/text/script'
import { cutText, scalarText, type UnknownRecord } from '@shared/values'
import { countSpokenCharacters, type EpisodeScript, readEpisodeScript } from './episode-script'
import { validateFarmingBusinessChain } from './farming-chain'
import type { GenreQualityProfile } from './genre-types'
import { isUnfilmable } from './script-lines'
import { countSignalHits, hasAnySignal } from './signal-text'
import { COMMON_EVENT_SIGNALS, COMMON_PROGRESS_SIGNALS } from './signal-words'

interface Check extends DeterministicCheck {
  category: string
  ref: string
  hint: string
}

type Rule = Pick<Check, 'id' | 'label' | 'category' | 'severity' | 'hint'>

const MAX_SCENES = 4
const LONG_SPEECH = 46
const UNPLAYABLE_SPEECH = 71
const LENGTH_TOLERANCE = 0.25
const QUOTED_LINES = 3

/** Passes when there is at least one of the thing. */
function demand(hits: number, rule: Rule): Check {
  return { ...rule, hits, passed: hits > 0, ref: rule.label }
}

/** Tells of the thing where there is enough of it, and of nothing otherwise. */
function confirm(hits: number, enough: number, id: string, label: string): Check[] {
  return hits >= enough ? [{ ...rule(id, label, '', 'hint', ''), hits, passed: true, ref: '' }] : []
}

/** Passes when there is no such line, and quotes the first ones otherwise. */
function forbid(lines: string[], rule: Rule): Check {
  const quoted = lines.slice(0, QUOTED_LINES).map((line) => cutText(line, 40, '…'))
  const more = lines.length > QUOTED_LINES ? `（共 ${lines.length} 处）` : ''
  return { ...rule, hits: lines.length, passed: lines.length === 0, ref: quoted.join('；') + more }
}

const rule = (id: string, label: string, category: string, severity: AuditSeverity, hint: string): Rule => ({
  id,
  label,
  category,
  severity,
  hint,
})

/** A script without a heading or a word of speech is still one, if its actions are marked. */
const ifMissing = (script: EpisodeScript): AuditSeverity => (script.action.length > 0 ? 'warning' : 'critical')

function checkFormat(script: EpisodeScript): Check[] {
  const numbers = script.scene.map((line) => readScriptLine(line).heading?.number)
  const repeatedScenes = script.scene.filter((_, index) => numbers[index] && numbers.indexOf(numbers[index]) < index)
  return [
    demand(
      script.scene.length,
      rule(
        'scene-headers',
        '场景头',
        'format',
        ifMissing(script),
        '没有可识别的场景头。每场戏以“1-1 日 内 地点”这样的一行开头。',
      ),
    ),
    forbid(
      repeatedScenes,
      rule('scene-numbers', '场号不重复', 'format', 'warning', '场号重复，请按出场顺序重新编号。'),
    ),
    forbid(
      script.scene.slice(MAX_SCENES),
      rule('scene-count', '场景数量', 'format', 'hint', '单集以 2 到 4 场为宜，只起过渡作用的场次可以并入前后场。'),
    ),
    demand(
      script.action.length + script['numbered-shot'].length,
      rule('action-lines', '△ 动作行', 'format', 'warning', '没有动作行。用以“△”开头的行写出镜头能拍到的动作和反应。'),
    ),
    forbid(
      script['numbered-shot'],
      rule('numbered-shots', '不用编号分镜', 'format', 'warning', '去掉“镜1.”这类镜号，改写成“△ 可拍动作”。'),
    ),
    forbid(
      script.other,
      rule(
        'stray-lines',
        '没有格式外的行',
        'format',
        'warning',
        '这些行不属于剧本格式：叙述改成“△”动作行，说话改成“角色名（状态）：台词”。',
      ),
    ),
  ]
}

function checkDialogue(script: EpisodeScript, speeches: string[]): Check[] {
  const speechesOf = (min: number, below: number) =>
    speeches.filter((line) => countSpokenCharacters(line) >= min && countSpokenCharacters(line) < below)
  return [
    demand(
      speeches.length,
      rule(
        'dialogue-lines',
        '角色台词',
        'dialogue',
        ifMissing(script),
        '没有可识别的台词。用“角色名（状态）：台词”把冲突演出来。',
      ),
    ),
    forbid(
      script['bare-dialogue'],
      rule(
        'dialogue-state',
        '台词带状态',
        'format',
        'hint',
        '在角色名后补上可表演的状态，写成“角色名（状态）：台词”，OS 和 VO 也一样。',
      ),
    ),
    forbid(
      speechesOf(UNPLAYABLE_SPEECH, Number.POSITIVE_INFINITY),
      rule(
        'speech-split',
        '没有超长独白',
        'dialogue',
        'warning',
        '单段台词超过 70 字，必须用动作、停顿或对方的反应拆成几个表演节拍。',
      ),
    ),
    forbid(
      speechesOf(LONG_SPEECH, UNPLAYABLE_SPEECH),
      rule(
        'speech-length',
        '台词长度',
        'dialogue',
        'hint',
        '单段台词超过 45 字，先删掉解释和重复，只留最有力的一层意思。',
      ),
    ),
  ]
}

function checkStory(text: string, script: EpisodeScript): Check[] {
  return [
    // Dialogue may say 知道 or 后悔; only what the camera is told to show must be visible.
    forbid(
      [...script.action, ...script['numbered-shot']].filter(isUnfilmable),
      rule(
        'filmable-action',
        '动作行可拍',
        'filmable',
        'hint',
        '动作行写了镜头拍不到的心理。改成看得见的动作和表情，或写成带状态的 OS。',
      ),
    ),
    ...confirm(countSignalHits(text, COMMON_EVENT_SIGNALS), 1, 'event-signals', '具体事件'),
    ...confirm(countSignalHits(text, COMMON_PROGRESS_SIGNALS), 1, 'progress-signals', '信息或关系推进'),
  ]
}

function checkGenre(text: string, { genreId, label, deterministicChecks }: GenreQualityProfile): Check[] {
  const groups = deterministicChecks.signalGroups
  const hits = groups.filter(({ signals }) => hasAnySignal(text, signals)).length
  const checks = confirm(hits, Math.max(1, groups.length / 2), 'genre-signals', `${label}题材要素`)
  if (genreId !== 'farming_business_family') return checks
  const chain = validateFarmingBusinessChain(text, groups)
  return [...checks, { ...rule('farming-chain', '种田经营链路', 'type-fit', 'hint', ''), ref: '', hits, ...chain }]
}

function checkLength(wordCount: number, context: UnknownRecord): Check[] {
  const target = Number(/\d+/.exec(scalarText(context.targetWordCount) || scalarText(context.chapterWordTarget))?.[0])
  if (!target) return []
  const advice = wordCount < target ? '把关键冲突多演一个来回' : '删去不推动事件的对白和过场'
  const length = rule('word-count', '篇幅', 'format', 'hint', `篇幅偏离目标超过 25%，可以${advice}。`)
  const passed = Math.abs(wordCount - target) <= target * LENGTH_TOLERANCE
  return [{ ...length, hits: wordCount, passed, ref: `约 ${wordCount} 字 / 目标 ${target} 字` }]
}

/** `text` is the episode as plain text; of the context only the word target is read. */
export function resolveDeterministicReport(
  context: UnknownRecord,
  text: string,
  profile: GenreQualityProfile,
): ShortDramaDeterministicReport {
  const script = readEpisodeScript(text)
  const speeches = [...script.dialogue, ...script['bare-dialogue']]
  const searched = toSimplified(text)
  const wordCount = withoutWhitespace(text).length
  const checks = [
    ...checkFormat(script),
    ...checkDialogue(script, speeches),
    ...checkStory(searched, script),
    ...checkGenre(searched, profile),
    ...checkLength(wordCount, context),
  ]
  const issues = checks
    .filter(({ passed }) => !passed)
    .map(({ severity, category, ref, hint }) => ({ severity, category, ref, hint }))
  const qualityStatus = resolveQualityStatus(issues)
  return {
    profileId: profile.genreId,
    profileName: profile.label,
    pass: qualityStatus !== 'fail',
    qualityStatus,
    issues,
    metrics: {
      wordCount,
      sceneCount: script.scene.length,
      actionLineCount: script.action.length,
      dialogueLineCount: speeches.length,
      longestSpeech: speeches.reduce((longest, line) => Math.max(longest, countSpokenCharacters(line)), 0),
    },
    checks: checks.map(({ id, label, passed, hits, severity }) => ({ id, label, passed, hits, severity })),
  }
}
