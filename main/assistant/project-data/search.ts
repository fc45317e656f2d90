import type { AgentTool } from '@shared/ai/tools'
import { namesOfPeopleIn } from '@shared/episodes/people-in'
import { collapseWhitespace } from '@shared/text/plain-text'
import { searchForm } from '@shared/text/search'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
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

/** What a question asks about a thing, and not the thing. */
const ASKING =
  /最[后近初早]|第?一次|首次|出现|出场|登场|提到|时候|是?(?:什么|在?哪一?[章集回]|在哪[里儿]?|哪[里儿]|何[时处])/g
/** What is left between such words stands in every text. */
const PARTICLE = /^[是的了在里有过被把和与吗呢啊]$/

/** As in 第12章. */
const unitNumberOf = (title: string) =>
  (['章', '节', '集', '回'] as const).map((unit) => extractNumberedUnit(title, unit)).find(Boolean)

/** The whole query first, then what it speaks of, under every name. */
function termsOf(query: string, { workspace }: ProjectMaterial): string[] {
  const whole = searchForm(query)
  const things = whole.replace(ASKING, ' ')
  const names = namesOfPeopleIn(query, workspace.characters)
  return [
    ...new Set([whole, ...names, ...things.split(/\s+/).filter((piece) => !PARTICLE.test(piece)), ...wordsOf(things)]),
  ].filter(Boolean)
}

/** The whole query counts for more than any of its words, and the title for more than the text. */
function match(entry: DataEntry, terms: string[], number: number | undefined) {
  const title = searchForm(entry.title)
  const text = [entry.text, entry.kind, ...factLines(entry)].filter(Boolean).join('\n')
  const searched = searchForm(text)
  let score = number !== undefined && unitNumberOf(entry.title) === number ? terms.length * 3 : 0
  let told = 0
  let place: number | undefined
  for (const [index, term] of terms.entries()) {
    const weight = index === 0 ? terms.length : 1
    const at = searched.indexOf(term)
    if (at >= 0) place ??= at
    if (at >= 0) told += weight
    if (title.includes(term)) score += weight * 3
  }
  const start = Math.max(0, (place ?? 0) - SNIPPET.before)
  return {
    score: score + told,
    told,
    snippet: collapseWhitespace(text.slice(start, start + SNIPPET.before + SNIPPET.after)),
  }
}

interface Hit {
  type: string
  heading: string
  entry: DataEntry
  score: number
  /** How much of it the text tells. */
  told: number
  snippet: string
}

function searchProject(material: ProjectMaterial, query: string, scopes: [string, DataModule][]): Hit[] {
  const terms = termsOf(query, material)
  const number = unitNumberOf(query)
  const hits = scopes.flatMap(([type, module]) =>
    readableEntries(module, material).map((entry) => ({
      type,
      heading: module.heading,
      entry,
      ...match(entry, terms, number),
    })),
  )
  return uniqueBy(
    hits.filter(({ score }) => score > 0),
    ({ entry }) => entry.id,
  )
}

/** The chapters that tell most of it, in their order. */
function chaptersTelling(hits: readonly Hit[]): Hit[] {
  const chapters = hits.filter(({ type, told }) => type === 'chapters' && told > 0)
  const best = Math.max(...chapters.map(({ told }) => told))
  return chapters.filter(({ told }) => told > best / 2)
}

/** The best, and the first and last chapter that tell of it: where a thing was left is what most ask. */
function listedHits(hits: readonly Hit[], chapters: readonly Hit[], most: number): Hit[] {
  const ranked = hits.toSorted((a, b) => b.score - a.score)
  if (ranked.length <= most) return ranked
  const ends = [...new Set([...chapters.slice(-1), ...chapters.slice(0, 1)])].slice(0, most)
  const others = ranked.filter((hit) => !ends.includes(hit)).slice(0, most - ends.length)
  return ranked.filter((hit) => ends.includes(hit) || others.includes(hit))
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
      if (hits.length === 0) return `No project data matched "${query}".`
      const chapters = chaptersTelling(hits)
      const [first, last] = [chapters[0], chapters.at(-1)]
      const rows = listedHits(hits, chapters, most).map(
        ({ type, heading, entry, snippet }, index) =>
          `${index + 1}. [${[heading, entry.standing].filter(Boolean).join(': ')}] ${entry.title}\nentity_type: ${type}\nentity_id: ${entry.id}\nsnippet: ${snippet}`,
      )
      const head = [
        `Found ${hits.length} result(s).`,
        rows.length < hits.length && `The best ${rows.length} are listed.`,
        first !== last &&
          `${chapters.length} ${unit}s tell of it: first "${first?.entry.title}", last "${last?.entry.title}".`,
      ]
      return `${head.filter(Boolean).join(' ')}\n\n${rows.join('\n\n---\n\n')}`.slice(0, MAX_ANSWER_LENGTH)
    },
  })
}
