import { toSimplified } from '@shared/text/script'
import { isBorneByMany, withoutNote } from './found-names'

const DOUBLE_SURNAME =
  '欧阳|太史|端木|上官|司马|东方|独孤|南宫|万俟|闻人|夏侯|诸葛|尉迟|公羊|赫连|澹台|皇甫|宗政|濮阳|公冶|太叔|申屠|公孙|慕容|仲孙|钟离|长孙|宇文|司徒|鲜于|司空|闾丘|令狐|百里|呼延|东郭|南门|西门|北冥|轩辕|拓跋|纳兰|完颜|耶律|第五'
/** Behind it stand two characters. 小狐狸, 老管家 and 白衣人 bear no surname. */
const FULL_NAME = new RegExp(
  `^(?:${DOUBLE_SURNAME}|(?!${DOUBLE_SURNAME}|[老大小阿店某]|.[衣袍面][人客女男])\\p{Script=Han})(\\p{Script=Han}{2})$`,
  'u',
)

/** What somebody does or is to others: another ship has another 船长 than 江船长. */
const CALLING =
  /^(?:[村镇乡县市区店船机会社行营连团排舰]长|[铁木石瓦]匠|裁缝|屠[户夫]|猎户|货郎|郎中|秀才|举人|书生|和尚|道[士姑]|尼姑|天师|媒婆|寡妇|会计|支书|主播|司令|参谋|天子|前[夫妻])$/

/** 云深 of 楚云深, but neither 晚 of 林晚 nor 经理 of 李经理: blank where the given name alone names nobody. */
export function givenNameOf(name: string): string {
  const given = FULL_NAME.exec(toSimplified(withoutNote(name.trim())))?.[1] ?? ''
  return isBorneByMany(given) || CALLING.test(given) ? '' : given
}
