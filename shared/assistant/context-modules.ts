// What the author lets the chapter assistant consult. What is not ticked reaches neither its prompt nor its tools.

/** With the members of a turn's context, of a project's material and of its story state that belong to each. */
const MODULES = {
  chapter: [
    'chapters',
    'chapterContent',
    'activeDocumentContent',
    'relatedChapters',
    'earlierChapterSummaries',
    'novelOpenerSummary',
    'textBehind',
  ],
  outline: [
    'outlineItems',
    'outlineVolumes',
    'currentOutlineItem',
    'chapterSummary',
    'chapterVolumeSummary',
    'workflowDocuments',
  ],
  characters: [
    'characters',
    'organizations',
    'characterRelationships',
    'organizationMemberships',
    'characterStates',
    'relationships',
    'narrator',
  ],
  worldview: ['worldviewEntries', 'worldRules'],
  plotThreads: ['plotThreads', 'inspirationEntries', 'activeForeshadowing', 'recentTimeline', 'activeClocks'],
  knowledge: ['knowledgeDocuments'],
  deconstructionLibrary: ['selectedReferenceWorks', 'referenceStyleContext', 'referenceBeatPoolContext'],
} as const

type ContextModule = keyof typeof MODULES

export const ALL_CONTEXT_MODULES: readonly ContextModule[] = [
  'chapter',
  'outline',
  'characters',
  'worldview',
  'plotThreads',
  'knowledge',
  'deconstructionLibrary',
]

/** Where no choice was made, all are ticked. */
export const isTicked = (ticked: unknown, module: ContextModule): boolean =>
  !Array.isArray(ticked) || ticked.includes(module)

const blankOf = (value: unknown) => (Array.isArray(value) ? [] : typeof value === 'string' ? '' : undefined)

/** The record with blanks for the members of modules that are not ticked. */
export function withoutUnticked<Material extends object>(material: Material, ticked: unknown): Material {
  const hidden = ALL_CONTEXT_MODULES.filter((module) => !isTicked(ticked, module)).flatMap((module) => [
    ...MODULES[module],
  ])
  const blanks = Object.entries(material).flatMap(([name, value]) =>
    hidden.some((member) => member === name) ? [[name, blankOf(value)]] : [],
  )
  return { ...material, ...Object.fromEntries(blanks) }
}
