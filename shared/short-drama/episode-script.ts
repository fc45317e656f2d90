import { sceneOpenings } from '@shared/screenplay/script-line'
import { isScriptFieldLabel } from '@shared/screenplay/speaker'
import { countShortDramaDialogueCharacters, PARENTHETICAL } from '@shared/screenplay/spoken-characters'
import { spokenLines } from '@shared/screenplay/spoken-lines'
import { isForeign } from '@shared/text/language'
import { readUnitTitle } from '@shared/text/unit-titles'
import { classifyScriptLine, type ScriptLineKind } from './script-lines'

/** The lines of an episode by their kind. Title, cast lists and captions are "heading". */
export type EpisodeScript = Record<ScriptLineKind | 'heading', string[]>

/** Captions, rules and notes such as （闪回） or —— 十年后 —— have the shape of no known line, and are right as they are. */
const CAPTION_OR_RULE = /^(?:【[^】]*】|（[^（）]*）|[-—=]{3,}|[-—–]+[^-—–：]+[-—–]+)$/

/** Also without a colon: ——闪回结束——, 黑屏。 */
function headsField(line: string): boolean {
  const [label = ''] = line.split('：')
  return isScriptFieldLabel(label.replace(/^[-—–=]+|[-—–=。]+$/g, ''))
}

const FULL_WIDTH: Record<string, string> = { ':': '：', '(': '（', ')': '）', '▲': '△' }

/** Neither Markdown marks around a line nor the width of its colon make it another kind of line. */
const plainLine = (line: string) =>
  line
    .trim()
    .replace(/^#+\s*/, '')
    .replaceAll('**', '')
    .replace(/[:()▲]/g, (mark) => FULL_WIDTH[mark] ?? mark)

export function readEpisodeScript(text: string): EpisodeScript {
  const script: EpisodeScript = {
    heading: [],
    scene: [],
    'numbered-shot': [],
    action: [],
    dialogue: [],
    'bare-dialogue': [],
    other: [],
  }
  const written = spokenLines(text).map((line) => ({ text: plainLine(line.text) }))
  const openings = new Set(sceneOpenings(written))
  for (const entry of written) {
    const line = entry.text
    if (!line) continue
    const kind = classifyScriptLine(line)
    const isHeading =
      kind === 'scene' || readUnitTitle(line)?.unit === '集' || CAPTION_OR_RULE.test(line) || headsField(line)
    if (openings.has(entry)) script.scene.push(line)
    else script[isHeading ? 'heading' : kind].push(line)
  }
  // English marks neither actions nor how somebody speaks.
  const unmarked = isForeign(text)
    ? ([
        ['other', 'action'],
        ['bare-dialogue', 'dialogue'],
      ] as const)
    : []
  for (const [kind, own] of unmarked) script[own].push(...script[kind].splice(0))
  return script
}

/** What an actor has to say: without speaker, state, stage notes, blanks and punctuation. */
export function countSpokenCharacters(dialogueLine: string): number {
  const withoutNotes = dialogueLine.replace(PARENTHETICAL, '')
  return countShortDramaDialogueCharacters(withoutNotes.slice(withoutNotes.indexOf('：') + 1))
}
