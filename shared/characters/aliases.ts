import { normalizeAssetCandidateName } from '@shared/assets/candidate-name'

export const ALIAS_TAG_PREFIX = '别名：'

const ALIAS_TAG = /^[别別]名[:：](.+)/

export const isAliasTag = (label: string) => ALIAS_TAG.test(label)

/** A character's other names stand in its tags. */
export const aliasesInTags = (tags: readonly { label: string }[] = []): string[] =>
  tags.flatMap(({ label }) => ALIAS_TAG.exec(label)?.[1]?.trim() || [])

const KIN =
  '爹爹?|爸爸?|娘亲?|妈妈?|爷爷|奶奶|父亲|母亲|哥哥?|兄长?|弟弟?|姐姐?|妹妹?|叔叔?|伯伯?|舅舅?|姑姑|(?<=老)[大二三四五六七八九幺]'
const RELATIVES =
  '外?祖[父母]|姥爷|[表堂嫡庶](?:哥哥?|兄|弟弟?|姐姐?|妹妹?)|[岳伯叔舅姑姨养继生][父母]|[姑舅姨后]妈|[姑姨]丈|姨娘|[姑舅姨]'
const HOUSEHOLD =
  '阿[爹娘爷婆公姨姐兄嫂]|[姐妹]夫|弟[妹媳]|老[公婆]|丈夫|妻子|媳妇|儿子|女儿|侄[儿子女]|外甥女?|孙[儿女]'
const SCHOOL = '师[父傅尊祖娘伯叔兄弟姐妹]|徒[儿弟]|义[父兄弟子]|贤[弟妹侄]'
const RANK = '掌门|教主|帮主|盟主|庄主|宗主|门主|堂主|长老|陛下|皇上|殿下|王爷|大人|将军'
const COURTESY = '老?爷|少爷|少主|公子|小姐|姑娘|夫人|娘子|相公|大侠|女侠|前辈|道长|大师|老板'
const HOUSE = '侯爷|国公爷?|伯爷|世子|东家|管家|掌柜的?|店家|伙计|小二|嬷嬷|公公|婆婆|姥姥|外[公婆]|嫂[子嫂]?|婶[子婶]?'
const GUARD = '捕[头快]|镖头|统领|都尉|校尉'
const FAITH = '真人|道友|仙[子长]|师太|方丈'
const OFFICE = '[总副]?经理|总裁|老总|总监|主[任管]|[组队班局处科所厂院校部]长|秘书|助理|司机'
const PROFESSION = '教授|教练|导演|老师|医生|大夫|律师|警官|法官|同学|先生|女士|太太'
const COURT =
  '皇[帝上后子孙兄弟姐妹叔姑嫂]|皇祖[父母]|父[皇王]|母[后妃]|太[子后妃监医傅]|[贵王]妃|娘娘|[公郡]主|国师|[丞宰]相|尚书|侍郎|御史'
const MAGISTRATE = '县[令尉丞]|知[县府州]|太守|刺史|巡抚|总督|师爷'
const CHIEF = '[家城寨峰谷岛阁宫殿]主|族长|老祖宗?|当家的?|圣[女子]'
const ON_DUTY = '管事|教头|法医|护士|警察|记者|保安|保姆'
const TITLES = [
  KIN,
  RELATIVES,
  HOUSEHOLD,
  SCHOOL,
  RANK,
  COURTESY,
  HOUSE,
  GUARD,
  FAITH,
  OFFICE,
  PROFESSION,
  COURT,
  MAGISTRATE,
  CHIEF,
  ON_DUTY,
]
const FORM_OF_ADDRESS = new RegExp(`^[老大二三四五六七八九十小]?(?:${TITLES.join('|')})$`)

/** Whom “二弟” or “师父” means depends on who says it: that two people are called so is no sign that they are one. */
export const isFormOfAddress = (name: string) => FORM_OF_ADDRESS.test(normalizeAssetCandidateName(name))

/** Those that tell who is meant. A form of address counts only as somebody's own name. */
export const tellingAliases = (aliases: readonly string[] = []): string[] =>
  aliases.filter((alias) => !isFormOfAddress(alias))
