import { useQuery } from '@tanstack/react-query';
import { useAccounts } from '../api/queries.ts';
import { queries } from '../api/query-table.ts';
import { wasEverLinked } from '../first-run/first-run-state.ts';
import { useModelReadiness } from '../settings/ai-models/model-readiness.ts';
import { Button } from '../ui/button.tsx';
import { Fold } from '../ui/fold.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { Modal } from '../ui/modal.tsx';
import { useShell } from './shell-context.ts';

/** What there is to do, step by step. */
export function UsageHelpDialog({ onClose }: { onClose: () => void }) {
  const { open: openModels } = useModelReadiness();
  const { data: runtime } = useQuery(queries.runtime);
  const { data: accounts = [] } = useAccounts();
  const { openFirstRun, linkAccount } = useShell();

  function openFirstSteps() {
    onClose();
    openFirstRun();
    // The steps begin with a linked number, and open as soon as there is one.
    if (!accounts.some(wasEverLinked)) linkAccount();
  }

  return (
    <Modal title="Quorvel · 使用帮助" width="large" onClose={onClose}>
      <div>
        <Button onClick={openFirstSteps}>打开三步配置向导</Button>
      </div>
      {topics.map(({ title, paragraphs }) => (
        <section key={title} className="stack" data-gap="tight">
          <h3 className="heading">{title}</h3>
          {paragraphs.map((paragraph) => (
            <p key={paragraph} className="soft">
              {paragraph}
            </p>
          ))}
          {title === MODELS && (
            <div>
              <Button
                onClick={() => {
                  onClose();
                  openModels();
                }}
              >
                配置免费模型
              </Button>
            </div>
          )}
        </section>
      ))}
      <Fold title="数据位置、备份与恢复">
        <h3 className="heading">数据保存在哪里</h3>
        <p className="soft">
          安装版的数据在用户应用数据文件夹 Ostrel 下的 .data 中，便携版保存在自己的 .data
          中。聊天、模型密钥、账号登录和单据都留在本机，密钥加密保存。
        </p>
        <p className="soft">
          当前数据库：
          {runtime ? <LatinText text={runtime.storage.database} /> : '正在读取…'}
        </p>
        <h3 className="heading">4. 备份与恢复</h3>
        <p className="soft">
          到“设置 → 诊断与备份”立即备份，可选择 U 盘或云同步文件夹；默认保留 7 份，保存在用户应用数据文件夹
          Ostrel 下的 backup 中。可从列表恢复，也可导出 ZIP
          带到另一台电脑。恢复前会先做一份保护备份，完成后需重启。备份包含账号登录和解密密钥，请妥善保管。
        </p>
        <p className="soft">
          卸载软件会保留数据和账号登录，卸载程序没有删除数据的选项。更换电脑前请先导出备份，只搬走安装包不会带走数据。
        </p>
      </Fold>
    </Modal>
  );
}

const MODELS = '2. 配置自己的模型';

const topics = [
  {
    title: '1. 网络检测与关联',
    paragraphs: [
      '关联前先检测能否连接 WhatsApp。需要本地代理时，到“设置 → 接入与端口 → 网络代理”填写，保存后立即生效，不用重启。',
      '用手机 WhatsApp 的“已关联的设备”扫描二维码；也可以填写手机号，再在手机上输入 8 位配对码。',
      '关闭桌面窗口后，程序在托盘继续运行；要结束程序，请在托盘菜单选择“退出”。',
    ],
  },
  {
    title: MODELS,
    paragraphs: [
      '到“设置 → 翻译与 AI → 模型管理”新增模型：选一个预设服务，填写它的 API Key，测试通过后设为默认，翻译、消息解释、AI 草稿和文档抽取都会使用它。',
      '翻译时，消息文本会发送给你选择的服务商。AI 草稿未经你确认，不会发送。',
    ],
  },
  {
    title: '3. 翻译与回复',
    paragraphs: [
      '在输入框上方选择客户语言，写好中文后点击翻译，再选择使用译文还是发送原文。点击消息下方的译文可以校对。',
      '采用 AI 草稿时，只有客户语言的内容会填入输入框，核对后再发送。',
      '在输入框写好内容，按 Enter 发送。图片、视频和文件可以选择、拖入或粘贴。没有发出的消息会留在窗口顶部，由你决定是否再次发送。',
    ],
  },
  {
    title: '4. 报价与跟进',
    paragraphs: [
      '在聊天输入区选择“新建单据”，选产品并核算价格。发送单据前，请核对数量、价格和条款。',
      '人工设置的客户阶段与系统发出的报价分开显示，互不改写。',
      '在消息上选择“设为下一步”，记下要做的事和提醒时间，到期的客户会排在会话列表最前面。下一步与客户任务的内容和到期时间都相同时，只算一件事。',
    ],
  },
];
