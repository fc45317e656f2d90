import { useConfirm } from '@renderer/design/confirm'

/** 上传到云端 may as well be a backup: an author learns who can read the text then before it is too late. */
export function useShareQuestion(): (title: string) => Promise<boolean> {
  const confirm = useConfirm()
  return (title) =>
    confirm({
      title: '共享到云端拆书库',
      content: `《${title}》的拆书成果和原文全文会放进云端拆书库，所有账号都能获取。以后下架，已经获取的人仍会保留。`,
      positiveText: '共享',
    })
}
