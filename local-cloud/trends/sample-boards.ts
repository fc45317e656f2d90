// Invented books, so that the pages of the rank boards can be tried offline.

interface SampleBook {
  /**
   * Written without the example mark, which the feed puts in front when it builds the files. A
   * mark typed here would show up twice.
   */
  title: string
  /**
   * Goes out as written, with no example mark.
   */
  author: string
  /**
   * Display text, not a number: 12.8万 stands for 128,000. Nothing calculates with it or sorts by
   * it.
   */
  reads: string
  intro: string
  /**
   * Either true or left out. The feed lists the titles that have it under new_books, apart from
   * the category's newBooks count.
   */
  isNew?: true
}

/**
 * One category of a board, used twice by the feed: on its own in the listing, and merged with
 * others of its genre in the market summary. The four growth figures are totals over ever longer
 * spans, so they rise from left to right, and the feed picks one by position. A further period
 * would need a fifth figure here, or its growth would count as 0.
 */
export interface SampleCategory {
  name: string
  /**
   * The grouping key of the market summary, compared as exact text. Categories that belong
   * together must spell it alike; a variant would form a genre of its own.
   */
  genre: string
  /** How many readers it gained in 7, 14 and 30 days, and since the board began. */
  growth: readonly [number, number, number, number]
  /**
   * A week's count for the whole category, not the number of flagged books below: the first
   * category has 6 here but only two books with isNew. The feed sums it over the genre, then
   * scales and rounds, so longer periods need no figures of their own.
   */
  newBooks: number
  /**
   * Books that left the board within a week, summed and scaled in the same way as newBooks.
   */
  droppedBooks: number
  /**
   * Markdown text with a bold opening sentence and a line break written as \n. The feed puts its
   * example mark directly before the bold part.
   */
  review: string
  /**
   * A small selection that keeps its written order in the feed. Nothing sorts it, so keep the most
   * read book first, as in the lists below.
   */
  books: SampleBook[]
}

/**
 * One rank board with the raw figures for its files. Types and themes hold one week's numbers,
 * which the feed multiplies for longer periods: 86,400 becomes 155,520 over 14 days, and 31 books
 * become 55.8, so 56. Their entries go out in written order, so they are kept from largest to
 * smallest by hand.
 */
export interface SampleBoard {
  /**
   * Part of both file paths of the board, as in data/female-new/market_summary.json. It must be
   * unique, since a later map entry with the same path replaces the earlier one.
   */
  slug: string
  name: string
  /**
   * Only passed on in the index of boards; the figures are worked out alike for both values.
   */
  channel: 'female' | 'male'
  /** Kinds of story by their gain in readers within a week. */
  types: Record<string, number>
  /** Motifs by the number of books that use them. */
  themes: Record<string, number>
  /**
   * The listing keeps this order, while the summary ranks by growth. The summary sentence names
   * the two leading genres, so the categories must span at least two; each board here spans three.
   */
  categories: SampleCategory[]
}

/**
 * Over 7 days 现代言情 leads with 92,600 + 58,200 = 150,800, ahead of 古代言情 with 69,300 and 年代种田 with
 * 66,300. The figures also let the lead category change with the period: 现言脑洞 leads its genre over
 * 7 days, but since the start 豪门总裁 does, with 815,000 against 742,000. Changing a growth figure
 * can therefore alter both the order and the summary sentence.
 */
