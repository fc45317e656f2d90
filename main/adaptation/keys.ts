const MAX_KEY_LENGTH = 200

/** `field` names the key to the user. */
export function checkedKey(value: string, field: string): string {
  const key = value.trim()
  if (!key) throw new Error(`${field}不能为空`)
  if (key.length > MAX_KEY_LENGTH || /\p{Cc}/u.test(key)) throw new Error(`${field}无效`)
  return key
}
