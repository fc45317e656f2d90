// The gallery of character templates. Its pictures are sketches (scripts/draw-templates.ts), not results of the prompts.

export const CATEGORIES = [
  { value: 'lead', label: '主角' },
  { value: 'supporting', label: '配角与反派' },
  { value: 'creature', label: '灵兽与异类' },
] as const

export const GENDER_LABELS = { female: '女', male: '男', none: '无性别' } as const

export const THEME_LABELS = {
  xianxia: '仙侠',
  wuxia: '武侠',
  palace: '古言',
  urban: '都市',
  period: '年代',
} as const

export type CharacterTemplateCategory = (typeof CATEGORIES)[number]['value']

export interface CharacterTemplate {
  id: string
  name: string
  category: CharacterTemplateCategory
  gender: keyof typeof GENDER_LABELS
  theme: keyof typeof THEME_LABELS
  tags: string[]
  prompt: string
  images: { fileName: string }[]
}

export const CHARACTER_TEMPLATES_ROUTE = '/character-templates/'

export const templateThumbnailName = (fileName: string) => fileName.replace(/\.webp$/, '-thumb.webp')

export function characterTemplateImageUrl(fileName: string, variant: 'thumbnail' | 'full' = 'full'): string {
  return CHARACTER_TEMPLATES_ROUTE + (variant === 'thumbnail' ? templateThumbnailName(fileName) : fileName)
}

const pictures = (...names: string[]) => names.map((name) => ({ fileName: `ct-${name}.webp` }))

const FULL_FIGURE = '全身正面站姿，从头到脚完整入画，浅色纯净背景，柔和均匀的棚拍光，衣料纹理清晰，无文字、无水印。'
const WHOLE_CREATURE =
  '完整呈现全身与尾部，保持动物的骨骼与比例，不拟人，浅色纯净背景，柔和侧光，毛羽层次清晰，无文字、无水印。'

