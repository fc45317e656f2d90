import { DEFAULT_VOICE_SAMPLE, voiceSampleLine } from '@shared/characters/voice-profile'
import { writtenText } from '@shared/stand-ins/texts'
import { trimmedText } from '@shared/values'

export const trimVoiceSample = (text: string) => voiceSampleLine(trimmedText(text, 200)) || DEFAULT_VOICE_SAMPLE

export function buildManagedCharacterVoicePrompt(name: string, role: string, voiceDescription: string, sample: string) {
  const sampleText = trimVoiceSample(sample)
  const setting = [writtenText(trimmedText(role, 300)), trimmedText(voiceDescription, 1500)].filter(Boolean).join('；')
  const prompt = [
    '任务：生成单一角色的干净对白参考音频。',
    '音频中只保留一个人的声音，不要背景音乐、环境音效、旁白或混响。',
    `角色：${trimmedText(name, 200) || '角色'}。`,
    setting ? `声音设定（严格遵循）：${setting}。` : '声音设定：根据角色身份设计自然、有辨识度且可长期复用的音色。',
    '演绎要求：保持音色稳定，发音自然，情绪和语气符合角色设定。',
    `台词（只说引号内的内容）：“${sampleText}”`,
  ].join('\n')
  return { sampleText, prompt }
}
