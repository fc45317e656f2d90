// Two mentions are one object only when the text proves it; in doubt they stay apart for the user to merge.

import type { EvidenceSnippet } from '@shared/scenes/types'
import { withoutWhitespace } from '@shared/text/plain-text'
import { toSimplified } from '@shared/text/script'
import { cachedFor } from '@shared/values'
import { isSpecificPropName, type NamedProp, normalizePropName, propLabels } from './labels'
import type { ExtractedProp, PropIdentityEntry } from './types'

interface PropMention extends NamedProp {
  type?: string
  description: string
  evidence?: readonly EvidenceSnippet[]
}

interface ReviewedProp extends PropMention {
  existingPropId?: string
}

const MIN_TELLING_SENTENCE_LENGTH = 14
const SENTENCE = /[^。！？!?\n]+[。！？!?]?/g
const REPLICA = /仿品|赝品|假货|复制品/
const isReplica = (description: string) => REPLICA.test(toSimplified(description))
const DECLARED_DIFFERENT = /不是同一|并非同一|不同实物|一真一假/
// These two are tested on the text that stands before a label.
const ANOTHER_ONE = /(?:另[一有取买备]|又一|不是|并非)[^，。；！？!?\r\n]{0,8}$/
const THE_SAME_ONE = /(?:同一|原来那|先前那|之前那)[枚件只个把本张封支块条瓶]{0,2}$/

function followsPhrase(text: string, label: string, phrase: RegExp): boolean {
  if (!label) return false
  for (let at = text.indexOf(label); at >= 0; at = text.indexOf(label, at + 1)) {
    if (phrase.test(text.slice(0, at))) return true
  }
  return false
}

function sharesSentence(snippet: string, other: string, key: string): boolean {
  return (snippet.match(SENTENCE) ?? []).some(
    (sentence) =>
      /[。！？!?]$/.test(sentence) &&
      sentence.length >= MIN_TELLING_SENTENCE_LENGTH &&
      sentence.includes(key) &&
      other.includes(sentence),
  )
}

/** True when both cite the same passage about this prop. */
export function samePropMention(item: PropMention, entry: PropMention): boolean {
  const key = normalizePropName(item.name)
  const describedAlike = normalizePropName(item.description) === normalizePropName(entry.description)
  const isSamePassage = (a: string, b: string) => {
    // A passage that names the object twice may be about two of them.
    if (!describedAlike && [a, b].some((snippet) => snippet.split(key).length > 2)) return false
    return (a === b && a.includes(key)) || sharesSentence(a, b, key) || sharesSentence(b, a, key)
  }
  return (item.evidence ?? []).some((own) =>
    entry.evidence?.some(
      (known) =>
        own.chapterTitle === known.chapterTitle &&
        isSamePassage(normalizePropName(own.snippet), normalizePropName(known.snippet)),
    ),
  )
}

/** True when the mention itself says that it is another object of that name. */
export function distinctPropMention(mention: PropMention): boolean {
  if (DECLARED_DIFFERENT.test(toSimplified(mention.description))) return true
  const texts = [mention.name, mention.description, ...(mention.evidence ?? []).map(({ snippet }) => snippet)]
  const text = toSimplified(texts.join('\n'))
  return propLabels(mention).some((label) => followsPhrase(text, label, ANOTHER_ONE))
}

function hasLabel(entry: NamedProp, label: string): boolean {
  return [entry.name, ...(entry.aliases ?? [])].some((name) => normalizePropName(name) === label)
}

export function findTextPropIdentity(
  item: PropMention,
  known: readonly PropIdentityEntry[],
  ambiguousNames: ReadonlySet<string>,
): PropIdentityEntry | undefined {
  const key = normalizePropName(item.name)
  if (ambiguousNames.has(key)) return undefined
  const exact = known.filter((entry) => hasLabel(entry, key))
  const sameKind = exact.filter(({ description }) => isReplica(description) === isReplica(item.description))
  const samePassage = sameKind.filter((entry) => samePropMention(item, entry))
  if (samePassage.length === 1) return samePassage[0]

  const [entry] = sameKind
  if (exact.length !== 1 || !entry || distinctPropMention(item) || distinctPropMention(entry)) return undefined
  const isContinued = item.evidence?.some(({ snippet }) => followsPhrase(normalizePropName(snippet), key, THE_SAME_ONE))
  return isSpecificPropName(item.name, item.type) || isContinued ? entry : undefined
}

