interface GenreStyle {
  visualKeywords: string
  titleStyle: string
  authorStyle: string
  palette: string
  characterDirection: string
  backgroundDirection: string
}

/** The narrower genres stand first: 古代言情 is no modern romance, 都市修仙 has no ancient towers, and 末世科幻 shows the ruins. */
const GENRE_STYLES: [words: RegExp, style: GenreStyle][] = [
  [
    /末世|末日|废土|丧尸/,
    {
      visualKeywords: 'post-apocalyptic survival, ruined civilization, dust-filled light, gritty realism',
      titleStyle: 'heavy cracked stencil lettering with rust texture',
      authorStyle: 'small worn off-white sans-serif',
      palette: 'ash grey, rust orange and toxic amber',
      characterDirection: 'a lone survivor in patched gear, weapon lowered, looking at the horizon',
      backgroundDirection: 'collapsed overgrown towers under a storm-lit sky',
    },
  ],
  [
    /恐怖|灵异|惊悚|怪谈|盗墓/,
    {
      visualKeywords: 'Chinese folk horror, oppressive stillness, low-key lighting, creeping fog',
      titleStyle: 'ragged dark red brush strokes with bleeding ink',
      authorStyle: 'small pale narrow serif',
      palette: 'ink black, sickly green and dark crimson',
      characterDirection: 'a half-seen figure holding a paper lantern, face hidden in shadow',
      backgroundDirection: 'an abandoned courtyard with peeling talismans and a door ajar',
    },
  ],
  [
    /(?<!古代|都市|现代)(?:谍战|特工)/,
    {
      visualKeywords: '1930s espionage drama, film noir contrast, rain and smoke, aged paper grain',
      titleStyle: 'condensed letterpress Song typeface with a red seal',
      authorStyle: 'small typewriter-like lettering',
      palette: 'sepia, charcoal and a single note of red',
      characterDirection: 'an agent in a long coat and hat glancing over one shoulder',
      backgroundDirection: 'a wet riverside street at night with a tram and one lit window',
    },
  ],
  [
    /民国/,
    {
      visualKeywords: '1930s Chinese period drama, hand-tinted photograph, soft lamplight, aged paper grain',
      titleStyle: 'elegant period poster lettering with a red seal',
      authorStyle: 'small vertical Song typeface',
      palette: 'sepia, ivory and deep teal',
      characterDirection: 'a figure in period dress pausing on a staircase, one hand on the rail',
      backgroundDirection: 'an old arcade street with rickshaws and paper lanterns at dusk',
    },
  ],
  [
    /^(?=.*(?:历史|古[代风言装]|朝|宫[斗廷]|武侠)).*(?:悬疑|推理|刑侦|探案)/,
    {
      visualKeywords: 'historical Chinese mystery, candlelit shadows, one telling clue in focus, quiet menace',
      titleStyle: 'sharp clerical script split by a fine crack',
      authorStyle: 'small pale regular script with a red seal',
      palette: 'ink blue, old paper and a single note of vermilion',
      characterDirection: 'an investigator in period robes lifting a lantern, half of the face in shadow',
      backgroundDirection: 'a misty lane of an old walled town at night, one paper window still lit',
    },
  ],
  [
    /悬疑|推理|刑侦|探案/,
    {
      visualKeywords: 'suspense thriller, hard shadows, one telling clue in focus, cinematic tension',
      titleStyle: 'sharp white serif lettering split by a fine crack',
      authorStyle: 'small cool grey sans-serif',
      palette: 'midnight blue, slate grey and a warning red accent',
      characterDirection: 'a backlit investigator pausing at a threshold, half of the face in shadow',
      backgroundDirection: 'a rainy alley fading into fog under a single street lamp',
    },
  ],
  [
    /灵气复苏|(?:都市|现代).{0,2}(?:修[仙真炼]|仙侠|玄幻|高武|异能)/,
    {
      visualKeywords: 'urban fantasy, hidden powers in a modern city, spiritual light against neon',
      titleStyle: 'bold brush calligraphy with an electric glow',
      authorStyle: 'small clean white sans-serif',
      palette: 'midnight blue, jade green and neon gold',
      characterDirection: 'a protagonist in everyday modern clothes with power gathering in one hand',
      backgroundDirection: 'glass towers at night under a sky that has begun to shimmer',
    },
  ],
  [
    /仙侠|修仙|修真/,
    {
      visualKeywords: 'xianxia immortal fantasy, ink-wash atmosphere, flowing spiritual light',
      titleStyle: 'flowing golden brush calligraphy with a soft glow',
      authorStyle: 'small white regular script with a red seal',
      palette: 'jade green, cloud white and pale gold',
      characterDirection: 'a cultivator in wind-blown robes with a slender sword, calm and distant',
      backgroundDirection: 'floating peaks and a celestial gate above a sea of clouds',
    },
  ],
  [
    /玄幻|洪荒|高武/,
    {
      visualKeywords: 'epic eastern fantasy, overwhelming scale, surging energy, dramatic low angle',
      titleStyle: 'massive forged-gold calligraphy with glowing edges',
      authorStyle: 'small bronze engraved lettering',
      palette: 'deep indigo, molten gold and ember red',
      characterDirection: 'a young warrior wrapped in rising power, facing a far greater foe',
      backgroundDirection: 'an ancient beast and shattered temples beneath a torn sky',
    },
  ],
  [
    /武侠|江湖/,
    {
      visualKeywords: 'classic wuxia, splashed ink, swift motion, generous empty space',
      titleStyle: 'bold dry-brush cursive calligraphy',
      authorStyle: 'small black running script with a red seal',
      palette: 'ink black, rice-paper white and cinnabar',
      characterDirection: 'a wandering swordfighter in a bamboo hat, blade half drawn',
      backgroundDirection: 'a bamboo forest and a lonely ferry in wind and rain',
    },
  ],
  [
    /科幻|星际|赛博|机甲/,
    {
      visualKeywords: 'hard science fiction, vast engineered structures, volumetric light',
      titleStyle: 'geometric metallic lettering with a thin cyan glow',
      authorStyle: 'small light technical sans-serif',
      palette: 'deep space blue, cold silver and electric cyan',
      characterDirection: 'a small suited explorer facing something immense and unknown',
      backgroundDirection: 'an orbital megastructure over the rim of a planet',
    },
  ],
  [
    /种田|田园|(?<!都市|现代)美食/,
    {
      visualKeywords: 'warm pastoral slice of life, hand-painted texture, abundant harvest details',
      titleStyle: 'rounded friendly brush lettering',
      authorStyle: 'small brown handwritten script',
      palette: 'wheat gold, fresh green and persimmon orange',
      characterDirection: 'a cheerful villager with rolled sleeves carrying a full basket',
      backgroundDirection: 'a farmyard with cooking smoke and terraced fields in morning light',
    },
  ],
  [
    // Most of them play in factories, yards and small towns.
    /年代/,
    {
      visualKeywords:
        'Chinese period drama of the decade in which the story plays, soft film grain, warm everyday light',
      titleStyle: 'hand-painted poster lettering of that decade',
      authorStyle: 'small plain Song typeface',
      palette: 'faded red, army green and cream',
      characterDirection: 'the protagonist in plain clothes of the decade, looking ahead with quiet resolve',
      backgroundDirection: 'the place where the story mostly happens, with everyday things of that decade',
    },
  ],
  [
    /宫斗|宅斗|宫廷/,
    {
      visualKeywords: 'imperial court intrigue, ornate gongbi detail, stately symmetry',
      titleStyle: 'slender gold calligraphy in an ornamental frame',
      authorStyle: 'small ivory regular script',
      palette: 'vermilion, imperial gold and peacock blue',
      characterDirection: 'a composed noblewoman in embroidered court dress with a guarded gaze',
      backgroundDirection: 'high red palace walls and receding gates in falling snow',
    },
  ],
  [
    /古言|古代言情|古风/,
    {
      visualKeywords: 'ancient Chinese romance, delicate watercolor, drifting petals, tender light',
      titleStyle: 'graceful running-script calligraphy with fine gold edges',
      authorStyle: 'small refined regular script',
      palette: 'rouge pink, moon white and celadon',
      characterDirection: 'a couple in flowing hanfu exchanging a restrained glance',
      backgroundDirection: 'a lantern-lit garden bridge under blossoming branches',
    },
  ],
  [
    /历史|架空|权谋|^(?!.*穿越).*古代/,
    {
      visualKeywords: 'historical epic, weathered scroll texture, solemn monumental composition',
      titleStyle: 'weighty stone-carved clerical script',
      authorStyle: 'small dark regular script with a square seal',
      palette: 'ochre, iron black and banner red',
      characterDirection: 'a statesman in period dress surveying the realm from a rampart',
      backgroundDirection: 'a walled capital, war banners and distant mountains at dusk',
    },
  ],
  [
    /穿越|快穿/,
    {
      visualKeywords: 'two eras meeting in one image, mirrored composition, trails of light',
      titleStyle: 'brush calligraphy dissolving into particles of light',
      authorStyle: 'small clean white serif',
      palette: 'twilight violet, antique gold and cool cyan',
      characterDirection: 'a determined protagonist whose reflection wears the clothes of another life',
      backgroundDirection: 'a modern skyline melting into ancient rooftops',
    },
  ],
  [
    // Who is reborn wakes in his own past, and in no other age.
    /重生/,
    {
      visualKeywords: 'a second chance, one moment shown twice in a mirrored composition, trails of light',
      titleStyle: 'bold lettering breaking into particles of light',
      authorStyle: 'small clean white serif',
      palette: 'cold grey on one side, warm gold on the other',
      characterDirection: 'a determined protagonist turning away from a defeated reflection',
      backgroundDirection: 'the same place twice, once in rain and ruin, once at sunrise',
    },
  ],
  [
    /奇幻|西幻|魔法/,
    {
      visualKeywords: 'high fantasy adventure, painterly light, glowing runes',
      titleStyle: 'ornate embossed silver lettering',
      authorStyle: 'small parchment-colored serif',
      palette: 'emerald, royal blue and candle gold',
      characterDirection: 'a cloaked adventurer raising a shining relic',
      backgroundDirection: 'a cliffside citadel with a dragon circling in the distance',
    },
  ],
  [
    /游戏|竞技|电竞|体育/,
    {
      visualKeywords: 'competitive arena energy, dynamic perspective, streaks of stage light',
      titleStyle: 'angular extra-bold lettering with speed lines',
      authorStyle: 'small bright sans-serif',
      palette: 'electric blue, magenta and black',
      characterDirection: 'a focused player in a team jersey at the deciding moment',
      backgroundDirection: 'a packed stadium with a trophy under the spotlights',
    },
  ],
  [
    /军事|军旅|战争/,
    {
      visualKeywords: 'military realism, smoke and sparks, heroic documentary framing',
      titleStyle: 'solid brushed-steel block lettering',
      authorStyle: 'small stenciled lettering',
      palette: 'olive drab, sand and signal orange',
      characterDirection: 'a weathered soldier in field gear leading a squad forward',
      backgroundDirection: 'a mountain outpost with helicopters at dawn',
    },
  ],
  [
    /港综|港风/,
    {
      visualKeywords: '1980s Hong Kong cinema, neon reflections, rich film grain',
      titleStyle: 'hand-painted movie poster calligraphy',
      authorStyle: 'small neon sign lettering',
      palette: 'neon red, jade green and tungsten yellow',
      characterDirection: 'a confident figure in a loose suit leaning on a vintage car',
      backgroundDirection: 'a crowded night street beneath layers of signboards',
    },
  ],
  [
    /官场|商战|职场/,
    {
      visualKeywords: 'realist power drama, orderly architecture, restrained lighting',
      titleStyle: 'dignified bold Song typeface in matte gold',
      authorStyle: 'small sober grey serif',
      palette: 'navy, graphite and muted gold',
      characterDirection: 'a composed figure in a dark suit weighing the next move',
      backgroundDirection: 'a long meeting table and tall windows over the city',
    },
  ],
  [
    /豪门|总裁/,
    {
      visualKeywords: 'luxurious modern romance, glossy fashion lighting, charged closeness',
      titleStyle: 'high-contrast champagne-gold serif',
      authorStyle: 'small fine white serif',
      palette: 'black, champagne gold and wine red',
      characterDirection: 'an elegant couple in evening wear, neither willing to look away first',
      backgroundDirection: 'a penthouse ballroom above the lights of the city',
    },
  ],
  [
    /双男主|纯爱/,
    {
      visualKeywords: 'two equal leads, clean refined linework, contrast of light and shade',
      titleStyle: 'slim expressive handwritten calligraphy',
      authorStyle: 'small understated serif',
      palette: 'mist blue, warm ivory and charcoal',
      characterDirection: 'two adult men of contrasting temperament standing back to back',
      backgroundDirection: 'a quiet skyline divided between dusk and dawn',
    },
  ],
  [
    /校园|青春/,
    {
      visualKeywords: 'youthful coming-of-age illustration, airy summer light, fresh watercolor',
      titleStyle: 'lively handwritten lettering',
      authorStyle: 'small pencil-like script',
      palette: 'sky blue, leaf green and sunlit white',
      characterDirection: 'classmates with books and bicycles laughing on the way home',
      backgroundDirection: 'a tree-lined school road with dappled sunlight',
    },
  ],
  [
    /言情|现言|甜宠|婚恋/,
    {
      visualKeywords: 'contemporary romance, soft backlight, intimate everyday moment',
      titleStyle: 'elegant handwritten lettering with a gentle glow',
      authorStyle: 'small light serif',
      palette: 'blush pink, cream and dusk lavender',
      characterDirection: 'a couple sharing one umbrella, about to speak',
      backgroundDirection: 'an evening street with softly blurred shop lights',
    },
  ],
  [
    /轻小说|同人|二次元/,
    {
      visualKeywords: 'light novel illustration, crisp cel shading, playful dynamic layout',
      titleStyle: 'colorful outlined pop lettering',
      authorStyle: 'small rounded sans-serif',
      palette: 'bright azure, coral and lemon yellow',
      characterDirection: 'an expressive original hero mid-gesture with a signature prop',
      backgroundDirection: 'a vivid town under towering summer clouds',
    },
  ],
  [
    /都市|现实|现代/,
    {
      visualKeywords: 'modern urban drama, crisp cinematic realism, upward momentum',
      titleStyle: 'bold modern sans-serif with a metallic sheen',
      authorStyle: 'small clean white sans-serif',
      palette: 'steel blue, amber and black',
      characterDirection: 'a self-assured protagonist walking toward the viewer',
      backgroundDirection: 'glass towers and traffic trails at nightfall',
    },
  ],
]

const GENERAL_STYLE: GenreStyle = {
  visualKeywords: 'story-driven illustration, one strong focal point, cinematic lighting',
  titleStyle: 'bold highly legible Chinese display lettering',
  authorStyle: 'small clean serif',
  palette: 'one dominant hue with a contrasting accent',
  characterDirection: 'a single protagonist with a clear silhouette and a readable emotion',
  backgroundDirection: 'an atmospheric setting that hints at the central conflict',
}

export function resolveGenreStyle(genre: string): GenreStyle {
  return GENRE_STYLES.find(([words]) => words.test(genre))?.[1] ?? GENERAL_STYLE
}
