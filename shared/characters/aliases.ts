import { normalizeAssetCandidateName } from '@shared/assets/candidate-name'

export const ALIAS_TAG_PREFIX = '别名：'

const ALIAS_TAG = /^[别別]名[:：](.+)/

/** A character's other names stand in its tags. */
export const aliasesInTags = (tags: readonly { label: string }[] = []): string[] =>
  tags.flatMap(({ label }) => ALIAS_TAG.exec(label)?.[1]?.trim() || [])

const KIN = '爹爹?|爸爸?|娘亲?|妈妈?|爷爷|奶奶|父亲|母亲|哥哥?|兄长?|弟弟?|姐姐?|妹妹?|叔叔?|伯伯?|舅舅?|姑姑'
const SCHOOL = '师[父傅尊祖娘伯叔兄弟姐妹]|徒[儿弟]|义[父兄弟子]|贤[弟妹侄]'
const RANK = '掌门|教主|帮主|盟主|庄主|宗主|门主|堂主|长老|陛下|皇上|殿下|王爷|大人|将军'
const COURTESY = '老爷|少爷|少主|公子|小姐|姑娘|夫人|娘子|相公|大侠|女侠|前辈|道长|大师|老板'
const FORM_OF_ADDRESS = new RegExp(`^[老大二三四五六七八九十小]?(?:${KIN}|${SCHOOL}|${RANK}|${COURTESY})$`)

/** Whom “二弟” or “师父” means depends on who says it: that two people are called so is no sign that they are one. */
export const isFormOfAddress = (name: string) => FORM_OF_ADDRESS.test(normalizeAssetCandidateName(name))

/** Those that tell who is meant. A form of address counts only as somebody's own name. */
export const tellingAliases = (aliases: readonly string[] = []): string[] =>
  aliases.filter((alias) => !isFormOfAddress(alias))