/** The names that items of one step share while describing different things. */
function ambiguousNamesOf(items: readonly ExtractedProp[]): Set<string> {
  const descriptions = new Map<string, string>()
  const ambiguous = new Set<string>()
  for (const item of items) {
    const key = normalizePropName(item.name)
    const description = normalizePropName(item.description)
    if ((descriptions.get(key) ?? description) !== description) ambiguous.add(key)
    descriptions.set(key, description)
  }
  return ambiguous
}

/** Gives each prop of one extraction step the id of the known object that it is proven to be, or a fresh one. */
export function assignPropIdentities(
  items: readonly ExtractedProp[],
  catalog: readonly PropIdentityEntry[],
  chunkText: string,
  allocate: (index: number) => string,
  deduplicateText = false,
): ExtractedProp[] {
  const known = [...catalog]
  const ambiguousNames = ambiguousNamesOf(items)
  const compactChunk = withoutWhitespace(chunkText)

  return items.map((item, index) => {
    const { matchedPropId, identityEvidence = '', canonicalNameEvidence = '', existingPropId: _claimed, ...prop } = item
    const quote = withoutWhitespace(identityEvidence)
    const proven = quote && compactChunk.includes(quote) ? known.find(({ id }) => id === matchedPropId) : undefined
    const match = proven ?? (deduplicateText ? findTextPropIdentity(item, known, ambiguousNames) : undefined)
    const identityId = match?.id ?? allocate(index)
    const { name, aliases, type, description, evidence } = item
    if (!match) known.push({ id: identityId, name, aliases, type, description, evidence })

    const isIndependent = deduplicateText && !match && catalog.some((entry) => hasLabel(entry, normalizePropName(name)))
    const provesName =
      canonicalNameEvidence && chunkText.includes(canonicalNameEvidence) && canonicalNameEvidence.includes(name)
    return {
      ...prop,
      identityId,
      ...(match?.existingPropId && { existingPropId: match.existingPropId }),
      ...(proven && { identityEvidence }),
      ...(proven && provesName && { canonicalNameEvidence }),
      ...(isIndependent && { independentProp: true }),
    }
  })
}

/** A long novel compares hundreds of candidates with thousands of props. */
const comparedForm = cachedFor((prop: NamedProp) => ({ key: normalizePropName(prop.name), labels: propLabels(prop) }))

/** For the review: the entry to preselect as merge target, and all that share a label with the candidate. */
export function findPropIdentityMatches(
  candidate: ReviewedProp,
  entries: readonly (ReviewedProp & { id: string; type?: string })[],
): { targetId?: string; possibleIds: string[] } {
  const labels = new Set(propLabels(candidate))
  const possibleIds = entries
    .filter((entry) => comparedForm(entry).labels.some((label) => labels.has(label)))
    .map(({ id }) => id)
  const proven = entries.find(({ existingPropId }) => existingPropId && existingPropId === candidate.existingPropId)
  if (proven) return { targetId: proven.id, possibleIds }

  const key = normalizePropName(candidate.name)
  const namesakes = entries.filter((entry) => comparedForm(entry).key === key)
  // The text goes on using the name that a prop had before its author renamed it.
  const bearers = namesakes.length ? namesakes : entries.filter((entry) => comparedForm(entry).labels.includes(key))
  const [bearer, another] = bearers
  const isUnmistakable = bearer && !another && isSpecificPropName(candidate.name, bearer.type)
  if (isUnmistakable) return { targetId: bearer.id, possibleIds }
  // Any 手机 may be another one, but not where both were read from the same line.
  const [sameMention, rival] = bearers.filter((entry) => samePropMention(candidate, entry))
  return { targetId: rival ? undefined : sameMention?.id, possibleIds }
}
