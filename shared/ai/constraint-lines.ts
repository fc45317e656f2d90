// A project's constraints as the different prompts show them.
import { asRecord, recordList, trimmedText, type UnknownRecord } from '@shared/values'

interface Constraint {
  title: string
  content: string
  meta: string
  isHard: boolean
}

interface Variant {
  count: number
  contentOf(document: UnknownRecord): string
  cuts?: { title: number; scope: number; weight: number }
  render(constraints: Constraint[]): string
}

const PROJECT_CONSTRAINT_CONTEXT_LIMIT = 24
const PROJECT_CONSTRAINT_CONTENT_LIMIT = 600
const CHAT_CUTS = { title: 40, scope: 24, weight: 16 }

const contentOrSummary = ({ content, summary }: UnknownRecord) => trimmedText(content) || trimmedText(summary)

const plainLine = ({ title, meta, content }: Constraint) => `${title}（${meta}）：${content}`
const eachAs = (line: (constraint: Constraint) => string) => (all: Constraint[]) => all.map(line).join('\n')
const plainLines = eachAs(plainLine)
const taggedLines = eachAs((constraint) => (constraint.isHard ? '【硬约束】' : '【参考】') + plainLine(constraint))

function groupedLines(constraints: Constraint[]): string {
  const hard = plainLines(constraints.filter(({ isHard }) => isHard))
  const soft = plainLines(constraints.filter(({ isHard }) => !isHard))
  return [hard && `【硬约束：必须遵守，不得覆盖】\n${hard}`, soft && `【参考约束：优先吸收，允许按剧情取舍】\n${soft}`]
    .filter(Boolean)
    .join('\n\n')
}

const VARIANTS = {
  'global-assistant': {
    count: 5,
    cuts: CHAT_CUTS,
    contentOf: ({ content }) => trimmedText(content, 260),
    render: eachAs(({ title, meta, content }) => `${title} / ${meta}：${content}`),
  },
  'global-assistant-proposal': {
    count: PROJECT_CONSTRAINT_CONTEXT_LIMIT,
    cuts: CHAT_CUTS,
    contentOf: ({ content }) => trimmedText(content, PROJECT_CONSTRAINT_CONTENT_LIMIT),
    render: plainLines,
  },
  'chapter-assistant': {
    count: 24,
    contentOf: ({ content, summary }) => trimmedText(content ?? summary),
    render: taggedLines,
  },
  'episode-spec': { count: 16, contentOf: contentOrSummary, render: taggedLines },
  'first-draft': { count: 24, contentOf: contentOrSummary, render: groupedLines },
  'draft-audit': { count: 12, contentOf: contentOrSummary, render: taggedLines },
  opening: { count: 24, contentOf: contentOrSummary, render: taggedLines },
} satisfies Record<string, Variant>

export type ConstraintVariant = keyof typeof VARIANTS

function readConstraint(document: UnknownRecord, { contentOf, cuts }: Variant): Constraint {
  const { scope, weight, locked } = asRecord(document.metadata)
  const isLocked = locked !== false
  const meta = [trimmedText(scope, cuts?.scope), trimmedText(weight, cuts?.weight), isLocked ? 'locked' : 'unlocked']
  return {
    title: trimmedText(document.title, cuts?.title),
    content: contentOf(document),
    meta: meta.filter(Boolean).join(' / '),
    isHard: isLocked || trimmedText(weight) === 'core',
  }
}

export function formatProjectConstraints(documents: unknown, name: ConstraintVariant): string {
  const variant: Variant = VARIANTS[name]
  const shown = recordList(documents).slice(0, variant.count)
  return variant.render(shown.map((document) => readConstraint(document, variant)))
}
