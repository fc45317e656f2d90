/*
 * Describes as data the tools that can run on this machine: their fields, files and executor.
 * form.ts derives initial values, the check for missing input and the payload from these entries.
 * useLocalJobs keeps those whose mode the desktop supports and falls back to the first of them
 * when none is chosen, so the order of JOB_TOOLS decides the default.
 */
import { MAX_PLAN_A_INPUT_COUNT } from '@shared/external-jobs/input-limits'
import type { PlanAExecutionMode } from '@shared/external-jobs/types'
import type { UnknownRecord } from '@shared/values'

export type FieldValue = string | number

interface NumberRange {
  min: number
  max: number
  step: number
  unit: string
}

/** Its name is that of the member which the executor reads. */
export interface JobField {
  name: string
  label: string
  /**
   * Also decides type and need. A stored value of another type gives way to it, and an empty
   * string means that the author must fill the field in; a 0, as for start, does not.
   */
  initial: FieldValue
  /** A number; without it a text. */
  range?: NumberRange
  choices?: readonly FieldValue[]
  unit?: string
  isLong?: boolean
}

export interface JobTool {
  /**
   * Names the kept form in the storage and goes to the backend as toolKind. Under a changed id the
   * author's earlier settings are no longer found.
   */
  id: string
  /**
   * Looked up in CAPABILITY_OF_MODE to decide whether the tool is offered.
   */
  mode: PlanAExecutionMode
  label: string
  hint?: string
  /**
   * Their names must differ from the members of payload, since payloadOf spreads the values over
   * it.
   */
  fields: readonly JobField[]
  /** What must be chosen, in this order. */
  files: readonly string[]
  /** How many files may be chosen beyond these. */
  moreFiles: number
  /** What the file chooser offers. */
  accept: string
  /** Goes with every job of the tool. */
  payload?: UnknownRecord
}

const number = (name: string, label: string, initial: number, range: NumberRange): JobField => ({
  ...{ name, label, initial, range },
})

/**
 * A tool for one video. An entry that spreads it can replace members afterwards, as replace-audio
 * does to ask for a sound as well.
 */
const clip = (id: string, label: string, hint: string, fields: JobField[] = []): JobTool => ({
  ...{ id, label, hint, fields },
  ...{ mode: 'ffmpeg_local', files: ['视频'], moreFiles: 0, accept: 'video/*' },
})

const PROMPT: JobField = { name: 'prompt', label: '提示词', initial: '', isLong: true }
/**
 * 9:16 is preset, so each list of choices has to contain it.
 */
const ratio = (...choices: string[]): JobField => ({ name: 'ratio', label: '画幅', initial: '9:16', choices })

/**
 * The next file to ask for is files at the index of the number chosen. For replace-audio with one
 * file that is 声音; with two it is undefined, and nothing is missing. Image and video have an empty
 * list, so their files are optional.
 */
export const JOB_TOOLS: readonly JobTool[] = [
  clip('trim', '截取', '不重新编码，切口落在最近的关键帧上。', [
    number('start', '起点', 0, { min: 0, max: 86_400, step: 1, unit: '秒' }),
    number('duration', '长度', 5, { min: 0.1, max: 3600, step: 1, unit: '秒' }),
  ]),
  clip('reverse', '倒放', '画面和声音都倒过来，短片更合适。'),
  clip('speed', '变速', '声音的音高不变。', [
    number('speed', '倍速', 1.25, { min: 0.5, max: 2, step: 0.25, unit: '倍' }),
  ]),
  clip('interpolate', '补帧', '算出中间的画面，让动作更顺。耗时较长。', [
    number('fps', '帧率', 60, { min: 15, max: 120, step: 5, unit: '帧/秒' }),
  ]),
  clip('keying', '绿幕抠像', '把绿色背景变成透明，得到 WebM 视频。'),
  {
    ...clip('replace-audio', '换声音', '保留画面，换上另一个文件的声音。'),
    ...{ files: ['视频', '声音'], accept: 'video/*,audio/*' },
  },
  clip('split-av', '取出声音', '得到 MP3 文件。'),
  clip('channels', '转双声道', '把多声道混成左右两路。'),
  {
    ...{ id: 'image', mode: 'jimeng_local', label: '图片', payload: { type: 'image' } },
    fields: [PROMPT, ratio('21:9', '16:9', '3:2', '4:3', '1:1', '3:4', '2:3', '9:16')],
    ...{ files: [], moreFiles: 9, accept: 'image/*' },
  },
  {
    ...{ id: 'video', mode: 'jimeng_local', label: '视频', payload: { type: 'video' } },
    fields: [
      PROMPT,
      ratio('21:9', '16:9', '4:3', '1:1', '3:4', '9:16'),
      { name: 'duration', label: '时长', initial: 5, choices: [5, 10], unit: '秒' },
    ],
    ...{ files: [], moreFiles: 9, accept: 'image/*,video/*,audio/*' },
  },
  {
    ...{ id: 'node', mode: 'libtv_cli', label: '运行节点', hint: '参考素材请先在 LibTV 的节点里连好。' },
    fields: [
      { name: 'libTvProjectId', label: '项目 ID', initial: '' },
      { name: 'libTvNodeId', label: '节点 ID', initial: '' },
    ],
    ...{ files: [], moreFiles: 0, accept: '' },
  },
  {
    ...{ id: 'workflow', mode: 'comfyui_local', label: '运行工作流' },
    hint: '图片按顺序放进工作流的 {VQ_MEDIA_1}、{VQ_MEDIA_2}……数量要与工作流一致。',
    ...{ fields: [], files: [], moreFiles: MAX_PLAN_A_INPUT_COUNT, accept: 'image/*' },
  },
]

/**
 * Typed over all modes, so a new mode needs a label here before it compiles.
 */
export const EXECUTOR_LABELS: Readonly<Record<PlanAExecutionMode, string>> = {
  ffmpeg_local: '剪辑',
  jimeng_local: '即梦',
  libtv_cli: 'LibTV',
  comfyui_local: 'ComfyUI',
}
