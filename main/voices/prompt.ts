import { CHARACTER_VOICE_SAMPLE_MAX_CHARACTERS, DEFAULT_VOICE_SAMPLE } from '@shared/characters/voice-profile'
import { trimmedText } from '@shared/values'

export function trimVoiceSample(text: string): string {
  const characters = [...trimmedText(text, 200).replace(/^[，。！？!?；;：:、\s]+/, '')]
  const line = characters
    .slice(0, CHARACTER_VOICE_SAMPLE_MAX_CHARACTERS - 1)
    .join('')
    .replace(/[，、；;：:\s]+$/, '')
  if (!line) return DEFAULT_VOICE_SAMPLE
  return /[。！？!?…]$/.test(line) ? line : `${line}。`
}

export function buildManagedCharacterVoicePrompt(name: string, role: string, voiceDescription: string, sample: string) {
  const sampleText = trimVoiceSample(sample)
  const setting = [trimmedText(role, 300), trimmedText(voiceDescription, 1500)].filter(Boolean).join('；')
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
