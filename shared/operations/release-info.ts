/** What this build is. It travels with the program, so that it can be read without a connection. */
export const releaseInfo = {
  version: '0.1.18',
  date: '2026-11-27',
  channel: '本地验收版',
  notes: [
    '多个 WhatsApp 账号可以同时在线，各自保存会话、联系人和登录状态。',
    '消息先写入本机发送队列再发出，断电或断网后不会丢失，也不会自动重复发送。',
    '没有发出或状态不明的消息留在窗口顶部，由你核对后决定重试、重新发送或标记为已发送。',
    '历史同步和聊天文件导入统一在任务中心查看，关闭界面后继续执行。',
    '从手机导出的聊天记录重复导入时不会产生重复消息。',
    '后台任务只在软件运行期间执行，重新启动后需要核对中断的任务。',
    '本安装包不会自行安装更新，新版本由你下载后安装。',
  ],
};
