/*
 * Rewords the details of failed jobs and uploads for the author. explainFailure takes the first
 * pattern in TEXTS that matches and hands everything else to wordedJimengFailure. The order of
 * TEXTS counts: the two Command failed patterns with a known cause stand before the general one,
 * which would match their details too.
 */
import { wordedJimengFailure } from '@shared/canvas/errors/wordings'
import { OUTPUT_WAITS } from '@shared/external-jobs/types'
import { NO_SESSION } from '@shared/jimeng/status'

/** What an author can do something about. All else stays in the words of the program that has failed. */
const TEXTS: readonly (readonly [RegExp, string])[] = [
  [new RegExp(`^${NO_SESSION}$`), '请先填写即梦账号的 SessionID'],
  [new RegExp(`^${OUTPUT_WAITS}.*`, 's'), '已经生成，只是没有下载成功。再次运行会接着下载，不会重新生成'],
  [/^ComfyUI LoadImage bindings must match.*/s, '图片的数量要与工作流里 {VQ_MEDIA_1} 这样的位置一样多'],
  [/^ComfyUI LoadImage binding requires.*/s, '工作流的这个位置只能放图片'],
  [/^ComfyUI local workflow failed.*/s, '工作流运行出错，请到 ComfyUI 里查看原因'],
  [/^ComfyUI local task timed out.*/s, 'ComfyUI 在 10 分钟内没有做完'],
  [/^ComfyUI workflow completed without.*/s, '工作流没有保存任何图片或视频'],
  [/^LibTV project or node ID.*/s, '项目 ID 或节点 ID 不对'],
  [/^LibTV could not verify.*/s, 'LibTV 里找不到这个节点'],
  [/^Local executor output is empty.*/s, '没有得到文件，或者文件超过 500 MB'],
  [/^Plan A media exceeds.*/s, '素材太大：每个最多 500 MB，合起来最多 1 GB'],
  [/^Plan A upload outbox is full.*/s, '等待上传的文件太多，请先把它们交到云端'],
  [/^Pending upload output.*/s, '这台电脑上的文件已被改动或删除'],
  [/^Bundled ffprobe is missing.*/s, '这台电脑缺少检查视频的程序（ffprobe），结果没有交到云端'],
  [/^External job is already running.*/s, '这个任务正在运行'],
  [/^The job is not one of the account.*/s, '这个结果属于另一个账号，登录那个账号后会自动交到云端'],
  [/^fetch failed$/, '网络连接失败'],
  [/^HTTP (\d+)$/, '云端没有接受（HTTP $1），请稍后重试'],
  [/^Command failed: .*Format not on whitelist.*/s, '这种文件不能处理，请换成常见格式的视频或声音'],
  [/^Command failed: .*(?:does not contain any stream|matches no streams).*/s, '素材里没有需要的画面或声音'],
  // The command line says nothing to an author; what the program prints after it may.
  [/^Command failed: .*\n?/, '程序没有做完：'],
]

export function explainFailure(detail: string): string {
  // No pattern has the g flag, so test keeps no position from one call to the next.
  const [pattern, text] = TEXTS.find(([known]) => known.test(detail)) ?? []
  // Replacing keeps captures and what the pattern leaves over: HTTP 503 becomes 云端没有接受（HTTP
  // 503），请稍后重试. The last pattern lacks the s flag and takes just the first line, so "Command
  // failed: x", a line break and "disk full" become 程序没有做完：disk full.
  return pattern && text ? detail.replace(pattern, text) : wordedJimengFailure(detail)
}
