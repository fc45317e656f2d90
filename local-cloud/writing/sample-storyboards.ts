// Sample answers of the storyboard tasks, made from the episode or the units in the prompt.
import { asRecord, finiteNumber, parseJson, recordList, scalarText } from '@shared/values'
import { isSpeech, NOT_A_MODEL, textUnder } from './sample-cards'
import { sampleSplit } from './splits/answers'

/** It replaces the episode's text, so every line of that text stays. */
function directorScript(prompt: string): string {
  // The prompt may append the previous episode under its own marker. The limit of 1 keeps just the
  // piece before that marker, so its text does not enter the result.
  const [script = ''] = textUnder(prompt, '当前集原剧本', '请只输出转化后').split(/\n\n== 上一集.* ==\n/, 1)
  const staged = script
    .split('\n')
    .flatMap((line) => (isSpeech(line) ? ['△ 【示例调度】近景，镜头停在说话的人脸上。', line] : [line]))
  return [...staged, `△ 【示例】${NOT_A_MODEL}只在台词前加上了示例调度。`].join('\n')
}

function emotions(prompt: string): string {
  // Reads a JSON list that stands on the same line as its label.
  const listAfter = (label: string) => recordList(parseJson(new RegExp(`^${label}：(.+)$`, 'm').exec(prompt)?.[1]))
  const catalog = listAfter('目录')
  const analyses = listAfter('生产单元').map((unit, index) => {
    // Emotions are dealt out in turn: with three in the catalog, the fourth unit gets the first
    // one again. The id and label come from the prompt's catalog, so the answer does not make up
    // its own.
    const emotion = asRecord(catalog[index % catalog.length])
    return {
      unitId: scalarText(unit.unitId ?? unit.id),
      primaryEmotionId: emotion.id,
      primaryEmotionLabel: emotion.label,
      intensity: 'L2',
      dominantTrack: 'gaze',
      durationSec: finiteNumber(unit.durationSec) || null,
      transitions: [],
      evidence: [],
      confidence: 0,
      whiteLanguageDirective: `【示例】停下手里的动作，抬眼看向对方。${NOT_A_MODEL}`,
      forbiddenItems: [],
    }
  })
  return JSON.stringify({ schemaVersion: 1, analyses })
}

export const STORYBOARD_SAMPLES: Record<string, (prompt: string) => string> = {
  'short-drama-director-script': directorScript,
  'short-drama-storyboard-emotion': emotions,
  'short-drama-script-split': sampleSplit,
}
