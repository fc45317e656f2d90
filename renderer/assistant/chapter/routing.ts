// Which messages are no turn for the model, and what answers them instead.
import {
  FINE_STORYBOARD_CONTINUATION_INTENT_RE,
  NOVEL_SLASH_COMMAND_ALIASES,
  SHORT_DRAMA_HUMANIZE_INTENT_RE,
} from '@renderer/ai/context/assistant-vocabulary'
import type { Outcome } from '@renderer/humanize/rewrite'
import type { ProjectRecord } from '@shared/projects/types'
import { withoutQuotations, withoutWhitespace } from '@shared/text/plain-text'
import { HUMANIZE_TEMPLATE_ID } from './built-in-templates'
import { getResolvedChapterAssistantTemplates, type ResolvedTemplate } from './templates'

/** The work of other subjects that a message about a script may ask for. */
export interface Diversions {
  runShortDramaHumanize?(): Promise<Outcome>
  continueFineStoryboard?(prompt: string): Promise<{ ok: boolean; message: string }>
}

type Route =
  | { kind: 'model'; template?: ResolvedTemplate }
  | { kind: 'refusal'; text: string }
  | { kind: 'diversion'; run(): Promise<string> }

interface Sent {
  prompt: string
  /** A quick action that was chosen from the list. */
  templateId?: string
  hasSelection: boolean
}

const refusal = (text: string): Route => ({ kind: 'refusal', text })

function humanizeRoute(hasSelection: boolean, { runShortDramaHumanize }: Diversions): Route {
  if (!hasSelection) return refusal('短剧降低 AI 感只调用云端接口，请先选中要处理的剧本文本。')
  if (!runShortDramaHumanize) return refusal('短剧降低 AI 感云端入口暂不可用。')
  return {
    kind: 'diversion',
    async run() {
      const { ok, reason } = await runShortDramaHumanize()
      if (ok) return '已通过云端雾刃接口完成处理，请在结果窗口中审阅并保存为独立去 AI 版本；原文不会被覆盖。'
      return reason ? `云端降低 AI 感失败：${reason}` : '已停止降低 AI 感。'
    },
  }
}

const aliasOf = (prompt: string) =>
  NOVEL_SLASH_COMMAND_ALIASES.get(withoutWhitespace(prompt.normalize('NFKC')).toLowerCase())

/** The paid work that a message about a script may ask for. A question about it has the same words. */
export function findOtherWork(prompt: string, { projectKind }: Pick<ProjectRecord, 'projectKind'>) {
  if (projectKind !== 'short-drama' || aliasOf(prompt)) return undefined
  const request = withoutQuotations(prompt)
  if (SHORT_DRAMA_HUMANIZE_INTENT_RE.test(request)) return 'humanize'
  return FINE_STORYBOARD_CONTINUATION_INTENT_RE.test(request) ? 'storyboard' : undefined
}

/** The cloud rewrites what is selected, and nothing is. */
export const ASSISTANT_ALONE_QUESTION = {
  title: '降低 AI 感？',
  content: '云端改写需要先选中剧本。要让创作助理回答这句话吗？',
  positiveText: '问创作助理',
}

export const OTHER_WORK_QUESTIONS = {
  humanize: {
    title: '降低 AI 感？',
    content: '要把选中的剧本交给云端改写，还是让创作助理回答这句话？',
    positiveText: '云端改写',
    negativeText: '问创作助理',
  },
  storyboard: {
    title: '接着生成精细分镜？',
    content: '要从断开的地方接着生成，还是让创作助理回答这句话？剧本后来改过的地方，已写好的段落不会跟着改。',
    positiveText: '接着生成',
    negativeText: '问创作助理',
  },
}

export function routeMessage(
  { prompt, templateId, hasSelection }: Sent,
  project: ProjectRecord,
  diversions: Diversions,
): Route {
  const alias = aliasOf(prompt)
  if (project.projectKind === 'short-drama' && !templateId) {
    if (alias === HUMANIZE_TEMPLATE_ID) {
      return refusal('短剧降低 AI 感不再支持斜杠命令，请选中剧本文本后点击“降低AI感”；该操作只调用云端雾刃接口。')
    }
    const other = findOtherWork(prompt, project)
    if (other === 'humanize') return humanizeRoute(hasSelection, diversions)
    if (other) {
      const run = async () =>
        (await diversions.continueFineStoryboard?.(prompt))?.message ??
        '当前分集没有可用的精细分镜续接入口，请先生成精细分镜稿。'
      return { kind: 'diversion', run }
    }
  }
  const template = getResolvedChapterAssistantTemplates(project).find(({ id }) => id === (templateId ?? alias))
  if (template?.requiresSelection && !hasSelection) return refusal(`${template.label}需要先选中要处理的正文片段。`)
  return { kind: 'model', template }
}
