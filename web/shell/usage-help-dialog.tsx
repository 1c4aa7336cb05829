import { useQuery } from '@tanstack/react-query';
import { CircleQuestionMark } from 'lucide-react';
import { useState } from 'react';
import { queries } from '../api/query-table.ts';
import { useModelReadiness } from '../settings/ai-models/model-readiness.ts';
import { Button } from '../ui/button.tsx';
import { Fold } from '../ui/fold.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { Modal } from '../ui/modal.tsx';
import { RailButton } from './rail-button.tsx';

/** A short guide behind its button; `compact` is the button's form in the navigation. */
export function UsageHelpDialog({ compact = false }: { compact?: boolean }) {
  const [isOpen, setIsOpen] = useState(false);
  const open = () => setIsOpen(true);
  return (
    <>
      {compact ? (
        <RailButton
          icon={CircleQuestionMark}
          label="帮助"
          title="使用帮助"
          aria-label="使用帮助"
          onClick={open}
        />
      ) : (
        <Button onClick={open}>使用帮助</Button>
      )}
      {isOpen && <Guide onClose={() => setIsOpen(false)} />}
    </>
  );
}

function Guide({ onClose }: { onClose: () => void }) {
  const { open: openModels } = useModelReadiness();
  const { data: runtime } = useQuery(queries.runtime);
  return (
    <Modal title="Quorvel · 使用帮助" width="large" onClose={onClose}>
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
        <h3 className="heading">备份与恢复</h3>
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
    ],
  },
  {
    title: MODELS,
    paragraphs: [
      '到“设置 → 翻译与 AI → 模型管理”新增模型：选一个预设服务，填写它的 API Key，测试通过后设为默认，翻译等功能都会使用它。翻译时，消息文本会发送给你选择的服务商。',
    ],
  },
  {
    title: '3. 翻译与回复',
    paragraphs: [
      '在输入框上方选择客户语言，写好中文后点击翻译，再选择使用译文还是发送原文。点击消息下方的译文可以校对。',
      '在输入框写好内容，按 Enter 发送。图片、视频和文件可以选择、拖入或粘贴。没有发出的消息会留在窗口顶部，由你决定是否再次发送。',
    ],
  },
  {
    title: '4. 跟进',
    paragraphs: ['在消息上选择“设为下一步”，记下要做的事和提醒时间，到期的客户会排在会话列表最前面。'],
  },
];
