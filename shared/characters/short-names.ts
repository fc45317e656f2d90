// What texts call somebody whose card has the whole name: 云深 for 楚云深, 艾米 for 艾米·约翰逊, 健一 for 佐藤健一.
import { toSimplified } from '@shared/text/script'
import { isBorneByMany, withoutNote } from './found-names'

const DOUBLE_SURNAME =
  '欧阳|太史|端木|上官|司马|东方|独孤|南宫|万俟|闻人|夏侯|诸葛|尉迟|公羊|赫连|澹台|皇甫|宗政|濮阳|公冶|太叔|申屠|公孙|慕容|仲孙|钟离|长孙|宇文|司徒|鲜于|司空|闾丘|令狐|百里|呼延|东郭|南门|西门|北冥|轩辕|拓跋|纳兰|完颜|耶律|第五'
/** Behind it stand two characters. 小狐狸, 老管家 and 白衣人 bear no surname. */
const FULL_NAME = new RegExp(
  `^(?:${DOUBLE_SURNAME}|(?!${DOUBLE_SURNAME}|[老大小阿店某]|.[衣袍面][人客女男])\\p{Script=Han})(\\p{Script=Han}{2})$`,
  'u',
)

const SURNAME =
  /^[赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔曹严华金魏陶姜戚谢邹喻柏窦章苏潘葛范彭郎鲁韦马苗凤方俞任袁柳鲍史唐费廉岑薛雷贺倪汤滕殷罗毕郝邬安常于傅齐康伍余顾孟黄穆萧尹姚邵汪祁毛狄臧戴宋庞熊纪舒屈项祝董梁杜阮蓝闵席季贾路娄江童颜郭梅盛林钟徐邱骆高夏蔡田樊胡凌霍虞万柯卢莫房解应宗丁邓洪包左石崔龚程邢裴陆荣翁荀甄曲封储靳段富焦侯全班仇宫宁甘武符刘景詹龙叶司黎薄白蒲卓蔺池乔闻党翟谭姬申冉桑牛燕尚温庄晏柴瞿阎慕连习艾容向古易廖耿匡国寇广欧蔚越师巩聂晁敖冷辛简饶曾关相查红游权盖益公肖迟楚岳秋仲伊佟商墨谷单阴辜褚年战应闫覃丛芮阿小老大]/
/** Neither 清风 nor 一剑, who may be somebody, but 林晚 and 小翠. */
export const beginsLikeName = (name: string): boolean => SURNAME.test(toSimplified(name))

/** Without those that Chinese texts are full of: for the sake of 金子, somebody called 金子轩 would stand in every purse. */
const JAPANESE_SURNAME = [
  '佐藤|佐佐木|佐野|佐伯|铃木|田[中村边代]|伊[藤达东]|渡[边辺部]|加藤|吉[田川冈村泽野]|阿部|[前冈池饭增柴藤成]田|长谷川|长[岛濑井野]|藤[原井本野堂崎]',
  '[后近远工安斋斎须]藤|坂[本田井东]|福[田岛井原]|西园寺|西[村田川野尾宫]|冈[本崎部]|三[浦宅井轮岛]|中[村野川岛田泽条]|山[本田口崎下村内中岸]',
  '高[桥木田野岛仓坂杉]|松[本田井尾冈岛村浦永下]|竹[内中田下]|小野寺|小[林川岛野泉池]|和田|石[川井田原黑塚崎]|森[田山川本冈下]|上[田野原杉条]|柴崎',
  '酒井|工藤|横[山田沟]|宫[崎本泽田下城野园水]|内[田山藤海]|谷[口川崎]|丸[山尾]|今[井村西泉]|河[野合村原]|村[上田松井濑]|武[田藤井]|杉[山本浦田原]',
  '菅[原野]|大久保|大[塚谷岛桥友]|千[叶反]|久保田?|岩[崎田濑本]|樱[井木庭]|野[口村田崎上泽]|木[村下内]|菊[地池]|新[井田垣海]|滨[田崎]|市川|古[贺田]',
  '水[野岛原树]|岛[田崎村]|北[村川岛野条原]|川[口崎上村岛端]|平[田井塚]|清水|本[田间多]|泽[田村井]|樋口|五十岚|荒[木井川]|黑[田木崎泽川岩]|白[石川井]',
  '浅[野井田仓]|秋[元田]|早[川坂]|夏目|神[崎谷田宫乐]|堀[北内江口]|片[山桐冈]|星野|服部|绫小路|绫[濑波]|朝[仓比]|天[野海]|相[泽川叶]|结城|桐[谷生山]',
  '雪之下|桥本|青[木山柳]|若[林松]|井上|原田|尾[崎田形]|宇[野佐都]|织田|德川|明智|真田|九条|有栖川|伊集院',
].join('|')
/** Both parts of a Japanese name are in use: 佐藤 and 健一. */
const JAPANESE_NAME = new RegExp(
  `^(${JAPANESE_SURNAME})((?!老)[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}ー々]{1,4})$`,
  'u',
)

