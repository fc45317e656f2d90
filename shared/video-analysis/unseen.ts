import { toSimplified } from '@shared/text/script'

const LONGEST_EXCUSE = 300

const LEAD =
  /^(?:(?:(?:非常|很|十分)?(?:抱歉|对不起|不好意思)|由于[^，,。]{0,20}|作为[^，,。]{0,16}|我是[^，,。]{0,16}|我只能[^，,。]{0,12}|[您你]好)[，,。！!\s]+)+/
const SEE = '(?:直接|正常|进行|成功)*(?:观看|查看|看到|识别|读取|打开|播放|处理|分析|解析|访问)'
const THING = '(?:视频|文件|链接|附件|画面)'
const EXCUSES = [
  `^(?:目前|暂时)?我?(?:目前|暂时|还|并)*(?:(?:无法|不能|没法|未能)${SEE}|(?:没有?|未)(?:看到|收到|找到)|看不[到了])[^，,。！!\\n]{0,12}${THING}`,
  `^(?:[您你](?:上传|提供|发送)?的|这[个段]|该)?${THING}(?:文件|内容)?(?:目前|暂时)?(?:(?:无法|不能|未能)(?:被)?${SEE}|打不开|没有上传)`,
].map((source) => new RegExp(source))

/** A clause of its own: 但根据您提供的24张画面整理如下. What the model would do with pictures is no account of them. */
const FROM_PICTURES =
  /(?:^|[，,。！!\n])(?:但是?|不过|因此|所以|以下|现|我?只能?|我?仅)*(?:根据|依据|基于|从)(?:[您你](?:提供|上传|发来|给出)的)?[^，,。！!\n我您你]{0,16}(?:画面|截图|图片|字幕)(?![^，,。！!\n]*(?:无法|不能|看不))/

const SHORTEST_PLOT = 30

/** The model excuses itself for the video that it can't see, and then tells what the pictures out of it show. */
export function tellsFromPictures(result: string): boolean {
  const [, ...told] = toSimplified(result).split(FROM_PICTURES)
  return told.join('').length >= SHORTEST_PLOT
}

/** A short result in which the model says that it has seen no video. It tells no plot. */
export function hasSeenNothing(result: string): boolean {
  const words = toSimplified(result.trim()).replace(LEAD, '')
  return result.length <= LONGEST_EXCUSE && EXCUSES.some((excuse) => excuse.test(words))
}
