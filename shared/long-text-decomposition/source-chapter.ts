/** A chapter as a job receives it. It has no further member, since every one enters the job's source hash. */
export interface LongTextSourceChapter {
  id: string
  title: string
  text: string
  volume?: string
}