/** What stands between the parts of a foreign name. */
const BETWEEN_PARTS = /[\s.·•・‧∙⋅]+/
/** The characters that foreign names are written with: 约翰逊 has only these, 前世 and 婚纱 have others. */
const TRANSLITERATED =
  /^[阿埃艾爱安昂奥巴芭白班邦保鲍贝本比彼宾波伯博布查茨达戴丹道德登邓迪蒂蒙丁杜多朵厄恩尔法凡范菲费芬丰冯佛弗夫福妇富盖甘冈戈格葛根贡古瓜圭哈海汉翰豪赫黑亨洪胡华怀惠霍基姬吉加嘉贾简杰捷金津卡凯坎康考珂柯科克肯孔库夸奎昆拉莱兰朗劳勒雷蕾黎里理丽利莉莲良列琳林留龙隆卢鲁露伦罗萝洛吕略马玛迈麦曼芒毛梅门孟米蜜密敏明缪莫默姆木穆纳娜南瑙内嫩尼妮涅宁牛纽农努诺欧帕派潘庞培佩彭皮珀平泼蓬普齐奇契恰钱强乔切琴丘屈让热仁日荣茹儒瑞若撒萨塞赛桑瑟森沙莎珊山尚绍舍申圣施诗什史士舒斯丝松苏孙索梭塔泰坦汤唐陶特滕提缇廷通图托娃瓦万旺威韦维薇魏温文翁沃乌武伍西希锡茜夏香肖歇谢辛欣兴休许雪逊雅亚延扬耶叶伊依因茵英尤雨约赞泽扎詹珍芝治朱茱兹佐-]{2,}$/
const LATIN = /^(?:(?!\p{Script=Han})[\p{L}\p{M}'’-]){2,}$/u
/** Titles, and words of names that stand in any English text. */
const NO_NAME =
  /^(?:mrs?|ms|miss|dr|prof|sir|madam|lord|lady|king|queen|prince|princess|captain|old|young|little|big|jr|sr|i{2,3}|iv|the|of|and|in|von|van|der|den|de|di|da|du|la|le|el|al|will|may)$/i

/** What somebody does or is to others: another ship has another 船长 than 江船长. */
const CALLING =
  /^(?:[村镇乡县市区店船机会社行营连团排舰]长|[铁木石瓦]匠|裁缝|屠[户夫]|猎户|货郎|郎中|秀才|举人|书生|和尚|道[士姑]|尼姑|天师|媒婆|寡妇|会计|支书|主播|司令|参谋|天子|前[夫妻])$/

const mayName = (part: string) => !isBorneByMany(part) && !CALLING.test(part)

/** 云深 of 楚云深, but neither 晚 of 林晚 nor 经理 of 李经理: blank where the given name alone names nobody. */
export function givenNameOf(name: string): string {
  const bare = withoutNote(name.trim())
  const given = FULL_NAME.exec(toSimplified(bare))?.[1]
  return given && mayName(given) ? bare.slice(-given.length) : ''
}

/** 艾米 and 约翰逊, Emily and Carter, 佐藤 and 健一. A single character names nobody. */
export function foreignPartsOf(name: string): string[] {
  const parts = toSimplified(withoutNote(name.trim()).normalize('NFKC')).split(BETWEEN_PARTS)
  const [, surname = '', given = ''] = JAPANESE_NAME.exec(parts.join('')) ?? []
  if (surname) return mayName(given) ? [surname, given].filter(({ length }) => length > 1) : []
  const isOfAnother = parts.some((part) => /['’]s$/i.test(part))
  if (parts.length < 2 || isOfAnother) return []
  return parts.filter((part) => (LATIN.test(part) ? !NO_NAME.test(part) : TRANSLITERATED.test(part)) && mayName(part))
}

/** All that a text may call him for short, where nobody else is called so. */
export const shortNamesOf = (name: string): string[] =>
  [givenNameOf(name), ...foreignPartsOf(name)].filter((short) => short !== '')
