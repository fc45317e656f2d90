import type { SceneArtPreset, SceneArtPresetId, SceneArtRichness, SceneFacilityComplexity } from './types'

export const SCENE_RICHNESS_LABELS: Readonly<Record<SceneArtRichness, string>> = {
  restrained: '克制',
  refined: '精致',
  opulent: '富丽',
}

export const SCENE_FACILITY_LABELS: Readonly<Record<SceneFacilityComplexity, string>> = {
  'existing-only': '仅保留已有',
  minimal: '基础',
  standard: '常规',
  complex: '丰富',
}

// A detail names form, material, craft and colour of what a place already has. It names no medium and adds no objects.
// It also avoids the words that the prompt sanitizers rewrite, so that it reaches the image model as written.
const PRESETS: Readonly<Record<SceneArtPresetId, Omit<SceneArtPreset, 'id'>>> = {
  everyday: {
    name: '生活日常',
    summary: '整洁实用、有烟火气，适合各时代的普通人家与小店。',
    detail:
      '按正文的时代、地域与家境设计有人长期居住和使用的空间：尺度亲近，动线顺手，常用之物就近收纳。' +
      '墙、地、顶使用当时当地、这等人家用得起的材料，表面平整、收边完整；已有家具造型简洁，高低与色调协调。' +
      '以暖白、浅木色和中性色铺底，由已有织物与日用器皿带出一两处生活色。' +
      '烟火气来自使用习惯和摆放秩序，不靠脏乱表现清贫，也不布置成无人居住的样板间。',
    richness: 'restrained',
  },
  urban: {
    name: '现代都市',
    summary: '利落线条与通透分区，适合职场、公寓和城市公共空间。',
    detail:
      '当代中国城市的室内外设计：横平竖直的干净体块，功能分区清楚，已有开窗与隔断形成通透的前后层次。' +
      '哑光墙面、浅色石材或地砖、木饰面、玻璃与细框金属分区搭配，接缝对齐，踢脚、窗套与灯槽收口利落；已有家具轮廓轻简、尺度合用。' +
      '以暖灰、米白和木色为底，一种低饱和色标出主表演区。' +
      '办公、居住、医疗与商业空间各守自己的行业样貌和预算，不一律做成豪宅或酒店大堂。',
    richness: 'refined',
  },
  luxury: {
    name: '豪门奢居',
    summary: '大尺度、好材料、精工收口，适合豪宅、庄园与私人会所。',
    detail:
      '当代高净值家庭的私宅与会所设计：在已有尺度内强调轴线、对景和从容的留白，主位背后有完整的主景面。' +
      '对纹大理石、深色木饰面、皮革或织物硬包与细窄的香槟色金属嵌条分层组合，墙板分缝、顶面叠级与地面拼花互相对位；已有家具体量舒展、成组围合。' +
      '象牙白、暖灰与胡桃木色为主，墨绿或酒红少量点色。' +
      '贵气来自比例、整料和工艺精度，不满铺金色，不混堆宫廷雕花与品牌标志。',
    richness: 'opulent',
  },
  industrial: {
    name: '工业空间',
    summary: '结构外露、工序分明，适合工厂、车间、仓库与机库。',
    detail:
      '由生产和储运流程决定形态的工业空间：已有柱网、桁架与设备按工序排列，以重复节奏拉出纵深，作业区、堆放区和通道界线分明。' +
      '混凝土、涂装型钢、压型板与耐磨地坪各自成面，螺栓、焊缝、护角和检修盖板尺度准确。' +
      '水泥灰、钢蓝与设备绿构成大色块，安全黄只落在边界和警示位置。' +
      '设备的年代、行业与运转或停产状态依正文，不加无功能的管线齿轮，不改成工业风咖啡馆。',
    richness: 'restrained',
  },
  retro: {
    name: '年代生活',
    summary: '水磨石、墙裙与木窗，还原五十至九十年代的中国日常。',
    detail:
      '二十世纪五十至九十年代的中国生活空间，先确定具体年代与城乡、单位属性，再统一建材和器物的式样。' +
      '白灰墙配油漆墙裙，红砖、水泥或水磨石地面，分格木窗或钢窗；已有家具用清漆木作、玻璃台板和圆角五金，已有器皿与织物取搪瓷、印花、钩织等当年工艺。' +
      '米白、豆绿、枣红与木黄相互衬托，整体明朗温厚。' +
      '物件是当年正在使用的状态，不是怀旧陈列馆；不混入晚于故事年代的电器与装修，不编造标语文字。',
    richness: 'restrained',
  },
  republic: {
    name: '民国风华',
    summary: '中西合璧的木作、花砖与拱券，适合公馆、洋行和弄堂。',
    detail:
      '二十世纪一十至四十年代中西并置的建筑与陈设：中式格局结合西式线脚，已有门窗可细化为拱券、百叶或几何分格。' +
      '清水砖、水刷石、深色护墙板、拼花木地板或花砖分区使用，黄铜五金、压花玻璃与装饰艺术纹样集中在门套、楼梯和主位。' +
      '胡桃棕、墨绿、奶油白为主，暗红与黄铜色点睛。' +
      '公馆、商号、机关与弄堂民居按城市和阶层拉开档次，不处处都是歌舞厅，不出现当代灯带、家电与塑料制品。',
    richness: 'refined',
  },
  ancient: {
    name: '古代市井',
    summary: '木构街巷与公署庙宇，适合城镇、衙门、书院和商铺。',
    detail:
      '中国古代城镇与公共建筑的营造方式：台基、木构屋身、坡屋顶三段分明，已有开间、檐口与铺面形成高低错落的节奏。' +
      '原木或髹漆梁柱、粉墙、青砖、石板与纸窗各守其位，榫卯、棂格、瓦当和柱础交代清楚；衙署端正，书院清雅，商铺开敞，寺观肃静。' +
      '木褐、黛青与粉白铺底，已有幌子、帘幕带出少量朱红和靛蓝。' +
      '同一场景只用一个朝代和地域的形制，民间不用宫廷等级的彩画与琉璃，不做成挂满灯笼的仿古景区。',
    richness: 'refined',
  },
  gentry: {
    name: '世家府邸',
    summary: '礼序井然、清贵雅致，适合侯府、官宅与闺阁园林。',
    detail:
      '古代官宦与世家的宅第：内外有别、主次有序，厅堂端正对称，内室细腻含蓄，已有廊、窗与门洞形成层层框景。' +
      '深色硬木、磨砖、粉墙与绢纱搭配，雕工集中在已有隔扇、花罩、挂落和主位家具，纹样取回纹、冰裂、缠枝或四君子中的一两种贯穿全屋。' +
      '檀褐、月白、黛青为主，石绿、藕荷或暗朱随屋主身份点色。' +
      '正房、偏院与下房按地位拉开用料；气派来自家学和规矩，不僭用龙纹、明黄与金顶。',
    richness: 'refined',
  },
  royal: {
    name: '宫廷殿宇',
    summary: '中轴礼制与彩画金饰，适合朝堂、宫殿和皇家苑囿。',
    detail:
      '中国古代宫廷的礼制空间：已有轴线、柱列与台阶把视线引向主位，装饰等级由外向内、由下向上递进。' +
      '髹漆大柱、细墁地砖、白石栏杆与琉璃瓦面形成庄重的大面，已有梁枋、斗拱和顶棚施分层彩画，贴金、云龙或凤鸟纹只集中在与主人身份相符的核心位置。' +
      '朱红、玄黑、石青与沉金按朝代取舍。' +
      '朝殿威严，寝宫温润，苑囿疏朗，冷宫与值房降等从简；不通体鎏金，不混用不同朝代或西式宫殿的构件。',
    richness: 'opulent',
  },
  wuxia: {
    name: '武侠江湖',
    summary: '竹木山石、疏朗硬朗，适合客栈、镖局、山寨与门派。',
    detail:
      '依山傍水、就地取材的古代江湖场所：梁架外露，轮廓硬朗，已有楼梯、栏杆、檐廊与空地构成高低分明、可供对峙和腾挪的空间。' +
      '厚木、竹材、毛石、夯土与锻铁件按地域选用，以榫接、绳扎和铁箍表现手工力度，已有桌凳器具结实耐用。' +
      '墨黑、竹青、岩灰与木褐大面积留白，一点暗红作为视觉落点。' +
      '塞外苍劲，江南清润，名门整肃，山寨粗犷；一切合乎人力营造，不出现悬浮建筑、发光法阵与宫廷金饰。',
    richness: 'restrained',
  },
  celestial: {
    name: '仙侠玄境',
    summary: '飞檐玉阶、清逸出尘，适合宗门、仙宫、洞府与秘境。',
    detail:
      '以东方木构和山水意境为根基的修行世界：已有建筑檐角舒展、比例修长，与已有山石水木相依，虚实相间。' +
      '温润玉石、细纹灵木、青铜与轻纱分层搭配，云纹、水纹、星宿或宗门徽记择一为母题，在已有柱头、栏板和地面嵌线上重复。' +
      '正道取月白、天青与淡金，魔域取玄黑、暗红与古铜，洞府保留天然岩理。' +
      '外门居所、内门殿阁与上界宫阙按地位拉开工艺；浮空、灵光和阵纹只在正文写明时出现，不混入西式魔幻构件。',
    richness: 'refined',
  },
  folk: {
    name: '民俗悬疑',
    summary: '深宅窄巷与仪式秩序，适合中式怪谈、古村和民间诡事。',
    detail:
      '扎根具体地域的中式民俗空间：借已有门槛、天井、窄廊与层层门洞制造遮挡和窥视感，过分端正的对称里留一处不协调。' +
      '乌沉木作、青砖、石板与窗纸构成安静的大面，已有供具、纸作、木雕与织物按当地手艺细化，摆放合乎仪式规矩。' +
      '墨黑、冷青与纸白为底，朱红只落在一两个关键位置。' +
      '不安来自熟悉之物的秩序和看不尽的深处；不擅加鬼影、棺木、符纸与血迹，不混入西式或日式恐怖符号。',
    richness: 'restrained',
  },
  future: {
    name: '近未来科技',
    summary: '一体化曲面与模块构造，适合科研基地、星舰和高武都市。',
    detail:
      '从现实工程推演而来的先进空间：体块简洁，圆角与切角成体系，已有墙板、舱门和设备遵循统一模数，接口与检修缝都有用途。' +
      '哑光复合板、阳极氧化金属、陶瓷涂层与雾面玻璃分区衔接，已有照明和显示界面嵌入构造。' +
      '冷白、钛灰与石墨色为主，一种功能色标示操作区和通行方向。' +
      '科研洁净，军用坚固，民居柔和，技术水平不超出正文；不满屏悬浮界面，不用无意义的发光线条和杂色霓虹。',
    richness: 'refined',
  },
  cyberpunk: {
    name: '赛博都市',
    summary: '高密度叠建与霓虹界面，适合科技发达、阶层悬殊的城市。',
    detail:
      '高技术与阶层落差并存的高密度城市：新设备附着在原有建筑上，已有立面、连廊与招牌上下叠压，形成狭长而可读的纵深。' +
      '深色金属、混凝土、亚克力与烟色玻璃拼接，已有线缆和外挂模块成束成组，改装关系清楚。' +
      '炭黑与深蓝铺底，已有发光面在青、品红、琥珀中只取两色并分出主次。' +
      '底层街区拥挤拼装，财团空间冷峻空旷；不强制雨夜，不让霓虹淹没表演区，不编造可读的广告文字。',
    richness: 'refined',
  },
  apocalypse: {
    name: '末日废土',
    summary: '秩序停摆后的空寂与戒备，适合废城、避难所和生存基地。',
    detail:
      '文明停摆后的生存空间：场所原来的用途仍一眼可辨，以已有结构的空置、封闭与遮挡表现失序，安全区和未知区域界线分明。' +
      '已有混凝土、钢板、玻璃与篷布呈干涩的哑光大面；正文确认的加固和改造写清搭接、捆扎与受力，已有物资按稀缺程度集中收纳。' +
      '水泥灰、铁青与暗褐压低彩度，少量警示色指向关键位置。' +
      '灾变类型、经过时间与损毁程度只依正文，完好的场所保持完好，不擅加废墟、尸骸、武器与怪物。',
    richness: 'restrained',
  },
  'apocalypse-road': {
    name: '末日公路',
    summary: '望不到头的道路与孤立据点，适合公路求生和车队迁徙。',
    detail:
      '以道路为骨架的末日求生环境：已有路面、标线、护栏与杆件向远处收束，近处可停靠的小空间和远处的空旷形成悬殊对比，来路与去向清楚。' +
      '已有沥青、混凝土、镀锌钢、玻璃与橡胶各有质地，已有站点或车厢保持实际尺度，改装只按正文细化连接和收纳。' +
      '钢蓝灰、沥青黑与中性褐分成大色块，已有反光标识或灯具留一点琥珀色。' +
      '紧张感来自距离、盲区和无处可退；不改道路走向，不擅加弃车、路障、补给箱、废墟与怪物。',
    richness: 'restrained',
  },
}

const presetOf = (id: SceneArtPresetId): SceneArtPreset => ({ id, ...PRESETS[id] })

/** In the order of the cards. */
export const SCENE_ART_PRESETS: readonly SceneArtPreset[] = (Object.keys(PRESETS) as SceneArtPresetId[]).map(presetOf)

const PRESETS_BY_ID = new Map<unknown, SceneArtPreset>(SCENE_ART_PRESETS.map((preset) => [preset.id, preset]))

export function findSceneArtPreset(id: unknown): SceneArtPreset | undefined {
  return PRESETS_BY_ID.get(id)
}

export function defaultSceneArtRichness(id: SceneArtPresetId): SceneArtRichness {
  return PRESETS[id].richness
}

/** The preset whose picture a card shows: the road has none of its own. */
export function sceneArtPreviewId(id: SceneArtPresetId): SceneArtPresetId {
  return id === 'apocalypse-road' ? 'apocalypse' : id
}
