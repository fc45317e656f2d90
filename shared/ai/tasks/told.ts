// What each kind of request is told of the book that it is made for. A model makes up what it isn't told, and the author
// has to write it a second time. `tests/told.test.ts` makes each request and holds its prompt to this table.
import type { AiTaskKind } from '../task-kinds'

export const BOOK_SECTIONS = [
  /** 项目约束 and 开书资料. */
  'constraints',
  'documents',
  'world',
  'people',
  'looks',
  'ties',
  'organizations',
  'threads',
  'planBefore',
  'planBehind',
  /** How the neighbouring texts end and begin. */
  'textBefore',
  'textBehind',
  /** Where the text tells of whom or what the request is about. */
  'passages',
  /** Who is dead by now, as the chapters before have left him. Short dramas keep no such records. */
  'fates',
] as const

export type BookSection = (typeof BOOK_SECTIONS)[number]

/** Of all sections those that it isn't told, each with the reason. */
type Untold = Partial<Record<BookSection, string>>

const nothingOf = (reason: string, ...sections: BookSection[]): Untold =>
  Object.fromEntries(sections.map((section) => [section, reason]))

const CARD = nothingOf('a card has no place in the text', 'textBefore', 'textBehind', 'fates')
const SETTING = { ...CARD, ...nothingOf('about no one person', 'people', 'looks', 'ties') }
const LOOK = {
  ...CARD,
  ...nothingOf('cannot be seen', 'people', 'ties', 'organizations', 'threads'),
  ...nothingOf('tells of later wounds and clothes', 'documents', 'looks', 'planBefore', 'planBehind'),
}
const PLACE = { ...LOOK, passages: 'holds quotations of its own', looks: 'an empty stage' }
const PLAN = {
  ...nothingOf('a plan goes on from plots', 'textBefore', 'textBehind'),
  looks: 'no part of a plot',
}
const IDEAS = nothingOf('holds the chapter itself', 'textBefore', 'textBehind', 'passages')
const WHOLE_BOOK = { looks: 'no part of a plot', ...nothingOf('holds no one place', 'textBefore', 'textBehind') }
const SCREENPLAY = nothingOf('retells the text that it holds', 'textBefore', 'textBehind', 'passages', 'fates')
const ONE_SCRIPT = {
  ...nothingOf('goes by the script that it holds', 'documents', 'world', 'organizations', 'threads'),
  ...nothingOf('keeps to what it tells', 'planBefore', 'planBehind', 'textBehind', 'passages'),
}
const BY_TOOLS = nothingOf('read with tools', 'textBefore', 'textBehind', 'passages', 'fates')
const BY_MEMO = nothingOf('judged by the memo, which was told it', ...BOOK_SECTIONS.slice(1, -2))
const BY_SCRIPT = nothingOf('judged by plan and cards', 'world', 'organizations', 'threads')

const UNASKED = 'no page asks for it'
const NEW_BOOK = 'begins a book'
const OTHER_BOOK = 'about another book'
const ONE_TEXT = 'about the text that it holds'
const REVIEWED = 'holds the basis that the author has confirmed'

