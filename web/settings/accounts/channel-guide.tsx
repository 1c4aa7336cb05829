import { Fold } from '../../ui/fold.tsx';
import { Table } from '../../ui/lists/table.tsx';
import { Remark } from '../../ui/notes.tsx';
import styles from './channel-guide.module.css';

const differences = [
  ['接入身份', '普通 WhatsApp 或 WhatsApp Business 账号，作为关联设备登录', 'Meta 商业账户下的官方号码'],
  ['费用构成', '无通道费用', '按 Meta 的消息计费规则收费'],
  ['联系人与历史', '可读取手机提供的联系人和部分历史', '不提供通讯录、接入前的历史和客户发来的附件'],
  ['主动联系', '可直接发起，频繁联系陌生人有封号风险', '24 小时服务窗口外须使用已审核的模板'],
  ['稳定性与合规', '非官方协议，可能断开或受限', '官方接口，受 Meta 商业政策约束'],
  ['多账号', '每个号码各自关联一部手机', '一个商业账户可管理多个号码'],
  ['同一号码共存', '同一号码不应同时在两个通道运行', '迁入后，手机上的原账号可能无法继续使用'],
] as const;

const tracks = [
  {
    name: 'WhatsApp Web',
    steps: [
      '在账号管理中添加账号，选择 WhatsApp Web 通道。',
      '确认非官方通道的风险提示。',
      '用电话号码配对或扫描二维码，关联手机。',
      '状态显示“在线”后即可收发消息。',
    ],
  },
  {
    name: 'Meta Cloud API',
    steps: [
      '在 Meta 后台准备 App、WABA、号码和长期有效的 Access Token。',
      '在本页保存 Meta App，并把 Webhook 回调地址填入 Meta 后台。',
      '创建 Meta 账号，在本页填写它的号码配置。',
      '点击“验证并恢复连接”，再发一条测试消息确认收发。',
    ],
  },
];

const migrations = [
  ['免费转官方', '原账号的聊天和客户资料保留在本机；官方账号从新的会话开始，不带入手机历史。'],
  ['官方转免费', '号码须先在 Meta 后台解除绑定，并在手机上重新注册，才能扫码关联。'],
  ['混合共存', '不同号码可分别使用两种通道；新线索按路由规则分配账号。'],
] as const;

/** Explains both channels to someone who has to choose. */
export function ChannelGuide() {
  return (
    <div>
      <Fold title="通道能力差别">
        <Table>
          <thead>
            <tr>
              <th>项目</th>
              <th>WhatsApp Web（非官方）</th>
              <th>Meta 标准 API（官方）</th>
            </tr>
          </thead>
          <tbody>
            {differences.map(([subject, web, meta]) => (
              <tr key={subject}>
                <td className="soft no-wrap">{subject}</td>
                <td>{web}</td>
                <td>{meta}</td>
              </tr>
            ))}
          </tbody>
        </Table>
      </Fold>
      <Fold title="接入操作步骤">
        <div className={styles.tracks}>
          {tracks.map(({ name, steps }) => (
            <div key={name}>
              <h4 className="strong">{name}</h4>
              <ol>
                {steps.map((step) => (
                  <li key={step}>{step}</li>
                ))}
              </ol>
            </div>
          ))}
        </div>
      </Fold>
      <Fold title="切换与共存影响">
        {migrations.map(([change, effect]) => (
          <p key={change}>
            <span className="strong">{change}：</span>
            {effect}
          </p>
        ))}
        <Remark tone="attention">
          请勿让同一号码同时在两个通道运行：消息可能只到达其中一边，账号也可能被强制下线。
        </Remark>
      </Fold>
      <Fold title="凭据边界">
        <p>App Secret、Verify Token 和 Access Token 加密保存在本机，页面只显示末四位，不会出现在日志中。</p>
        <p>请勿把凭据发送到聊天或截图中。怀疑泄露时，先在 Meta 后台重新生成，再到这里更新。</p>
      </Fold>
    </div>
  );
}
