import type { AgentTool } from '@shared/ai/tools'
import { collapseWhitespace } from '@shared/text/plain-text'
import { wordsOf } from '@shared/text/words'
import { clamp, trimmedList, trimmedText, uniqueBy } from '@shared/values'
import { defineTool } from '../tool'
import type { ProjectMaterial, ProjectMaterialReader } from './material'
import { CHAPTER_MODULE, DATA_MODULES, type DataEntry, type DataModule, factLines, readableEntries } from './modules'

const DEFAULT_RESULTS = 10
const MAX_RESULTS = 50
const MAX_ANSWER_LENGTH = 12_000
const SNIPPET = { before: 60, after: 160 }

const { knowledge, deconstruction_library, ...records } = DATA_MODULES
/** Constraints are knowledge documents too, and stand before them so that they are found under their own name. */
const SCOPES: Record<string, DataModule> = { ...records, knowledge, chapters: CHAPTER_MODULE }

/** The whole query counts for more than any of its words, and the title for more than the text. */
function match(entry: DataEntry, terms: string[]) {
  const title = entry.title.toLowerCase()
  const text = [entry.text, entry.kind, ...factLines(entry)].filter(Boolean).join('\n')
  const lowered = text.toLowerCase()
  let score = 0
  let place: number | undefined
  for (const [index, term] of terms.entries()) {
    const at = lowered.indexOf(term)
    if (at >= 0) place ??= at
    score += (index === 0 ? terms.length : 1) * (Number(title.includes(term)) * 3 + Number(at >= 0))
  }
  const start = Math.max(0, (place ?? 0) - SNIPPET.before)
  return { score, snippet: collapseWhitespace(text.slice(start, start + SNIPPET.before + SNIPPET.after)) }
}

function searchProject(material: ProjectMaterial, query: string, scopes: [string, DataModule][]) {
  const whole = query.toLowerCase()
  const terms = [...new Set([whole, ...whole.split(/\s+/), ...wordsOf(whole)])]
  const hits = scopes.flatMap(([type, module]) =>
    readableEntries(module, material).map((entry) => ({
      type,
      heading: module.heading,
      entry,
      ...match(entry, terms),
    })),
  )
  const found = hits.filter(({ score }) => score > 0).sort((a, b) => b.score - a.score)
  return uniqueBy(found, ({ entry }) => entry.id)
}

export function createSearchTool(readMaterial: ProjectMaterialReader, unit: string): AgentTool {
  return defineTool({
    name: 'search_project',
    description: `Search project data and return hits with entity_type and entity_id so the agent can follow up with read_project_data. For short-drama projects, "chapters" hits are ${unit}s.`,
    properties: {
      query: { type: 'string', description: 'Search query.' },
      scope: {
        type: 'array',
        items: { type: 'string', enum: Object.keys(SCOPES) },
        description: 'Optional scope filter.',
      },
      max_results: { type: 'integer', description: 'Maximum number of results. Defaults to 10.' },
    },
    required: ['query'],
    async run(args, { projectId }) {
      const query = trimmedText(args.query)
      if (!query) throw new Error('query cannot be empty.')
      const named = trimmedList(args.scope)
      const scopes = Object.entries(SCOPES).filter(([type]) => named.length === 0 || named.includes(type))
      const material = await readMaterial(projectId, { bodies: scopes.some(([type]) => type === 'chapters') })
      const most = typeof args.max_results === 'number' ? clamp(args.max_results, 1, MAX_RESULTS) : DEFAULT_RESULTS
      const hits = searchProject(material, query, scopes)
        .slice(0, most)
        .map(
          ({ type, heading, entry, snippet }, index) =>
            `${index + 1}. [${heading}] ${entry.title}\nentity_type: ${type}\nentity_id: ${entry.id}\nsnippet: ${snippet}`,
        )
      if (hits.length === 0) return `No project data matched "${query}".`
      return `Found ${hits.length} result(s).\n\n${hits.join('\n\n---\n\n')}`.slice(0, MAX_ANSWER_LENGTH)
    },
  })
}
