// A sample of the automatic storyboard, whole or in the stretch that the prompt asks for.

import { getStoryboardShotPacingLimits } from '@shared/storyboard/pacing'
import { splitStoryboardVideoBlocks, twoDigits } from '@shared/storyboard/segments'
import { parseStoryboardShotLayout, type StoryboardShot } from '@shared/storyboard/shots'
import { joinSections } from '@shared/storyboard/split-notices'
import { readSplitBlock } from '@shared/storyboard/split-prompt'
import { collectStoryboardStaticIssues } from '@shared/storyboard/static-check'
import type { StoryboardFocusedBatchScope, StoryboardOptions } from '@shared/storyboard/types'
import { clamp } from '@shared/values'
import { NOT_A_MODEL } from '../sample-cards'
import { type Beat, inOrder, readDialogue, readMaterial, type SplitMaterial, share, speechBeat } from './material'

/**
 * Numbers start at 1. The beats may be empty when there are more segments than beats; the shots
 * are then filled with pauses.
 */
interface Segment {
  video: number
  title: string
  beats: Beat[]
}

/**
 * Applies only when the number of segments is left open; a chosen number is taken as it is.
 */
const MAX_UNLIMITED_SEGMENTS = 12
const MAX_TITLE_LENGTH = 12
const FRAMINGS = ['中景', '近景', '特写']

/** Whole steps that add up to the segment's length. */
function shotSeconds({ duration, shotPacing }: StoryboardOptions): number[] {
  // The pacing may ask for steps other than one second. A step has to divide the duration, since a
  // remainder would be cut off and the shots would end too early.
  const { minShots, maxShots, step = 1, isLongTake } = getStoryboardShotPacingLimits(duration, shotPacing)
  const seconds = Number(duration)
  // About three seconds a shot, or 7.5 for long takes: 45 seconds give 15 or 6, before the limits
  // of the pacing are applied.
  const count = clamp(Math.round(seconds / (isLongTake ? 7.5 : 3)), minShots, maxShots)
  // Shares out the steps, not the seconds, so lengths differ by one step at most and the sum is
  // exact. With 20 seconds, a step of 1 and 7 shots this gives 2, 3, 3, 3, 3, 3, 3.
  return share(Array.from({ length: seconds / step }), count).map(({ length }) => length * step)
}

/** Words of the first beat that is no speech, for tables and headings. */
function titleOf(beats: readonly Beat[]): string {
  const told = beats.find(({ isSpeech }) => !isSpeech)?.text ?? ''
  // Takes the first run of letters and digits, so no punctuation or table bar gets into a heading:
  // 林晚踏上跳板。 gives 林晚踏上跳板. Beats that are all speech get the fixed title.
  return told.match(/[\p{L}\p{N}]+/u)?.[0].slice(0, MAX_TITLE_LENGTH) ?? '对话继续'
}

const titled = (beats: Beat[], index: number): Segment => ({ video: index + 1, title: titleOf(beats), beats })

function wholeEpisode({ beats }: SplitMaterial, options: StoryboardOptions): Segment[] {
  const { segmentCount } = options
  // Enough segments for one beat in each shot: 8 beats at 5 shots a segment need 2. An episode
  // without beats still gets one, by the lower limit of the clamp.
  const needed = Math.ceil(beats.length / shotSeconds(options).length)
  const count = segmentCount === 'unlimited' ? clamp(needed, 1, MAX_UNLIMITED_SEGMENTS) : segmentCount
  return share(beats, count).map(titled)
}

/** One text for each shot. Speech is never left out; where the episode has too little to show, people wait. */
function shotTexts(beats: readonly Beat[], count: number, [lead = '', other = lead]: string[]): string[] {
  // What is left for narration once speech has its place. With 5 shots, 3 speeches and 4
  // narrations, the first 2 narrations stay. Below zero no narration stays, and some shots take
  // more than one speech.
  let room = count - beats.filter(({ isSpeech }) => isSpeech).length
  // The order of the test matters: speech passes before the counter is touched and uses up no
  // room.
  const kept = beats.filter(({ isSpeech }) => isSpeech || room-- > 0)
  const pauses = [
    `${lead}停下手里的动作`,
    `${other}没有说话，移开视线`,
    `${lead}向前半步`,
    `${other}的手慢慢收紧`,
    `${lead}抬起头`,
  ]
  return share(kept, count).map((group, index) => {
    const [first] = group
    if (!first) return pauses[index % pauses.length] ?? ''
    // A shot that opens with speech gets a picture first, which also gives the self-check a state
    // to quote ahead of the quotation mark.
    const opening = first.isSpeech ? [`${lead}和${other}都没有动`] : []
    // Beats often bring their own full stop, and joining would double it: “A。” and “B” become
    // “A。。B”, then “A。B”.
    return [...opening, ...group.map(({ text }) => text)].join('。').replace(/([。！？”])。/g, '$1')
  })
}

