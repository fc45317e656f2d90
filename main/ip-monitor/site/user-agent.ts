const PIECES = [/^Mozilla\/5\.0 \([^)]*\)/, /AppleWebKit\/[\d.]+/, /Chrome\/[\d.]+/, /Safari\/[\d.]+/]

/** That of an ordinary browser, without the names that a program adds to it. */
export function ipLoginUserAgent(userAgent: string): string {
  const [platform, engine, browser, compatible] = PIECES.map((piece) => piece.exec(userAgent)?.[0])
  if (!platform || !engine || !browser || !compatible) throw new Error('无法初始化红果登录浏览器，请重启应用')
  return `${platform} ${engine} (KHTML, like Gecko) ${browser} ${compatible}`
}
