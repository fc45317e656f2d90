// What can be found wrong with a storyboard without asking a model.
import { countShortDramaDialogueCharacters } from '@shared/screenplay/spoken-characters'
import { errorMessage } from '@shared/values'
import { assertStoryboardCheckable, storyboardShotId } from './check-shots'
import { CLOTHES } from './clothes'
import { assertStoryboard45OutlineMatches, storyboard45SecondLayoutIssue } from './long-segments'
import { getStoryboardShotPacingLimits, isStoryboardShotDurationAllowed } from './pacing'
import { findSelfCheckHeading, splitStoryboardVideoBlocks, twoDigits } from './segments'
import { extractStoryboardShotDialogue } from './shot-dialogue'
import { parseStoryboardShotLayout, type StoryboardShot } from './shots'
import { parseStoryboardTimeline } from './timeline'
import type { StoryboardCheckDimension, StoryboardOptions, StoryboardSoftCheckIssue } from './types'

type CheckOptions = Pick<StoryboardOptions, 'duration' | 'segmentCount' | 'shotPacing'>

interface ShotFinding {
  category: StoryboardCheckDimension
  quote: string
  message: string
}

const SUGGESTION = '对照本次时长和段数选择检查对应镜头；保留原稿供核对。'
/** | 林晚 | 服装原文未指定… and 林晚：服装原文未指定…; a season may be left open, too. */
const LEFT_OPEN = '(?:(?:[服衣穿][装着饰]|造型)[^，。；|]{0,6}原文未指定|原文未指定[／/]以角色资产图)'
const LEFT_OPEN_FOR = new RegExp(String.raw`^[ \t|*-]*([^\s|*：:]{1,20})\**[ \t]*[|：:].*${LEFT_OPEN}`, 'gm')
const LEFT_OPEN_IN_SHOT = new RegExp(LEFT_OPEN)
const SPECIFIC_COSTUME = new RegExp(
  `(?:身穿|身着|穿着|一袭|一身)[^，。；\\n]{0,8}?[黑白红蓝绿黄紫灰粉青金银丝绸缎棉麻皮][^，。；\\n]{0,6}?${CLOTHES}`,
)
/** Shorter lines, such as a name called twice, are repeated on purpose. */
const MIN_REPEATED_CHARACTERS = 6

const CLAUSE_END = /[，。；、\n]/
/** 周屿今天身穿… */
const WORDS_BETWEEN = 3

const firstLine = (text: string) => text.split(/[\r\n]/, 1)[0] ?? ''
const range = (min: number, max: number) => (min === max ? `${min}` : `${min}–${max}`)

function documentFaults(text: string, videos: number[], { duration, segmentCount }: CheckOptions): string[] {
  const faults: string[] = []
  if (videos.some((video, index) => video !== index + 1)) faults.push('视频编号未从01起连续排列。')
  if (segmentCount !== 'unlimited' && videos.length !== segmentCount) {
    faults.push(`所选段数为${segmentCount}段，实际为${videos.length}段。`)
  }
  if (findSelfCheckHeading(text) === undefined) faults.push('缺少末尾的“自检”章节。')
  try {
    if (duration === '45') assertStoryboard45OutlineMatches(text, videos, '实际交付')
  } catch (error) {
    faults.push(errorMessage(error))
  }
  return faults
}

function timelineFault(block: string, shots: StoryboardShot[], duration: string): string | undefined {
  if (duration === '45') return storyboard45SecondLayoutIssue(block, shots)
  const timeline = parseStoryboardTimeline(block, duration)
  if (timeline) return timeline.reason
  const sum = Number(shots.reduce((seconds, shot) => seconds + shot.duration, 0).toFixed(3))
  return sum === Number(duration) ? undefined : `镜头时长合计${sum}秒，应为${duration}秒。`
}

/** Layout, shot count and timeline: what makes a segment unusable, and a rewritten one refused. */
function segmentFaults(block: string, { duration, shotPacing }: CheckOptions): string[] {
  const { shots, malformed } = parseStoryboardShotLayout(block)
  if (!shots.length || malformed) return ['镜头块缺失或格式无法识别。']
  const { minShots, maxShots } = getStoryboardShotPacingLimits(duration, shotPacing)
  const faults: string[] = []
  if (shots.length < minShots || shots.length > maxShots) {
    faults.push(`镜数应为${range(minShots, maxShots)}镜，实际为${shots.length}镜。`)
  }
  const timeline = timelineFault(block, shots, duration)
  return timeline ? [...faults, timeline] : faults
}