/** A text alone says why a kind is not held to the sections. */
export const UNTOLD: Record<AiTaskKind, Untold | string> = {
  'worldview-entry': SETTING,
  'worldview-enhance': SETTING,
  'character-card': UNASKED,
  'character-enhance': CARD,
  'relation-enhance': CARD,
  'inspiration-pack': IDEAS,
  'plot-thread-detect': ONE_TEXT,
  'workflow-documents': UNASKED,
  'story-deep-audit': { ...WHOLE_BOOK, passages: 'about nobody, unless the author asks' },
  'outline-item': { ...PLAN, passages: 'about nobody yet' },
  'outline-batch': { ...PLAN, passages: 'about nobody yet' },
  'outline-chain': UNASKED,
  'outline-enhance': PLAN,
  'plan-update': ONE_TEXT,
  'project-bootstrap': UNASKED,
  'story-opening': WHOLE_BOOK,
  'story-opening-stage': NEW_BOOK,
  'story-opening-finalize': NEW_BOOK,
  'short-drama-opening': { looks: WHOLE_BOOK.looks },
  'short-drama-opening-stage': NEW_BOOK,
  'short-drama-opening-finalize': NEW_BOOK,
  'spiral-seed': NEW_BOOK,
  'spiral-expand': NEW_BOOK,
  'spiral-validate': NEW_BOOK,
  'chapter-first-draft': {},
  'short-drama-episode-draft': {},
  'chapter-analysis': UNASKED,
  'chapter-summarize': ONE_TEXT,
  'chapter-scene-plan': UNASKED,
  'chapter-memo': {},
  'chapter-audit': BY_MEMO,
  'chapter-repair': BY_MEMO,
  'chapter-session-note': UNASKED,
  'chapter-assistant': {},
  'assistant-intent': UNASKED,
  'assistant-action-proposal': UNASKED,
  'global-assistant': BY_TOOLS,
  'global-assistant-proposal': 'holds the reply that it files',
  'reference-deep-analyze': OTHER_BOOK,
  'reference-deconstruct': OTHER_BOOK,
  'reference-screenplay-deep-analyze': OTHER_BOOK,
  'style-fingerprint-extract': OTHER_BOOK,
  'adaptation-lead-identify': OTHER_BOOK,
  'adaptation-stage-map': OTHER_BOOK,
  'adaptation-plot-cards': OTHER_BOOK,
  'adaptation-character-bible': OTHER_BOOK,
  'adaptation-tone-profile': OTHER_BOOK,
  'reference-style-chunk': OTHER_BOOK,
  'reference-style-analysis': OTHER_BOOK,
  'reference-plot-deconstruct': OTHER_BOOK,
  'market-chapter-deconstruct': OTHER_BOOK,
  'market-novel-deconstruct': OTHER_BOOK,
  'short-drama-audit': BY_SCRIPT,
  'short-drama-repair': BY_SCRIPT,
  'short-drama-review': REVIEWED,
  'short-drama-review-story': REVIEWED,
  'short-drama-review-language': REVIEWED,
  'short-drama-review-filmability': REVIEWED,
  'short-drama-review-diagnostic-conversion': REVIEWED,
  'short-drama-review-creative-proposal': REVIEWED,
  'short-drama-review-global': REVIEWED,
  'short-drama-review-cache-warmup': REVIEWED,
  'short-drama-review-story-contract': REVIEWED,
  'short-drama-review-character-motivation': REVIEWED,
  'short-drama-review-continuity-ledger': REVIEWED,
  'short-drama-review-pattern-emotion-hook': REVIEWED,
  'short-drama-review-filmability-global': REVIEWED,
  'short-drama-review-card-inspiration': REVIEWED,
  'screenplay-create': SCREENPLAY,
  'screenplay-review': { ...SCREENPLAY, ...nothingOf('judged by plan and cards', 'organizations', 'threads') },
  'screenplay-repair': { ...ONE_SCRIPT, ...nothingOf('keeps to the script', 'textBefore', 'fates') },
  'fulltext-character-extract': ONE_TEXT,
  'fulltext-scene-extract': ONE_TEXT,
  'fulltext-prop-extract': ONE_TEXT,
  'character-appearance': LOOK,
  'scene-visual-description': PLACE,
  'short-drama-script-split': {
    ...ONE_SCRIPT,
    ...{ people: 'told by role and temper', looks: 'shown by pictures', fates: 'stand in the script' },
  },
  'short-drama-director-script': { ...ONE_SCRIPT, ties: 'stand in the script' },
  'short-drama-storyboard-emotion': ONE_TEXT,
  'short-drama-fusion-episode': {},
  'short-drama-fusion-reverse': 'derives the opening material from the outlines that it holds',
  'short-drama-fusion-outline-batch': {},
  'short-drama-fusion-script': {},
}
