// What the agents of a job answer without a model: in test mode, and as the samples of the local cloud.
import { formatCharacterDossier } from '../characters/dossier'
import { asList, asRecord, asText, parseJson, recordList, type UnknownRecord } from '../values'

interface ScriptedCall {
  name: 'spawn_subagent' | 'submit_unit'
  arguments: UnknownRecord
}

/** Every name and text begins with it, so that nobody takes them for findings. */
type Mark = '测试' | '示例'

function readingCard({ chapterId, segments }: UnknownRecord, mark: Mark) {
  // The first segment with visible text backs all three observations. Without one, the lists stay
  // empty but the card still names its chapter.
  const source = recordList(segments).find(({ text }) => asText(text).trim())
  const observe = (noun: string, more = {}) =>
    source
      ? [
          {
            name: mark + noun,
            aliases: [],
            description: asText(source.text).slice(0, 120),
            sources: [source.id],
            ...more,
          },
        ]
      : []
  return {
    chapterId,
    summary: `${mark}摘要`,
    characters: observe('人物', { form: 'human', assetKind: 'individual' }),
    scenes: observe('场景'),
    props: observe('道具'),
  }
}

function assetCards(topic: string, material: UnknownRecord, mark: Mark) {
  // Evidence without a quote is set aside, so a card never cites an empty passage.
  const quoted = recordList(material.sourceEvidence).filter(({ quote }) => quote)
  return recordList(material.registry).map(({ id, name, aliases }, index) => {
    // An entry without a quote of its own borrows the first one there is; only when there are no
    // quotes at all does a card go without evidence.
    const source = quoted.find(({ registryEntryId }) => registryEntryId === id) ?? quoted[0]
    const texts =
      topic === 'characters'
        ? {
            description: formatCharacterDossier({ description: `${name}是${mark}样本人物。` }),
            role: `${mark}角色`,
            tags: [mark],
            importance: 'main',
          }
        : {
            description: `${mark}入口生成的档案。`,
            type: mark + (topic === 'scenes' ? '场景' : '道具'),
            importance: 'core',
          }
    const evidence = source ? [source] : []
    // The id is the position within one answer, such as faux_scenes_0, so equal positions in two
    // answers give equal ids.
    return {
      topic,
      id: `faux_${topic}_${index}`,
      registryEntryId: id,
      name,
      aliases: asList(aliases),
      ...texts,
      evidence,
    }
  })
}

function submissionOf(unitId: string, material: UnknownRecord, mark: Mark): UnknownRecord | undefined {
  // "assets:scenes" gives the kind `assets` and the topic `scenes`. A chunk answers with its full
  // unit id.
  const [kind, topic = ''] = unitId.split(':')
  if (kind === 'chunk') {
    const cards = recordList(material.chapters).map((chapter) => readingCard(chapter, mark))
    return { kind: 'reading-batch', data: { chunkId: unitId, cards } }
  }
  if (kind === 'registry') return { kind, decisions: [] }
  if (kind === 'assets') return { kind, topic, cards: assetCards(topic, material, mark) }
  // Any other kind of unit gets no scripted answer, and the caller receives undefined.
  return kind === 'review' ? { kind, topic, issues: [] } : undefined
}

/** Tells the agent and its unit from the system prompt. Nothing when it is none of a decomposition job. */
export function scriptedCall(systemPrompt: string, task: string, mark: Mark): ScriptedCall | undefined {
  // The wording of the system prompts is what this relies on; rewording them there means changing
  // the patterns here.
  if (systemPrompt.includes('资产拆解主控')) {
    // Matches compact JSON only: a space after the colon would hide the unit.
    const tasks = [...task.matchAll(/"unitId":"([^"]+)"/g)].map(([, unitId]) => ({ unitId }))
    return { name: 'spawn_subagent', arguments: { tasks } }
  }
  // The id ends at a space or a full-width semicolon. Without a match the empty id leads to no
  // answer.
  const unitId = /单元 ([^\s；]+)/.exec(systemPrompt)?.[1] ?? ''
  const submission = submissionOf(unitId, asRecord(asRecord(parseJson(task)).evidence), mark)
  return submission && { name: 'submit_unit', arguments: { submission } }
}
