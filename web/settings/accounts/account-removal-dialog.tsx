import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { accountRemovalConfirmation } from '../../../shared/accounts/account-removal.ts';
import type { Account } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { latestFailure } from '../../api/latest-failure.ts';
import { queryClient } from '../../api/query-client.ts';
import { bringIntoSight } from '../../ui/bring-into-sight.ts';
import { Button } from '../../ui/button.tsx';
import { Check } from '../../ui/check.tsx';
import { ConfirmDialog } from '../../ui/confirm-dialog.tsx';
import { Field, Input } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, Remark, StatusLine } from '../../ui/notes.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { RemovalCounts, RemovalRoutingRules } from './removal-scope.tsx';
import { useAccountRemoval } from './use-account-removal.ts';

interface AccountRemovalDialogProps {
  account: Account;
  onClose: () => void;
  /** What is left to say when the account's place on the page is gone. */
  onNotice: (text: string) => void;
}

/** Logs an account out, or removes it with everything stored under it. */
export function AccountRemovalDialog({ account, onClose, onNotice }: AccountRemovalDialogProps) {
  const { id, name, phone, status } = account;
  const [isDeleting, setIsDeleting] = useState(false);
  const [confirmation, setConfirmation] = useState('');
  const [isAcknowledged, setIsAcknowledged] = useState(false);
  const [isWithRules, setIsWithRules] = useState(false);
  const [question, setQuestion] = useState<'delete' | 'leave'>();

  const removal = useAccountRemoval(id, {
    onRemoved(isCleanupPending) {
      onClose();
      onNotice(
        isCleanupPending
          ? '账号已移除，本地文件清理将在重试或下次启动时继续。'
          : `账号“${name}”及其本机记录已删除。`,
      );
    },
    onChanged: () => setIsAcknowledged(false),
  });
  const logout = useMutation({
    mutationFn: () => apiClient.logoutAccount(id),
    onSuccess() {
      queryClient.invalidateQueries();
      onClose();
    },
  });

  const { impact, counts } = removal;
  const isBusy = logout.isPending || removal.isPending;
  const failure = latestFailure(logout, removal);
  const isLocked = isBusy || removal.isUnknown;
  const mayDelete =
    counts?.canDeleteHistory === true &&
    isAcknowledged &&
    accountRemovalConfirmation(phone || name, confirmation, Boolean(phone)) &&
    (counts.routingReferences === 0 || isWithRules);

  function close() {
    if (removal.isUnknown) setQuestion('leave');
    else if (!isBusy) onClose();
  }

  const manageActions = (
    <>
      <Button disabled={status === 'logged_out'} busy={logout.isPending} onClick={() => logout.mutate()}>
        {status === 'logged_out' ? '已退出，记录保留' : '退出登录，保留记录'}
      </Button>
      <Button disabled={isBusy || !counts} onClick={() => setIsDeleting(true)}>
        删除本机账号
      </Button>
    </>
  );
  const deleteActions = (
    <>
      <Button disabled={isLocked} onClick={() => setIsDeleting(false)}>
        返回
      </Button>
      <Button disabled={isLocked || !mayDelete} onClick={() => setQuestion('delete')}>
        {removal.isPending ? '正在删除…' : '删除本机账号'}
      </Button>
    </>
  );

  return (
    <Modal
      title={isDeleting ? '删除本机账号' : `管理账号 · ${name}`}
      width="large"
      onClose={close}
      actions={
        <>
          <Button disabled={isBusy} onClick={close}>
            取消
          </Button>
          {isDeleting ? deleteActions : manageActions}
        </>
      }
    >
      <div>
        <p className="strong">{name}</p>
        <p className="note">{phone || '此账号尚无关联手机号'}</p>
      </div>
      {isDeleting ? (
        <div className="stack" data-gap="tight">
          <p>删除后，此账号会从本软件中移除，并删除下列本机记录。重新扫码不会自动恢复这些本机记录。</p>
          <p className="note">
            {'手机 WhatsApp、其他账号、产品库、公司配置、独立共享客户资料及已有备份保留。'}
            {'已发送到客户手机的消息或文件不会撤回。'}
          </p>
        </div>
      ) : (
        <p>退出登录会保留所有记录。需要从列表中彻底移除账号时，可选择“删除本机账号”。</p>
      )}
      {impact.isFetching && <StatusLine busy>正在核对账号记录…</StatusLine>}
      {impact.error && !impact.isFetching && (
        <LoadError message={impact.error.message} onRetry={impact.refetch} />
      )}
      {counts && <RemovalCounts impact={counts} />}
      {isDeleting && counts && (
        <>
          <Remark tone="attention">
            <p className="strong">此操作不可在软件中撤销</p>
            <p>
              {'将退出该账号的登录、移除凭据，并清理该账号所属聊天、单据及上方列出的记录。'}
              {'尚未发送的消息会取消；正在发送时需等处理结束。'}
            </p>
          </Remark>
          <RemovalRoutingRules
            impact={counts}
            disabled={isLocked}
            isWithRules={isWithRules}
            onChange={setIsWithRules}
          />
          <Field label={phone ? '输入完整手机号（含国家码）确认' : '输入完整账号名称确认'}>
            <Input
              type={phone ? 'tel' : 'text'}
              autoComplete="off"
              placeholder={phone || name}
              disabled={isLocked}
              value={confirmation}
              onChange={(event) => setConfirmation(event.target.value)}
            />
          </Field>
          <Check
            checked={isAcknowledged}
            disabled={isLocked}
            onChange={(event) => setIsAcknowledged(event.target.checked)}
          >
            我已了解删除范围，确认删除此账号及所属本机记录
          </Check>
        </>
      )}
      {failure && (
        <div ref={bringIntoSight} className="stack">
          <AlertLine>{failure.message}</AlertLine>
          {removal.isUnknown && (
            <>
              <p>操作结果尚未确认，请重试同一次删除来核查；系统会返回原结果，避免重复操作。</p>
              <div>
                <Button onClick={removal.repeat}>重试并核查删除结果</Button>
              </div>
            </>
          )}
        </div>
      )}
      {question === 'delete' && counts && (
        <ConfirmDialog
          title="最后确认删除"
          message={`删除「${name}」及其所属本机记录？`}
          consequences={[
            `联系人 ${counts.contacts} 位、消息 ${counts.messages} 条、业务单据 ${counts.documents} 份及相关记录将删除。`,
            '不会注销手机上的 WhatsApp，也不会影响其他账号。',
            '已发送到客户的内容不会撤回，已有备份保留。',
          ]}
          confirmLabel="确认删除此账号"
          onClose={() => setQuestion(undefined)}
          onConfirm={() => {
            setQuestion(undefined);
            removal.remove(confirmation, isWithRules);
          }}
        />
      )}
      {question === 'leave' && (
        <ConfirmDialog
          title="删除结果尚未确认"
          message="账号可能已经删除，也可能仍在本机。关闭后可在账号列表中核对；确定不再核查并关闭吗？"
          confirmLabel="仍然关闭"
          intent="save"
          onClose={() => setQuestion(undefined)}
          onConfirm={() => {
            queryClient.invalidateQueries();
            onClose();
          }}
        />
      )}
    </Modal>
  );
}
