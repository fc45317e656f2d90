// A project's constraints as the different prompts show them.
import { evenLimit, noteWithin, roomIn } from '@shared/ai/context-budget'
import { asRecord, recordList, trimmedText, type UnknownRecord } from '@shared/values'

interface Rule {
  content: string
  isHard: boolean
}

interface Constraint extends Rule {
  title: string
  meta: string
}

interface Variant {
  contentOf(document: UnknownRecord): string
  render(constraints: Constraint[]): string
}

/** In characters. */
const ROOM = 16_000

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
    contentOf: ({ content }) => trimmedText(content),
    render: eachAs(({ title, meta, content }) => `${title} / ${meta}：${content}`),
  },
  'global-assistant-proposal': { contentOf: ({ content }) => trimmedText(content), render: plainLines },
  'chapter-assistant': { contentOf: ({ content, summary }) => trimmedText(content ?? summary), render: taggedLines },
  'first-draft': { contentOf: contentOrSummary, render: groupedLines },
  tagged: { contentOf: contentOrSummary, render: taggedLines },
} satisfies Record<string, Variant>

type ConstraintVariant = keyof typeof VARIANTS

function readConstraint(document: UnknownRecord, { contentOf }: Variant): Constraint {
  const { scope, weight, locked } = asRecord(document.metadata)
  const isLocked = locked !== false
  const meta = [trimmedText(scope), trimmedText(weight), isLocked ? 'locked' : 'unlocked']
  return {
    title: trimmedText(document.title),
    content: contentOf(document),
    meta: meta.filter(Boolean).join(' / '),
    isHard: isLocked || trimmedText(weight) === 'core',
  }
}

/** Who writes must know each hard one, or the audit faults what he was never told. The others take the room that is left. */
function withinRoom<Each extends Rule>(constraints: Each[], whole = ROOM): Each[] {
  const hard = constraints.filter(({ isHard }) => isHard).map(({ content }) => content)
  const limit = evenLimit(hard, whole)
  let room = whole - hard.reduce((sum, { length }) => sum + Math.min(length, limit), 0)
  return constraints.flatMap((constraint) => {
    const { content, isHard } = constraint
    if (isHard) return { ...constraint, content: noteWithin(content, limit) }
    if (content.length > room) return []
    room -= content.length
    return constraint
  })
}

export function formatProjectConstraints(documents: unknown, name: ConstraintVariant): string {
  const variant: Variant = VARIANTS[name]
  return variant.render(withinRoom(recordList(documents).map((document) => readConstraint(document, variant))))
}

/**
 * Constraints as a line with this window has room for them: documents, or the lines of a text. On a small one they give
 * way later than the other material.
 */
export function constraintsOnLine<Constraints>(constraints: Constraints, contextWindow?: number): Constraints
export function constraintsOnLine(constraints: unknown, contextWindow?: number): unknown {
  const room = roomIn(contextWindow, 2 * ROOM)
  if (room >= ROOM) return constraints
  if (typeof constraints === 'string') {
    const rules = constraints.split('\n').map((content) => ({ content, isHard: true }))
    return withinRoom(rules, room)
      .map(({ content }) => content)
      .join('\n')
  }
  if (!Array.isArray(constraints)) return constraints
  const rules = recordList(constraints).map((document) => ({
    ...document,
    ...readConstraint(document, VARIANTS.tagged),
  }))
  return withinRoom(rules, room)
}
