function words(list: string): readonly string[] {
  return list.trim().split(/\s+/)
}

/** Words that tell of something concrete happening. */
export const COMMON_EVENT_SIGNALS = words(`
  发现 决定 拿出 签字 拒绝 答应 反击 揭穿 救 抢 卖 买 谈成 成交 调查 锁定 出现 赶来
  曝光 选择 离开 靠近 牵手 拥抱 吻 照顾 公开 试探 告白 道歉 弥补 护 追 求 跟踪 审问
  验证 诊断 谈判 救场 阻止 改变 分家 搬离 种下 售卖 承包 雇佣 修路 建厂 举报 查封 垫付
  祭拜 签下 分红 接单 开除 拆分 打样 质检 交付 采购 断供 调运 验收 追加 升级 挖人 直营
  加盟 穿越 领到 换 带回 出演 试演 办理 供货
`)

/** Words that tell of the story having moved. */
export const COMMON_PROGRESS_SIGNALS = words(`
  结果 成了 到手 改变 翻脸 误会 证据 线索 身份 关系 资源 订单 契约 真相 局势 代价 心动
  越界 嫌疑 危险 规则 任务 升级 声誉 职位 受益 产出 补偿 边界 作废 失败 成功 停住 暂缓
  保住 落地 落定 认下 承认 站出来 动摇 松口 拆穿 查明 确认 失去 拿回 两界物价差 片酬账
  演艺成就 家庭营生 储物空间
`)