export const CHARACTER_TEMPLATE_DATA: readonly CharacterTemplate[] = [
  {
    id: 'sword-immortal',
    name: '清冷剑仙',
    category: 'lead',
    gender: 'male',
    theme: 'xianxia',
    tags: ['师尊', '白衣', '高冷', '长剑'],
    prompt: `二十六七岁模样的男性剑修，身形修长，肩背挺直。窄长脸，眉骨略高，凤眼，薄唇，神情疏淡。墨色长发半束，戴素银小冠。月白交领广袖长袍，领缘与腰封为雾蓝色，下摆有极淡的云纹暗绣。身侧一柄青鞘窄剑，此外不戴饰物。${FULL_FIGURE}`,
    images: pictures('01-01', '01-01-02'),
  },
  {
    id: 'reborn-heiress',
    name: '重生嫡女',
    category: 'lead',
    gender: 'female',
    theme: 'palace',
    tags: ['宅斗', '红衣', '复仇', '贵女'],
    prompt: `十九岁的侯府嫡女，体态端正，下颌微抬。鹅蛋脸，远山眉，杏眼，左眼下有一颗小痣，目光沉静得不合年纪。乌发梳成高髻，斜插一支衔珠金步摇。绛红织金交领大袖衫，米白衬里，赭金色宽腰带，裙长及地，只露鞋尖。${FULL_FIGURE}`,
    images: pictures('01-02', '01-02-02'),
  },
  {
    id: 'wandering-swordswoman',
    name: '江湖女侠',
    category: 'lead',
    gender: 'female',
    theme: 'wuxia',
    tags: ['飒爽', '劲装', '马尾', '镖师'],
    prompt: `二十三岁的女镖师，高挑结实，重心稳。小麦肤色，剑眉，眼神明亮直接，右眉尾有一道浅疤。黑发用红布带扎成高马尾。松绿色窄袖棉麻劲装，深棕皮护腕与腰带，黑色绑腿快靴，衣角有赶路留下的磨损。腰悬一柄旧木鞘长剑。${FULL_FIGURE}`,
    images: pictures('01-03'),
  },
  {
    id: 'cold-president',
    name: '冷面总裁',
    category: 'lead',
    gender: 'male',
    theme: 'urban',
    tags: ['豪门', '西装', '精英', '克制'],
    prompt: `三十二岁的集团掌权人，宽肩窄腰，站姿克制。轮廓分明，鼻梁挺直，深眼窝，嘴角平直，眼下有淡淡的倦色。黑色短发三七侧分，鬓角干净。炭灰色羊毛定制西装，白衬衫，藏青真丝领带，黑色牛津鞋，左腕一块薄款机械表。${FULL_FIGURE}`,
    images: pictures('01-04'),
  },
  {
    id: 'eighties-founder',
    name: '八零创业姑娘',
    category: 'lead',
    gender: 'female',
    theme: 'period',
    tags: ['八十年代', '麻花辫', '致富', '爽利'],
    prompt: `二十一岁的县城姑娘，生活在一九八三年，身材匀称，利落有劲。圆润的瓜子脸，浓眉大眼，两颊被日头晒得微红，不施脂粉。两条乌黑的麻花辫垂在胸前。洗得发软的杏黄色的确良翻领外套，白衬衣，藏蓝直筒裤，黑色搭襻布鞋。${FULL_FIGURE}`,
    images: pictures('01-05'),
  },
  {
    id: 'demon-lord',
    name: '玄衣魔尊',
    category: 'supporting',
    gender: 'male',
    theme: 'xianxia',
    tags: ['反派', '银发', '黑袍', '压迫感'],
    prompt: `外貌三十岁上下的魔界之主，高大，姿态松弛而有压迫感。肤色苍白，眉眼狭长，暗红色瞳孔，似笑非笑。银白长发披散至腰，戴一顶乌金冠。玄黑色层叠广袖长袍，暗红衬领与腰封，袍角的焰纹只在转折处泛光。不加烟雾与光效。${FULL_FIGURE}`,
    images: pictures('02-01', '02-01-02'),
  },
  {
    id: 'empress-dowager',
    name: '垂帘太后',
    category: 'supporting',
    gender: 'female',
    theme: 'palace',
    tags: ['宫斗', '长辈', '威仪', '权谋'],
    prompt: `五十八岁的太后，体态丰腴，双肩平稳。方圆脸，眼皮微垂，法令纹与眼角细纹真实可见，不怒自威。花白头发一丝不乱地盘成高髻，簪点翠金钗。深紫色缂丝大袖礼服，暗金宽缘，团寿纹疏朗，衣料厚重垂坠。${FULL_FIGURE}`,
    images: pictures('02-02'),
  },
  {
    id: 'hermit-physician',
    name: '隐世老医',
    category: 'supporting',
    gender: 'male',
    theme: 'wuxia',
    tags: ['高人', '白须', '布衣', '师父'],
    prompt: `七十岁开外的山中医者，清瘦矍铄。颧骨突出，长寿眉，眯眼带笑，白须垂到胸口，手指被草药染得微黄。白发用木簪绾成小髻。灰褐色粗麻交领长衫，肘部有整齐的补丁，草绿色布腰带，脚穿旧布鞋。${FULL_FIGURE}`,
    images: pictures('02-03'),
  },
  {
    id: 'star-lawyer',
    name: '金牌律师',
    category: 'supporting',
    gender: 'female',
    theme: 'urban',
    tags: ['职场', '闺蜜', '短发', '干练'],
    prompt: `三十岁的女律师，身形清瘦挺拔。菱形脸，平直眉，目光锐利，淡妆配砖红色唇。深栗色齐下巴短发，发尾内扣。燕麦色垂感西装套装，内搭墨绿真丝衬衫，深棕尖头低跟鞋，只戴一对小珍珠耳钉。${FULL_FIGURE}`,
    images: pictures('02-04'),
  },
  {
    id: 'spirit-fox',
    name: '三尾灵狐',
    category: 'creature',
    gender: 'none',
    theme: 'xianxia',
    tags: ['灵宠', '狐狸', '白毛', '契约兽'],
    prompt: `一只端坐的三尾灵狐，体型如中型犬。通体雪白，胸前绒毛丰厚，耳尖与尾尖渐变为朱红，额心一点朱砂色菱纹。细长的琥珀色眼睛，神情机警。三条蓬松的尾巴在身后呈扇形展开，根部清楚，互不粘连。${WHOLE_CREATURE}`,
    images: pictures('03-01', '03-01-02'),
  },
  {
    id: 'night-cat',
    name: '巷口玄猫',
    category: 'creature',
    gender: 'none',
    theme: 'urban',
    tags: ['黑猫', '志怪', '引路', '萌宠'],
    prompt: `一只端坐的成年玄猫，身形精瘦。短毛黑中泛褐，胸口有一小撮白毛，左耳缺了一个小角。金绿色眼睛，瞳孔收成细线，像是听得懂人话。长尾在身侧翘起，尾尖微弯，颈间系一根旧红绳和一枚小铜铃。${WHOLE_CREATURE}`,
    images: pictures('03-02'),
  },
]