const FEMALE: SampleBoard = {
  slug: 'female-new',
  name: '女频新书榜',
  channel: 'female',
  types: { 先婚后爱: 86_400, 读心: 74_200, 重生改命: 61_500, 经营致富: 43_800, 追妻火葬场: 29_600 },
  themes: { 重生: 31, 萌宝: 24, 闪婚: 22, 空间: 19, 马甲: 15, 真假千金: 13, 团宠: 11, 随军: 9, 和离: 7 },
  categories: [
    {
      name: '现言脑洞',
      genre: '现代言情',
      growth: [92_600, 158_000, 301_000, 742_000],
      newBooks: 6,
      droppedBooks: 2,
      review:
        '**设定要在第一章就惹出麻烦。**榜上几本都让异能先坏了女主的事，再让她学会用它。\n读心、预知这类能力如果只用来打脸，到第三十章容易乏力；给它一个代价，悬念才接得下去。',
      books: [
        {
          title: '我的心声在公司群里直播',
          author: '半糖去冰',
          reads: '12.8万',
          intro: '入职第一天，林夏在心里骂了老板三分钟，群里同步滚出了三分钟的字幕。老板回了一个字：“改。”',
          isNew: true,
        },
        {
          title: '离婚冷静期，我能看见他的弹幕',
          author: '晚风有信',
          reads: '9.6万',
          intro: '三十天后领证离婚。第一天，她看见丈夫头顶飘过一行字：她怎么还不问我那天为什么没来。',
        },
        {
          title: '失眠门诊只在凌晨营业',
          author: '白露不眠',
          reads: '7.1万',
          intro: '凌晨两点开诊的门诊里，每个病人带来的都是别人的梦。直到她在一个梦里看见了自己。',
          isNew: true,
        },
        {
          title: '退回到表白前七分钟',
          author: '一块小饼干',
          reads: '4.3万',
          intro: '每被拒绝一次，时间就倒回七分钟。第十九次，他先开了口。',
        },
      ],
    },
    {
      name: '豪门总裁',
      genre: '现代言情',
      growth: [58_200, 121_000, 268_000, 815_000],
      newBooks: 3,
      droppedBooks: 4,
      review:
        '**女主先有自己的事做，感情线才立得住。**排在前面的几本，开篇都是她手上的项目、官司或铺子出了问题。\n误会拖过两章，评论区就开始劝退。',
      books: [
        {
          title: '联姻对象是甲方',
          author: '沈三十',
          reads: '11.2万',
          intro: '领证那天，她才发现新婚丈夫就是退了她十一版方案的甲方。第十二版，她写的是离婚协议。',
        },
        {
          title: '总裁他只想按时下班',
          author: '鹿角巷口',
          reads: '6.8万',
          intro: '全城都说顾总冷血，六点一到谁也留不住他。没人知道，他赶着回家给女儿扎辫子。',
          isNew: true,
        },
        {
          title: '替嫁之后，我接手了他的烂账',
          author: '算盘珠子',
          reads: '5.5万',
          intro: '她替姐姐嫁进负债二十亿的周家，第一件事是让所有长辈把私房钱交出来对账。',
        },
        {
          title: '前夫的订婚宴，我是主厨',
          author: '锅气',
          reads: '3.9万',
          intro: '菜单是她定的，道道都有典故。上到第六道，新娘放下了筷子。',
        },
      ],
    },
    {
      name: '古风世情',
      genre: '古代言情',
      growth: [47_900, 88_300, 176_000, 530_000],
      newBooks: 4,
      droppedBooks: 1,
      review:
        '**把家长里短写成一桩桩小案子。**每两三章了结一件事，读者随时能停，也随时能接上。\n和离之后的日子比和离本身更留人。',
      books: [
        {
          title: '和离后我开了间状纸铺',
          author: '青砖',
          reads: '8.7万',
          intro: '一纸状书三十文，不收冤枉钱。第一个上门的，是前婆婆。',
          isNew: true,
        },
        {
          title: '侯府的账不对',
          author: '拾穗儿',
          reads: '6.2万',
          intro: '新妇进门三日，翻完十年旧账，在席上问了一句：父亲每月初七的二百两，是给谁的？',
        },
        {
          title: '渡口卖茶的沈娘子',
          author: '南塘',
          reads: '4.4万',
          intro: '渡口来来往往，人人都在她的茶摊上等过一个人。她等的那个，三年没有下船。',
        },
        {
          title: '嫁给仵作的第一年',
          author: '晴川',
          reads: '3.1万',
          intro: '街坊都绕着她家走。直到县太爷的独子死得蹊跷，半个县城的人排到了她家门口。',
        },
      ],
    },
    {
      name: '宫斗宅斗',
      genre: '古代言情',
      growth: [21_400, 52_700, 139_000, 604_000],
      newBooks: 1,
      droppedBooks: 5,
      review:
        '**不争宠的写法正在上升。**女主管的是膳房、库房和药房，靠一门手艺在各宫之间周转。\n只靠下毒和落水推进的几本，这一期都掉了名次。',
      books: [
        {
          title: '冷宫的菜园归我管',
          author: '豆蔻',
          reads: '7.4万',
          intro: '她在冷宫种出了第一茬青菜。三个月后，六宫的人都想犯点小错。',
        },
        {
          title: '我替贵妃写情书',
          author: '墨不干',
          reads: '4.8万',
          intro: '贵妃不识字，圣上最爱她的信。代笔的小宫女每天都怕他问起下一句。',
          isNew: true,
        },
        {
          title: '太后她老人家要退休',
          author: '十二盏灯',
          reads: '3.6万',
          intro: '垂帘十四年，太后递了辞呈。满朝文武没有一个敢接。',
        },
      ],
    },
    {
      name: '年代',
      genre: '年代种田',
      growth: [66_300, 117_000, 243_000, 571_000],
      newBooks: 5,
      droppedBooks: 2,
      review:
        '**每一章都要有看得见的进账。**票证、工分、第一台缝纫机，读者跟着女主一起数家当。\n随军题材在升，军属院里的邻里关系是最好用的舞台。',
      books: [
        {
          title: '七九年的裁缝铺',
          author: '针脚',
          reads: '10.5万',
          intro: '全家凑出四十块钱买回一台旧缝纫机。三天后，供销社主任的爱人在门口排起了队。',
        },
        {
          title: '随军第一天，我把食堂承包了',
          author: '海棠依旧香',
          reads: '8.1万',
          intro: '岛上的食堂一年四季吃白菜。她看了看海，又看了看锅。',
          isNew: true,
        },
        {
          title: '知青点的最后一封信',
          author: '麦芒',
          reads: '5.2万',
          intro: '返城的名额只有一个。她替别人送了十年信，这一封写着自己的名字。',
        },
      ],
    },
  ],
}