function lengthFindings(shot: StoryboardShot, { duration, shotPacing }: CheckOptions): ShotFinding[] {
  const limits = getStoryboardShotPacingLimits(duration, shotPacing)
  if (isStoryboardShotDurationAllowed(shot.duration, limits)) return []
  const allowed = `${range(limits.minShotSec, limits.maxShotSec)}秒${limits.step ? '（0.5秒步进）' : ''}`
  return [{ category: 'structure', quote: firstLine(shot.row), message: `本镜${shot.duration}秒，应为${allowed}。` }]
}

function repeatFindings(shot: StoryboardShot, previous?: StoryboardShot): ShotFinding[] {
  const said = extractStoryboardShotDialogue(previous?.sound ?? '')
  return extractStoryboardShotDialogue(shot.sound)
    .filter(({ content }) => countShortDramaDialogueCharacters(content) >= MIN_REPEATED_CHARACTERS)
    .filter(({ speaker, content }) => said.some((line) => line.speaker === speaker && line.content === content))
    .map(({ speaker, content }) => ({
      category: 'continuity',
      quote: content,
      message: `${speaker}重复了上一镜已经说过的话。`,
    }))
}

/** Only for whom the storyboard leaves it open, and who stands beside the clothes: 周屿身穿黑西装, 身穿黑西装的周屿. */
function costumeFindings({ picture }: StoryboardShot, openFor: readonly string[]): ShotFinding[] {
  const worn = SPECIFIC_COSTUME.exec(picture)
  if (!worn) return []
  const [quote] = worn
  const before = picture.slice(0, worn.index).split(CLAUSE_END).at(-1) ?? ''
  const behind = picture.slice(worn.index + quote.length)
  const isOpen =
    LEFT_OPEN_IN_SHOT.test(picture) ||
    openFor.some((name) => before.slice(-name.length - WORDS_BETWEEN).includes(name) || behind.startsWith(`的${name}`))
  const message = '分镜注明原文未指定服装，本镜却写了具体衣着；请核对原文与角色资产图。'
  return isOpen ? [{ category: 'modules', quote, message }] : []
}

/** Throws for a storyboard over capacity. */
export function collectStoryboardStaticIssues(text: string, options: CheckOptions): StoryboardSoftCheckIssue[] {
  assertStoryboardCheckable(text)
  const issues: StoryboardSoftCheckIssue[] = []
  function record(
    category: StoryboardCheckDimension,
    shotIds: string[],
    outputQuote: string,
    message: string,
    confidence: StoryboardSoftCheckIssue['confidence'] = 'high',
  ): void {
    const base = `static-${category}-${shotIds.join('_') || 'document'}`
    const id = issues.some((issue) => issue.id === base) ? `${base}-${issues.length + 1}` : base
    issues.push({ id, origin: 'static', category, shotIds, outputQuote, message, suggestion: SUGGESTION, confidence })
  }

  // The findings on the whole document come first, so that their ids stay when a segment is repaired.
  const segments = splitStoryboardVideoBlocks(text)
  if (!segments.length) record('structure', [], '', '未识别到“## 视频编号”分镜块。')
  const videos = segments.map(({ video }) => video)
  for (const fault of documentFaults(text, videos, options)) record('structure', [], '', fault, 'medium')

  const openFor = [...text.matchAll(LEFT_OPEN_FOR)].flatMap(([, name]) => name ?? [])
  for (const { video, block } of segments) {
    const { shots } = parseStoryboardShotLayout(block)
    // A shot id ties a finding to its segment, also where no shot can be read.
    const opening = storyboardShotId(video, shots[0]?.number ?? 1)
    for (const fault of segmentFaults(block, options)) {
      record('structure', [opening], firstLine(block), `视频${twoDigits(video)}：${fault}`)
    }
    for (const [index, shot] of shots.entries()) {
      const findings = [
        ...lengthFindings(shot, options),
        ...repeatFindings(shot, shots[index - 1]),
        ...costumeFindings(shot, openFor),
      ]
      for (const { category, quote, message } of findings) {
        record(category, [storyboardShotId(video, shot.number)], quote, message, 'medium')
      }
    }
  }
  return issues
}
