// Samples of the three documents that are written in batches: six units, so two batches.
import { fenweiSegmentId, inspectFenweiResumableBatch } from '@shared/storyboard/fenwei-batches'
import { joinSections } from '@shared/storyboard/split-notices'
import { readSplitBlock } from '@shared/storyboard/split-prompt'
import {
  fineStoryboardUnitId,
  inspectFineStoryboardBatch,
  inspectShotlistBatch,
  shotlistUnitId,
} from '@shared/storyboard/unit-batches'
import { SHOTLIST_FIXED_TAIL, SHOTLIST_SECTION_LABELS } from '@shared/storyboard/units/shotlist-contract'
import { NOT_A_MODEL } from '../sample-cards'
import { readMaterial, type SplitMaterial, share } from './material'

interface UnitKind {
  /** Only the prompts of this kind name it. */
  marker: string
  /**
   * Heading of the list of all units, which is written once, in the first batch.
   */
  index: string
  idOf: (number: number) => string
  /**
   * Numbers of the units written so far, and of those listed in the index. The next batch is
   * worked out from these two.
   */
  read: (text: string) => { delivered: number[]; indexed: number[] }
  write: (id: string, shots: string[], material: SplitMaterial) => string
  /** Beside the declaration that nothing is left. */
  closing?: string
}

/**
 * Batches of four make units 1–4 and then 5–6. Three shots of four seconds give the 12 seconds
 * stated in each unit.
 */
const UNITS = 6
const BATCH = 4
const SHOTS = 3
const SECONDS = 4

const fields = ({ scene, people, props }: SplitMaterial) =>
  [
    `目标时长：${SHOTS * SECONDS}秒`,
    `场景：${scene}`,
    `人物：${people.join('、')}`,
    `道具：${props.join('、') || '无'}`,
  ].join('\n')

const FINE: UnitKind = {
  marker: 'VQ_FINE_STORYBOARD',
  index: '完整B段索引',
  idOf: fineStoryboardUnitId,
  read(text) {
    const { unitNumbers, indexedUnitNumbers } = inspectFineStoryboardBatch(text)
    return { delivered: unitNumbers, indexed: indexedUnitNumbers }
  },
  write: (id, shots, material) =>
    [
      `## ${id} — 示例段落`,
      fields(material),
      `【Seedance 2.0 多分镜总提示词】\n${shots.map((text, index) => `镜头${index + 1}：近景，固定机位，${SECONDS}秒。${text}`).join('\n')}`,
      '【跨段衔接卡】\n示例：人物留在原位。',
      '【禁止项】\n字幕、水印、标识。',
    ].join('\n\n'),
}

const SHOTLIST: UnitKind = {
  marker: 'VQ_SHOTLIST',
  index: '完整SL单元索引',
  idOf: shotlistUnitId,
  read(text) {
    const { unitNumbers, indexedUnitNumbers } = inspectShotlistBatch(text)
    return { delivered: unitNumbers, indexed: indexedUnitNumbers }
  },
  write(id, shots, material) {
    const { people, scene } = material
    // The first person stands on the left and everyone else on the right.
    const lock = [
      `场景：${scene}\n人物：${people.join('、')}`,
      ...people.map((name, index) => `${name}在画面${index ? '右侧' : '左侧'}中景`),
      '轴线：示例轴线\n允许摄影机侧：左侧\n片段首状态：人物在原位\n片段尾状态：人物留在原位\n首格：第一镜的起幅\n尾格：第三镜的落幅',
    ]
    // Eight columns parted by bars. The second row begins 2|4-8s|4秒, so the ranges join without a
    // gap.
    const rows = shots.map(
      (text, index) =>
        `${index + 1}|${index * SECONDS}-${(index + 1) * SECONDS}s|${SECONDS}秒|示例|近景|固定，轴侧：左侧|${text}|现场声`,
    )
    // Matched to the section labels by position alone. The order and number must follow those
    // labels, or a text lands under the wrong heading.
    const bodies = [
      lock.join('\n'),
      '示例：写实质感，自然光。',
      '字幕、水印、标识。',
      SHOTLIST_FIXED_TAIL,
      rows.join('\n'),
    ]
    const sections = SHOTLIST_SECTION_LABELS.map((label, index) => `【${label}】\n${bodies[index]}`)
    return [`## ${id} — 示例单元`, fields(material), ...sections].join('\n\n')
  },
}

const FENWEI: UnitKind = {
  marker: 'VQ_FENWEI_BATCH',
  index: '完整片段索引',
  idOf: fenweiSegmentId,
  read(text) {
    const { segmentNumbers, indexedSegmentNumbers } = inspectFenweiResumableBatch(text)
    return { delivered: segmentNumbers, indexed: indexedSegmentNumbers }
  },
  write: (id, shots, material) =>
    [
      `## 片段 ${id}`,
      `片段编号：${id}\n${fields(material)}`,
      `分镜组片段提示词：示例：写实质感，自然光。\n${shots.map((text) => `${SECONDS}秒：${text}`).join('\n')}`,
    ].join('\n\n'),
  closing: '**声音覆盖**：未覆盖声音：0条\n本批为最后一批。',
}

const KINDS = [FINE, SHOTLIST, FENWEI]

/** The next batch of the document that the prompt names; nothing when it names none. */
export function sampleUnits(prompt: string): string | undefined {
  const kind = KINDS.find(({ marker }) => prompt.includes(marker))
  if (!kind) return undefined
  const { marker, index, idOf, read, write, closing = '' } = kind
  const material = readMaterial(prompt)
  const { delivered, indexed } = read(readSplitBlock(prompt, 'prior_output'))
  // A later batch keeps the total that the index of the prior output declares; the fixed number
  // serves only when there is no index yet.
  const total = indexed.length || UNITS
  // The highest number delivered, or 0 for a first batch. Work goes on behind it: 0 leads to units
  // 1–4, 4 to units 5–6.
  const done = Math.max(0, ...delivered)
  const last = Math.min(done + BATCH, total)

  const numbers = Array.from({ length: total }, (_, position) => position + 1)
  // Shared over all units, not over this batch, so that a unit gets the same stretch of the
  // episode whichever request writes it, and no beat is told twice.
  const stretches = share(material.beats, total)
  const units = numbers.slice(done, last).map((number) => {
    const told = share(stretches[number - 1] ?? [], SHOTS)
    // With few beats some shots stay empty. They show the first person waiting, because each shot
    // needs a text.
    const shots = told.map((beats) => beats.map(({ text }) => text).join('') || `${material.people[0]}停住，没有说话。`)
    return write(idOf(number), shots, material)
  })
  const opening = [
    `【示例】${NOT_A_MODEL}`,
    `## ${index}`,
    numbers.map((number) => `- ${idOf(number)}：示例`).join('\n'),
  ]
  // The marker tells the host whether to ask again and from which unit: after four of six it names
  // the fifth, after the sixth it says complete.
  const marks = last < total ? `status=continue next=${idOf(last + 1)}` : 'status=complete'
  return joinSections(
    ...(done ? [] : opening),
    ...units,
    last < total ? '' : closing,
    `<!-- ${marker} ${marks} total=${total} -->`,
  )
}