/**
 * Here the ranking is the same in all four periods: 都市, then 玄幻, then 历史. Over 7 days that is
 * 104,000 + 49,700 = 153,700 against 100,100 and 55,800. 都市脑洞 and 玄幻脑洞 lead their genres
 * throughout. The week's summary counts 9 + 6 + 3 = 18 new books and 7 + 8 + 1 = 16 dropped ones.
 */
const MALE: SampleBoard = {
  slug: 'male-new',
  name: '男频新书榜',
  channel: 'male',
  types: { 系统流: 97_300, 扮猪吃虎: 68_900, 种田基建: 57_400, 无敌流: 38_200, 规则怪谈: 33_500 },
  themes: { 系统: 38, 重生: 27, 签到: 18, 神医: 16, 末世囤货: 14, 御兽: 12, 边关: 9, 直播: 8, 模拟器: 6 },
  categories: [
    {
      name: '都市脑洞',
      genre: '都市',
      growth: [104_000, 176_000, 322_000, 908_000],
      newBooks: 7,
      droppedBooks: 3,
      review:
        '**金手指要小，规矩要硬。**榜首几本的能力都只有一句话，却处处受限，读者会跟着主角一起钻空子。\n前三章先解决一件眼前的难事，再说大世界。',
      books: [
        {
          title: '我在旧货市场修时间',
          author: '老座钟',
          reads: '13.4万',
          intro: '修好一块表，就能回到它停走的那一刻。第一个客人递来的表，停在二十年前的火灾里。',
          isNew: true,
        },
        {
          title: '外卖只送下一单',
          author: '风里来',
          reads: '9.9万',
          intro: '手机上弹出一张明天的订单，地址是他家，备注写着：别开门。',
        },
        {
          title: '全城只有我记得第八天',
          author: '周日不加更',
          reads: '6.7万',
          intro: '每周多出来的那一天，所有人都停在原地。除了他，还有一个正在走近的人。',
          isNew: true,
        },
        {
          title: '我的影子会打工',
          author: '加班到天亮',
          reads: '4.5万',
          intro: '影子替他上班，工资照发。三个月后，影子升了主管，开始给他派活。',
        },
      ],
    },
    {
      name: '都市高武',
      genre: '都市',
      growth: [49_700, 103_000, 251_000, 690_000],
      newBooks: 2,
      droppedBooks: 4,
      review:
        '**考试和榜单是最省力的节奏器。**每十章一次公开排名，升了多少一眼看见。\n对手要有名有姓，路人式的反派撑不过一场比武。',
      books: [
        {
          title: '武科最后一名',
          author: '铁砂掌柜',
          reads: '8.8万',
          intro: '全校一千二百人，他排一千二百。教官说，恭喜，只有你没有学错第一招。',
        },
        {
          title: '拳馆楼下卖早点',
          author: '豆浆不加糖',
          reads: '5.6万',
          intro: '馆里的师傅们每天下楼吃面，顺便请教老板：昨天那一拳，错在哪里？',
          isNew: true,
        },
        {
          title: '境界倒着练',
          author: '负三',
          reads: '4.1万',
          intro: '别人从一品往上修，他生来就是九品，每赢一场掉一级。掉到零的那天，天裂了。',
        },
      ],
    },
    {
      name: '玄幻脑洞',
      genre: '玄幻',
      growth: [81_500, 139_000, 274_000, 756_000],
      newBooks: 5,
      droppedBooks: 2,
      review:
        '**反着用老设定。**弟子替宗门还债、妖兽请主角断案，一句话就能讲清新意。\n幽默不能替代目标：读者记得住的，是主角这一卷想要什么。',
      books: [
        {
          title: '宗门欠我三千年工资',
          author: '扫地老周',
          reads: '11.7万',
          intro: '扫了三千年山门，他去领工钱。掌门翻开账本，发现整座山都押给了他。',
        },
        {
          title: '我给妖怪当讼师',
          author: '青灯有油',
          reads: '7.3万',
          intro: '狐妖被告骗婚，树精被告占地。公堂之上，他请原告先把尾巴收一收。',
          isNew: true,
        },
        {
          title: '捡来的剑话太多',
          author: '鞘',
          reads: '5.0万',
          intro: '剑灵活了八百年，什么都见过，什么都要说。直到那天，它忽然安静了。',
        },
        {
          title: '天道今日维护',
          author: '渡劫失败',
          reads: '3.8万',
          intro: '飞升通道关闭七日。第一日，有人发现打坐不涨修为；第三日，有人发现死了也不会死。',
        },
      ],
    },
    {
      name: '传统玄幻',
      genre: '玄幻',
      growth: [18_600, 44_200, 128_000, 583_000],
      newBooks: 1,
      droppedBooks: 6,
      review:
        '**老路子要给新理由。**退婚开局仍有人看，前提是退婚这件事后面真有一桩旧案。\n换地图之前先收线，丢下的人物会被读者一个个问回来。',
      books: [
        {
          title: '守陵人',
          author: '石上松',
          reads: '6.4万',
          intro: '陵中葬着九位帝君，他守了十年，从没数错过。今夜，棺椁是十具。',
        },
        {
          title: '山河一炉',
          author: '炭火',
          reads: '4.7万',
          intro: '少年只会打铁。有人拿来半截断剑问能不能修，整座江湖都在等他的回答。',
          isNew: true,
        },
      ],
    },
    {
      name: '历史古代',
      genre: '历史',
      growth: [55_800, 96_400, 198_000, 627_000],
      newBooks: 3,
      droppedBooks: 1,
      review:
        '**基建比权谋留人。**修一条渠、办一座窑，进度写得具体，读者愿意等。\n朝堂戏要落到一个数字上：少了多少粮，差了几天路。',
      books: [
        {
          title: '县令只想修好那条渠',
          author: '治水的',
          reads: '9.2万',
          intro: '上任时，前七任县令都死在了渠上。他翻开卷宗，先问了一句：钱呢？',
        },
        {
          title: '边关驿卒',
          author: '三百里加急',
          reads: '6.0万',
          intro: '军报要三日送到，路要走五日。他说能到，因为他记得二十年前废掉的那条道。',
          isNew: true,
        },
        {
          title: '大匠',
          author: '榫卯',
          reads: '4.2万',
          intro: '城楼塌了，工匠要问斩。他请求先把楼修好，再算自己的账。',
        },
      ],
    },
  ],
}

/**
 * The order here is the order in the index of boards. A board added to this list gets its index
 * entry and its two files without a change to the feed; the two boards now make five files, index
 * included.
 */
export const SAMPLE_BOARDS = [FEMALE, MALE]
