/*
 * Chooses the Chinese texts that accompany the drawing of a character, for the editor and for a
 * batch. Both look up one table by asset kind and visual form, and the editor has a separate
 * wording for pure mode, which skips the table.
 */
import { type CharacterSubject, visualFormOf } from '@shared/characters/image-prompt'

const CONFIRM_NEXT = '候选已生成；选定封面后请显式确认为基础形象'

// `candidate` is what the editor makes, `asset` what a batch makes.
const WORDING = {
  individual: {
    human: {
      label: 'AI 生成基础形象候选',
      candidate: '首次出场三视图基础形象',
      asset: '首次出场三视图人物',
      success: `首次出场三视图${CONFIRM_NEXT}`,
    },
    'non-human': {
      label: 'AI 生成非人基础形象候选',
      candidate: '首次出场非人形态三视图',
      asset: '首次出场非人形态三视图',
      success: `非人形态三视图${CONFIRM_NEXT}`,
    },
  },
  crowd: {
    human: {
      label: 'AI 生成人群群像资产',
      candidate: '多人正面全身群像',
      asset: '多人正面全身群像',
      success: '人群群像资产已生成并保存在人物资产中',
    },
    'non-human': {
      label: 'AI 生成非人群体资产',
      candidate: '非人群体正面全身群像',
      asset: '非人群体正面全身群像',
      success: '非人群体资产已生成并保存在人物资产中',
    },
  },
}

/**
 * Both keys must exist in the table, so a new asset kind or visual form needs its texts there
 * first.
 */
const wordingOf = (subject: CharacterSubject) => WORDING[subject.assetKind][visualFormOf(subject)]
/**
 * A name of only spaces is replaced too, so the sentence does not show a gap.
 */
const nameOf = ({ name }: CharacterSubject) => name.trim() || '当前角色'

export function editorWording(subject: CharacterSubject, isPure: boolean) {
  if (isPure) {
    const description = `正在依据 ${nameOf(subject)} 的外型描写生成图片候选`
    return { label: 'AI 生成角色图片候选', description, success: `角色图片${CONFIRM_NEXT}` }
  }
  const { label, candidate, success } = wordingOf(subject)
  return { label, description: `正在为 ${nameOf(subject)} 生成${candidate}候选`, success }
}

/**
 * The label is the same for all subjects; only the description names the kind of picture.
 */
export function batchWording(subject: CharacterSubject) {
  return { label: 'AI 生成角色图', description: `正在为 ${nameOf(subject)} 生成${wordingOf(subject).asset}资产` }
}
