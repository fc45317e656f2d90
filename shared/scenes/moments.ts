// Words for the time of day, the season and the weather. They change the light of a place, and never the place.
const TIMES =
  '白天|白日|日间|夜(?!总会|店|场|莺|明珠)|晚上|晚间|今晚|当晚|清晨|清早|早晨|早上|晨光|拂晓|黎明|破晓|凌晨|上午|中午|正午|午后|下午|黄昏|傍晚|夕阳|日落|日出'
const SEASONS = '[春夏秋冬][天季日]|入[春夏秋冬]|盛夏|深秋|寒冬|隆冬|季节'
const WEATHER =
  '天气|晴[天朗空]|[天放转]晴|多云|阴[天雨]|[下大小细暴雷梅]雨|风雨|雨[天中后]|[下大小飘暴积风]雪|雪[天中后]|[大浓薄起晨]雾|雾[天气中]|[结下]霜|霜降|[刮大狂]风|沙尘暴?|打雷|雷电|闪电'

export const MOMENT = `${TIMES}|${SEASONS}|${WEATHER}|^[晴阴雨雪雾]$`
