// Sample answers of the extraction tasks. They quote the request's own text, since the studio drops what has no proof.
import { sectionsOf } from '@shared/extraction/headings'
import { CHARACTERS_TO_COMPLETE } from '@shared/extraction/tasks/character-prompt'
import { CHUNK_LABEL, PASS_NAMES } from '@shared/extraction/tasks/common'
import { NO_NEW_PROPS, PROP_AUDIT_OPENING } from '@shared/extraction/tasks/prop-prompt'
import { SCENES_TO_COMPLETE } from '@shared/extraction/tasks/scene-prompt'
import type { EvidenceSnippet } from '@shared/scenes/types'
import { asRecord, parseJson, recordList, type UnknownRecord } from '@shared/values'

/**
 * Builds placeholder answers for extraction tasks out of the prompt alone. sampleExtractionAnswer
 * first takes one line of the prompt as a quote, which then serves as evidence for the sample
 * scenes and characters. The prop branch differs: it answers in plain text and names the prop
 * after the first characters of that quote. The other branches return a JSON string with complete
 * set to true, and a coverage-audit pass keeps the list names but empties the lists.
 */
const NOTE = '本地云给出的示例，不是模型的创作，连接模型后即可得到真正的结果。'

/**
 * Cutting the prompt at the chunk label first keeps the instructions above it from being quoted.
 * With no section, title and snippet both become empty strings.
 */
function firstLineOf(prompt: string): EvidenceSnippet {
  const [section] = sectionsOf(prompt.slice(prompt.indexOf(`\n${CHUNK_LABEL}：`)))
  const [snippet = ''] = section?.text.trim().split('\n') ?? []
  return { chapterTitle: section?.title ?? '', snippet: snippet.trim() }
}

/** The list that a profile pass is to complete stands on the line under its label. */
const askedFor = (label: string, prompt: string) => parseJson(prompt.split(`\n${label}：\n`)[1]?.split('\n')[0])

function sampleCharacters(prompt: string, evidence: EvidenceSnippet[]) {
  const asked = askedFor(CHARACTERS_TO_COMPLETE, prompt)
  const entries: UnknownRecord[] = asked ? recordList(asked) : [{ name: '示例人物' }]
  const proof = { evidence, confidence: 0.9 }
  const profile = { role: '示例：主角', description: `【示例】${NOTE}`, tags: ['示例'], importance: 'main', ...proof }
  const appearance = {
    characterName: '示例人物',
    name: '示例形象',
    kind: 'costume',
    stableTraits: '示例：身形清瘦，眉眼沉静。',
    deltaDescription: '示例：换上一身黛青色夜行衣。',
    generationPrompt: '示例：身形清瘦，黛青色窄袖夜行衣，黑色软底靴。',
    ...proof,
  }
  // The entry is spread last, so names and fields from the request win over the sample values. The
  // appearance is added only when a list was given and holds 示例人物, so a first pass that invents
  // this character returns it without an appearance.
  return {
    characters: entries.map((entry) => ({ ...profile, ...entry })),
    appearances: entries.some(({ name }) => asked && name === appearance.characterName) ? [appearance] : [],
  }
}

function sampleScenes(prompt: string, evidence: EvidenceSnippet[]) {
  // The fallback scene names the fallback family as its familyName, so the two strings must stay
  // equal.
  const { scenes, sceneFamilies } = asRecord(
    askedFor(SCENES_TO_COMPLETE, prompt) ?? {
      sceneFamilies: [{ name: '示例地点' }],
      scenes: [{ name: '示例场景', familyName: '示例地点', familyRole: '示例：前厅' }],
    },
  )
  const description = `【示例】${NOTE}`
  const profile = { type: '示例', description, evidence, importance: 'core', confidence: 0.9 }
  return {
    sceneFamilies: recordList(sceneFamilies).map((family) => ({ description, sourceRefs: evidence, ...family })),
    scenes: recordList(scenes).map((scene) => ({ ...profile, ...scene })),
  }
}

export function sampleExtractionAnswer(taskType: string, prompt: string): string {
  const quote = firstLineOf(prompt)
  if (taskType === 'fulltext-prop-extract') {
    // Spreading the string splits it by code points, so a character outside the basic plane is not
    // cut in half.
    const name = [...quote.snippet].slice(0, 4).join('')
    return prompt.includes(PROP_AUDIT_OPENING) ? NO_NEW_PROPS : `道具：${name}\n描述：【示例】${NOTE}`
  }
  const isAudit = prompt.includes(`\n本轮任务：${PASS_NAMES['coverage-audit']}\n`)
  const found = (taskType === 'fulltext-scene-extract' ? sampleScenes : sampleCharacters)(prompt, [quote])
  const lists = Object.entries(found).map(([name, list]) => [name, isAudit ? [] : list])
  return JSON.stringify({ complete: true, ...Object.fromEntries(lists) })
}
