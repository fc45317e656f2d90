import type { ChapterAssistantTemplate, ProjectRecord } from '@shared/projects/types'
import { BUILT_IN_TEMPLATES, HUMANIZE_TEMPLATE_ID, OVERSEAS_WORDING, SHORT_DRAMA_WORDING } from './built-in-templates'

/** A template with this task is no prompt: the selection goes to the cloud's rewrite. */
export const HUMANIZE_CLOUD_TASK = 'humanize-cloud'

type TemplateIconKey = 'rows' | 'pen' | 'sparkles' | 'globe' | 'bot'

export interface ResolvedTemplate extends ChapterAssistantTemplate {
  icon: TemplateIconKey
  isBuiltIn: boolean
}

type Project = Pick<ProjectRecord, 'projectKind' | 'dramaMode' | 'chapterAssistantTemplates'>

const GROUP_ICONS = new Map<string | undefined, TemplateIconKey>([
  ['write', 'sparkles'],
  ['rewrite', 'pen'],
  ['planning', 'rows'],
  ['reference', 'globe'],
])

function resolveTemplateIconKey({ task, requiresSelection, group }: ChapterAssistantTemplate): TemplateIconKey {
  if (task === 'outline-draft') return 'rows'
  return requiresSelection ? 'pen' : (GROUP_ICONS.get(group) ?? 'bot')
}

/** The built-in ones as the project words them, then its own. */
export function getResolvedChapterAssistantTemplates(project: Project | undefined): ResolvedTemplate[] {
  const isDrama = project?.projectKind === 'short-drama'
  const stored = project?.chapterAssistantTemplates ?? []
  const overrides = new Map(stored.map((template) => [template.id, template]))
  const builtIn = BUILT_IN_TEMPLATES.map((template) => {
    const { id } = template
    const override = overrides.get(id)
    return {
      ...template,
      ...(isDrama && SHORT_DRAMA_WORDING[id]),
      ...(isDrama && project.dramaMode === 'overseas' && OVERSEAS_WORDING[id]),
      ...override,
      ...(isDrama && id === HUMANIZE_TEMPLATE_ID && { prompt: '', task: HUMANIZE_CLOUD_TASK, requiresSelection: true }),
      icon: resolveTemplateIconKey(override ?? template),
      isBuiltIn: true,
    }
  })
  const own = stored.filter(({ id }) => !builtIn.some((template) => template.id === id))
  return [
    ...builtIn,
    ...own.map((template) => ({ ...template, icon: resolveTemplateIconKey(template), isBuiltIn: false })),
  ]
}
