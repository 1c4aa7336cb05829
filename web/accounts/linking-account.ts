import { useQuery } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import type { Account } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { queries } from '../api/query-table.ts';
import { formatLocalDateTime } from '../format/dates.ts';
import { useNowTicker } from '../ui/use-now-ticker.ts';
import { showAccount } from './cached-accounts.ts';
import { loginRiskAccepted, rememberLoginRisk } from './linking-storage.ts';

let creation: Promise<Account> | undefined;

/** Makes the account for a number that is to be linked. Who asks while one is being made gets the same one. */
export function createLinkingAccount(): Promise<Account> {
  creation ??= create().finally(() => {
    creation = undefined;
  });
  return creation;
}

/** As it was first asked for, until there is an answer: it may have been made though that was lost. */
let wanted: Parameters<typeof apiClient.createAccount>[0] | undefined;

async function create(): Promise<Account> {
  wanted ??= {
    name: `WhatsApp ${formatLocalDateTime(new Date().toISOString())}`,
    provider: 'whatsapp_web',
    riskAccepted: true,
    requestId: crypto.randomUUID(),
  };
  const account = await apiClient.createAccount(wanted);
  wanted = undefined;
  // The user has found it in the list and linked it since: now another one is meant.
  if (account.status !== 'unconfigured') return create();
  await showAccount(account);
  return account;
}

/** The user knows the risk of the unofficial channel: said on this page only, or remembered for the account. */
type Risk = 'open' | 'accepted' | 'remembered' | 'not-remembered';

export type LinkingAccount = ReturnType<typeof useLinkingAccount>;

/** Which account a page links: a given one, one that its user picks, or a new one that the first action makes. */
export function useLinkingAccount(givenId: string | undefined) {
  const accounts = useQuery({
    ...queries.accounts,
    refetchInterval: 1000,
  });
  // What was just read is never older than the clock: a code with a minute left doesn't begin at 61 seconds.
  const now = Math.max(useNowTicker(500), accounts.dataUpdatedAt);
  const linkable = accounts.data?.filter(({ provider }) => provider === 'whatsapp_web');
  const [accountId, setAccountId] = useState(givenId);
  const [isNewWanted, setIsNewWanted] = useState(false);
  const [risk, setRisk] = useState<Risk>(() => rememberedRisk(givenId));
  const made = useRef<Promise<Account>>(undefined);
  const isThere = useIsThere();

  const account = linkable?.find(({ id }) => id === accountId);
  const isChoosing = !accountId && !isNewWanted && linkable !== undefined && linkable.length > 0;

  function remember(id: string) {
    setRisk(rememberLoginRisk(id) ? 'remembered' : 'not-remembered');
  }

  /** The account to link. However often it is asked for, one page makes one account. */
  async function ensureAccount(): Promise<Account> {
    if (!linkable || isChoosing) throw new Error('请先读取账号并选择继续关联或添加另一账号');
    if (risk === 'open') throw new Error('请先勾选「我已了解上述风险」');
    if (accountId && !account) throw new Error('待关联账号已不存在，请返回账号管理');
    const wanted = account ?? (await newAccount());
    if (!isThere()) throw new Error('本次关联已关闭；账号已保留，可重新打开继续。');
    setAccountId(wanted.id);
    remember(wanted.id);
    return wanted;
  }

  function newAccount(): Promise<Account> {
    made.current ??= createLinkingAccount().catch((error) => {
      made.current = undefined;
      throw error;
    });
    return made.current;
  }

  return {
    now,
    accounts,
    linkable,
    account,
    isChoosing,
    /** An action that needs an account can be taken. */
    isReady: linkable !== undefined && !isChoosing && risk !== 'open',
    /** What the user has to do before that. */
    firstStep: firstStep(isChoosing, risk),
    risk,
    ensureAccount,
    choose(id: string) {
      setAccountId(id);
      setRisk(rememberedRisk(id));
    },
    chooseNew: () => setIsNewWanted(true),
    acceptRisk(isAccepted: boolean) {
      if (isAccepted && accountId) remember(accountId);
      else setRisk(isAccepted ? 'accepted' : 'open');
    },
  };
}

function firstStep(isChoosing: boolean, risk: Risk): string | undefined {
  if (isChoosing) return '请先选择要关联的账号';
  return risk === 'open' ? '请先确认下方风险提示' : undefined;
}

function rememberedRisk(accountId: string | undefined): Risk {
  return loginRiskAccepted(accountId) ? 'remembered' : 'open';
}

/** Whether the part of the page that asks is still there: an answer that comes later changes nothing. */
export function useIsThere(): () => boolean {
  const isThere = useRef(false);
  useEffect(() => {
    isThere.current = true;
    return () => {
      isThere.current = false;
    };
  }, []);
  return () => isThere.current;
}
