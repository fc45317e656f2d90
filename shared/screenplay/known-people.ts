// Whom a script itself shows to be somebody: 结尾卡点：门外站着律师 has the form of speech, too.
import type { ScriptLineReading } from '@shared/episodes/types'

/** 林晚（冷笑）：, 林晚（看表：三点）OS： */
const WITH_MANNER = /^[^：:（(]*(?:[（(][^）)]*[）)]\s*)+(?:OS|VO)?\s*[：:]/i

interface KnownPeople {
  /** Those of the 人物 lines. */
  listed: ReadonlySet<string>
  /** Whoever has a manner or a voice behind the name, is heard in an action, or speaks a second time in a scene. */
  proven: ReadonlySet<string>
}

export function peopleKnownIn(readings: readonly ScriptLineReading[]): KnownPeople {
  const listed = new Set<string>()
  const proven = new Set<string>()
  let inScene = new Set<string>()
  for (const { heading, role, body, references } of readings) {
    if (heading) inScene = new Set()
    for (const { kind, name, role: heard, evidence, inferred } of references) {
      if (kind !== 'character') continue
      if (inferred) proven.add(name)
      else if (role !== 'mentioned') listed.add(name)
      else if (body) {
        if (heard === 'voice' || inScene.has(name) || WITH_MANNER.test(evidence)) proven.add(name)
        inScene.add(name)
      }
    }
  }
  return { listed, proven }
}
