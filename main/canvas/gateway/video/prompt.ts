import { uniqueBy } from '@shared/values'
import type { ManagedSeedanceUploadPlan } from './upload-plan'

/** The line whose models read references in the prompt, and only in its own notation. */
const MARKING_LINE = 'tarnel'
const CHINESE_MARKS = { 图片: 'image', 视频: 'video', 音频: 'audio' }

export function normalizeManagedSeedancePrompt(prompt: string, line: string): string {
  if (line !== MARKING_LINE) return prompt.trim()
  return Object.entries(CHINESE_MARKS).reduce(
    (text, [chinese, english]) =>
      text.replace(new RegExp(`@${chinese}[ \\t\\u3000]*([1-9]\\d*)`, 'g'), `@${english}$1`),
    prompt.trim(),
  )
}

/** In every notation that authors and models use, such as "@image2", "[image 2]" and "<<<image_2>>>". */
const referenceTo = (kind: 'image' | 'audio', number: number) =>
  new RegExp(`(?:@|[[{]\\s*|<<<\\s*)${kind}[ \\t_]*${number}(?!\\d)(?:\\s*(?:[\\]}]|>>>))?`, 'gi')

/** Puts the voice of each character behind the character's picture, and nowhere else. */
export function injectManagedSeedanceCharacterVoicePromptReferences(
  prompt: string,
  line: string,
  { entries, bindings }: ManagedSeedanceUploadPlan,
): string {
  const text = prompt.trim()
  if (line !== MARKING_LINE || !text) return text
  const pairs = bindings.flatMap(({ imageIndex, audioIndex }) => {
    const image = entries[imageIndex]
    const audio = audioIndex === undefined ? undefined : entries[audioIndex]
    return image?.kind === 'image' && audio?.kind === 'audio'
      ? [{ image: image.kindIndex, audio: audio.kindIndex }]
      : []
  })
  const applicable = uniqueBy(pairs, ({ image, audio }) => `${image} ${audio}`).filter(({ image }) =>
    referenceTo('image', image).test(text),
  )
  if (!applicable.length) return text
  const withoutVoices = applicable
    .reduce((result, { audio }) => result.replace(referenceTo('audio', audio), ''), text)
    .replace(/(?<![ \t])[ \t]+(?=[，。；：！？,.;:!?])/g, '')
    .replace(/[ \t]{2,}/g, ' ')
    .trim()
  return applicable.reduce(
    (result, { image, audio }) => result.replace(referenceTo('image', image), (mark) => `${mark} @audio${audio}`),
    withoutVoices,
  )
}