function writeSegment({ video, title, beats }: Segment, material: SplitMaterial, options: StoryboardOptions): string {
  const { people, scene, props } = material
  const seconds = shotSeconds(options)
  const places = people.map((name, index) => {
    // Spreads people evenly without touching the edges: two stand at 0.33 and 0.67, three at 0.25,
    // 0.50 and 0.75. The first half faces right and the rest left, so two people face each other.
    const x = ((index + 1) / (people.length + 1)).toFixed(2)
    return `${name}（${x}，0.50，朝${index * 2 < people.length ? '右' : '左'}）`
  })
  // Each shot starts where the one before ended, so the times have no gap: lengths 2 and 3 give
  // 0–2 and 2–5. The map must therefore run in order.
  let end = 0
  const shots = shotTexts(beats, seconds.length, people).map((text, index) => {
    const start = end
    end += seconds[index] ?? 0
    const framing = FRAMINGS[index % FRAMINGS.length]
    // The range stands in the heading and again in the bullet. The repair finds its line by the
    // form of the bullet, so the two patterns have to change together.
    return `### 镜头${twoDigits(index + 1)}（${start}–${end}秒｜${framing}）\n- ${start}–${end}秒｜${text}`
  })
  const header = [
    video > 1 && '←承上：人物停在上一段的位置',
    `场景：${scene}`,
    `人物：${people.join('、')}`,
    `道具：${props.join('、') || '无'}`,
    `总时长：${options.duration}秒`,
    '光影与摄像：示例：主光来自画面左侧，机位固定',
    `站位坐标：${places.join('、')}`,
    '家具坐标：无',
    '人物内核：示例：各有想要的东西，谁也不先开口',
    `指代：${people.map((name, index) => `C${index + 1}=${name}`).join('，')}`,
  ]
  return [
    `## 视频编号 ${twoDigits(video)}｜示例：${title}`,
    header.filter(Boolean).join('\n'),
    ...shots,
    `←衔接至：${people.join('、')}留在原位`,
  ].join('\n\n')
}

function opening(segments: readonly Segment[], { people }: SplitMaterial): string {
  return [
    '# 自动分镜（示例）',
    `【示例】${NOT_A_MODEL}镜头只是把原文的句子依次排开。`,
    '## 视觉与连续性锁定',
    '画风：示例：写实\n光影：示例：自然光',
    ['| 对象 | 固定状态 |', '| --- | --- |', ...people.map((name) => `| ${name} | 以角色资产图为准 |`)].join('\n'),
    '## 分镜大纲',
    [
      '| 视频编号 | 发生了什么 |',
      '| --- | --- |',
      ...segments.map(({ video, title }) => `| ${twoDigits(video)} | ${title} |`),
    ].join('\n'),
  ].join('\n\n')
}

function selfCheck(storyboard: string): string {
  // Reads the finished text back instead of the segments, so the shot numbers and states it cites
  // are those that really stand there.
  const segments = splitStoryboardVideoBlocks(storyboard)
  const cite = (label: string, video = 1, shot?: StoryboardShot) => {
    // The state is the text between the first bar and the next full stop or quotation mark:
    // “0–3秒｜林晚踏上跳板。” gives 林晚踏上跳板.
    const state = /｜([^。“]+)/.exec(shot?.picture ?? '')?.[1] ?? ''
    return `- [x] ${label}：视频${twoDigits(video)}镜${twoDigits(shot?.number ?? 1)}；状态：${state}`
  }
  const last = segments.at(-1)
  const shots = parseStoryboardShotLayout(last?.block ?? '').shots
  return ['## 自检', '', cite('剧情重点', last?.video, shots[0]), cite('尾帧', last?.video, shots.at(-1))].join('\n')
}

