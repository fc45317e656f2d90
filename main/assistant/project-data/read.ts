import type { AgentTool } from '@shared/ai/tools'
import { bookOf } from '@shared/chapters/book'
import { collapseWhitespace } from '@shared/text/plain-text'
import { clamp, cutText, trimmedText, type UnknownRecord } from '@shared/values'
import { defineTool } from '../tool'
import { listWithin } from './list-within'
import type { ProjectMaterial, ProjectMaterialReader } from './material'
import { DATA_MODULES, type DataEntry, type DataModule, factLines, readableEntries } from './modules'

const MAX_ROWS = 20
const SUMMARY_LENGTH = 120
/** The entries of one answer share it. */
const TEXT_BUDGET = 16_000
/** The rest of the answer is titles and facts. */
const TEXT_SHARE = 0.7
const HEADING_LENGTH = 120
const MODULES = new Map<string, DataModule>(Object.entries(DATA_MODULES))

const headLine = ({ id, title, kind, standing = kind }: DataEntry) =>
  `[${id}] ${title}${standing ? ` (${standing})` : ''}`

/** Where the author is in a long outline: at the open chapter, or else at the last. All other lists begin at the top. */
function placeIn(entries: DataEntry[], { workspace }: ProjectMaterial, chapterId: string): number {
  const { chapters } = workspace
  const chapter = chapters.find(({ id }) => id === chapterId) ?? chapters.at(-1)
  const outlined = bookOf(workspace).nearestItemOf(chapter)
  return entries.findIndex(({ id }) => id === outlined?.id)
}

export function buildIndex(material: ProjectMaterial, chapterId = '', room = Number.POSITIVE_INFINITY): string {
  const lists = [...MODULES.values()].flatMap((module) => {
    const entries = module.entries(material)
    const rows = entries.map((entry) => `- ${headLine(entry)}`)
    return rows.length > 0 ? { module, rows, place: placeIn(entries, material, chapterId) } : []
  })
  const lengthOf = (rows: string[]) => JSON.stringify(rows).length
  const share = Math.min(1, room / lists.reduce((sum, { rows }) => sum + lengthOf(rows) + HEADING_LENGTH, 0))
  const sections = lists.map(({ module, rows, place }) => {
    const shown = listWithin(rows, place, share < 1 ? lengthOf(rows) * share : undefined)
    return `## ${module.heading} (${rows.length})\n${shown}`
  })
  return sections.join('\n\n') || 'No project data found.'
}

function summaryRow(entry: DataEntry): string {
  const summary = cutText(collapseWhitespace(entry.summary || entry.text), SUMMARY_LENGTH, '...')
  return `- ${headLine(entry)}${summary && `: ${summary}`}`
}

function fullText(entry: DataEntry, share: number): string {
  const text = cutText(entry.text.trim(), share, '\n...(truncated)')
  return [`### ${headLine(entry)}`, ...factLines(entry), text].filter(Boolean).join('\n')
}

function readModule(
  material: ProjectMaterial,
  type: string,
  module: DataModule,
  args: UnknownRecord,
  chapterId = '',
  room = TEXT_BUDGET,
): string {
  const id = trimmedText(args.entity_id)
  const key = type === 'workflow_documents' ? trimmedText(args.doc_key) : ''
  const meant = readableEntries(module, material).filter((entry) => (key ? entry.kind === key : !id || entry.id === id))
  if (meant.length === 0) return `No ${type} found${(key || id) && ` for ${key || id}`}.`

  const { limit } = args
  const count = typeof limit === 'number' && Number.isFinite(limit) ? clamp(Math.floor(limit), 1, MAX_ROWS) : MAX_ROWS
  const first = placeIn(meant, material, chapterId) - Math.floor(count / 2)
  const start = clamp(first, 0, Math.max(0, meant.length - count))
  const shown = meant.slice(start, start + count)
  const body =
    args.summary_only === true
      ? shown.map(summaryRow).join('\n')
      : shown
          .map((entry) => fullText(entry, Math.floor(Math.min(TEXT_BUDGET, room * TEXT_SHARE) / shown.length)))
          .join('\n\n')
  const left = meant.length - shown.length
  const note = left > 0 ? `\n\n${left} more. Read the index for their ids, then read one by entity_id.` : ''
  return `## ${module.heading} (${meant.length})\n${body}${note}`
}

/** Of a long outline they show what lies around the open chapter. */
export function createProjectDataTools(readMaterial: ProjectMaterialReader, chapterId?: string): AgentTool[] {
  const types = [...MODULES.keys()]
  return [
    defineTool({
      name: 'read_project_data',
      description:
        'Read current project data by module. Omit entity_type to get a lightweight index first. Supports targeted reads with entity_id, summary_only, limit, and doc_key (for workflow_documents).',
      properties: {
        entity_type: {
          type: 'string',
          enum: types,
          description: 'The project data module to read. Omit to get an index.',
        },
        entity_id: { type: 'string', description: 'Optional. Read a single entity by ID when supported.' },
        summary_only: {
          type: 'boolean',
          description: 'Optional. Return concise summaries or index-style rows instead of full content.',
        },
        limit: {
          type: 'integer',
          description: 'Optional. Limit how many rows are returned when reading a full module.',
        },
        doc_key: {
          type: 'string',
          description: 'Optional. For workflow_documents, read a specific document by doc_key.',
        },
      },
      async run(args, { projectId, room }) {
        const material = await readMaterial(projectId)
        const given = trimmedText(args.entity_type)
        if (!given) return buildIndex(material, chapterId, room)
        // The context modules are named in camel case, and models repeat those names here.
        const type = given.replace(/(?<=[a-z])[A-Z]/g, (capital) => `_${capital.toLowerCase()}`)
        const module = MODULES.get(type)
        if (!module) throw new Error(`Unsupported entity_type: ${given}. Available: ${types.join(', ')}`)
        return readModule(material, type, module, args, chapterId, room)
      },
    }),
  ]
}