/** Each chosen module gets a segment, as long as there are any. */
function plan(prompt: string, material: SplitMaterial, options: StoryboardOptions): string {
  const segments = wholeEpisode(material, options)
  // A copy, because the line below may add to it and the options must stay as they came.
  const modules: string[] = [...(options.creative?.modules ?? [])]
  if (options.emotionImpactLevel === 'extreme') modules.push('emotion-impact')
  // Numbered lines are shared out by their count alone, not by where the beats of a segment lie.
  // Every line goes to exactly one segment, in order.
  const dialogue = share(readDialogue(prompt), segments.length)
  const planned = segments.map(({ video, title, beats }, index) => ({
    video,
    title,
    focus: `示例：${title}`,
    sourceCue: beats.find(({ isSpeech }) => !isSpeech)?.text ?? '',
    modules: modules.filter((_, position) => position % segments.length === index),
    useWuxi: options.wuxiEnabled && video === segments.length,
    dialogueIds: dialogue[index]?.map(({ id }) => id),
  }))
  const dialogueLedger = dialogue.flat().map(({ id, speaker, text }) => ({ id, speaker, text }))
  const json = JSON.stringify({ segments: planned, ...(dialogueLedger.length > 0 && { dialogueLedger }) })
  // Inside the JSON the end mark of a comment would close the block too early, so it is replaced.
  return `${opening(segments, material)}\n\n<!-- VQ_STORYBOARD_PLAN_JSON\n${json.replaceAll('-->', '→')}\n-->`
}

function batch(scope: StoryboardFocusedBatchScope, material: SplitMaterial, options: StoryboardOptions): string {
  const { source } = material
  const narration = material.beats.filter(({ isSpeech }) => !isSpeech)
  const segments = scope.segments.map(({ video, title, sourceCue, dialogueIds = [] }) => {
    // An empty or unknown cue starts at the beginning of the episode.
    const start = Math.max(0, source.indexOf(sourceCue))
    const spoken = (scope.dialogueLedger ?? []).filter(({ id }) => dialogueIds.includes(id))
    // A beat knows only where its line begins. A cue that is the second sentence of a line lies
    // behind that position, and only the comparison of the texts keeps it.
    const told = narration.filter(({ at, text }) => at >= start || text === sourceCue)
    const beats = [
      ...told.slice(0, shotSeconds(options).length),
      ...spoken.map((line) => speechBeat({ ...line }, source)),
    ]
    return writeSegment({ video, title, beats: inOrder(beats) }, material, options)
  })
  const videos = joinSections(...segments)
  return scope.isFinalBatch ? joinSections(videos, selfCheck(videos)) : videos
}

/** The mark goes behind the first picture without sound. A segment that cannot be read is written anew. */
function repair(segment: string, material: SplitMaterial, options: StoryboardOptions): string {
  // The target is a single segment, so it is checked against a count of one whatever the
  // storyboard has.
  const faults = collectStoryboardStaticIssues(segment, { ...options, segmentCount: 1 })
  const video = splitStoryboardVideoBlocks(segment)[0]?.video ?? 1
  if (faults.some(({ confidence }) => confidence === 'high')) {
    // Draws on the beats of the whole episode, since a segment that cannot be read does not tell
    // which were its own. The number is kept.
    return writeSegment({ video, title: '重修', beats: material.beats }, material, options)
  }
  // Matches a bullet with a time range and neither colon nor opening quotation mark after it.
  // Without the g flag only the first is marked; if none matches, the segment comes back
  // unchanged.
  return segment.replace(/^(- [\d.]+[–-][\d.]+秒｜[^“：\n]+)$/m, '$1（示例重修）')
}

export function sampleStoryboard(prompt: string, options: StoryboardOptions): string {
  const material = readMaterial(prompt)
  const target = readSplitBlock(prompt, 'target_segment')
  // The narrower requests are answered first: one segment, then a batch, then a plan. Only a
  // prompt with none of these gets the whole episode.
  if (target) return repair(target, material, options)
  const scope = readSplitBlock(prompt, 'batch_scope')
  if (scope) return batch(JSON.parse(scope), material, options)
  if (prompt.includes('VQ_STORYBOARD_PLAN_JSON')) return plan(prompt, material, options)

  const segments = wholeEpisode(material, options)
  const start = opening(segments, material)
  const videos = joinSections(...segments.map((segment) => writeSegment(segment, material, options)))
  const rest = joinSections(videos, selfCheck(videos))
  // A skill with two lists delivers them one by one.
  if (prompt.includes('到“分镜图生成列表”')) {
    // The first half lists titles only. The video blocks and the self-check come with the second
    // half, which in turn leaves out the opening.
    return joinSections(start, '## 分镜图生成列表', segments.map(({ title }) => `- 示例：${title}`).join('\n'))
  }
  return prompt.includes('“分镜图生成列表”之后')
    ? joinSections('## 视频提示词基础列表', rest)
    : joinSections(start, rest)
}
