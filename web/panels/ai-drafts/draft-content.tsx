import { RefreshCw } from 'lucide-react';
import { Fragment, Suspense, useEffect, useState } from 'react';
import type { AiDraftSnapshot, DraftReference, DraftResult } from '../../../shared/ai-drafts/draft.ts';
import { useModelReadiness } from '../../settings/ai-models/model-readiness.ts';
import { ModelRequiredNotice } from '../../settings/ai-models/model-required-notice.tsx';
import { Button, TextButton } from '../../ui/button.tsx';
import { Check } from '../../ui/check.tsx';
import { Fold } from '../../ui/fold.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { useAiDraft } from './ai-draft-context.ts';
import styles from './ai-draft-panel.module.css';
import { DraftArticle } from './draft-article.tsx';

const KnowledgeReferenceDialog = onDemand(
  async () => (await import('../knowledge/knowledge-reference-dialog.tsx')).KnowledgeReferenceDialog,
);

/** From then on the user is told that the model still thinks. */
const SLOW_MS = 10_000;

export function DraftContent() {
  const { ready } = useModelReadiness();
  const { snapshot, isPending, error, generate } = useAiDraft();
  if (!ready) return <ModelRequiredNotice />;
  if (isPending) return <Writing key={snapshot?.generatedAt} snapshot={snapshot} />;
  const shownError = error ?? snapshot?.error;
  // The user gave it up, the chat went on, or another language was chosen: nothing has gone wrong.
  const isCancelled = !error && snapshot?.status === 'cancelled';
  const result = snapshot?.result;
  const again = result ? '重新生成' : shownError && !isCancelled ? '重试' : '生成草稿';
  return (
    <>
      {shownError &&
        (isCancelled ? (
          <StatusLine tone="attention">{shownError}</StatusLine>
        ) : (
          <AlertLine>{shownError}</AlertLine>
        ))}
      <div className={styles.columns}>
        {result && (
          <div className={styles.side}>
            <DraftArticle title="推荐草稿" draft={result.drafts[0]} aside={<BilingualChoice />} />
            <Fold form="line" title="查看另一份草稿">
              <DraftArticle title="另一种表达" draft={result.drafts[1]} />
            </Fold>
          </div>
        )}
        <div className={styles.side}>
          {result ? <Situation result={result} /> : <BilingualChoice />}
          <div className="row">
            <Button size="small" onClick={generate}>
              <RefreshCw />
              {again}
            </Button>
          </div>
        </div>
      </div>
    </>
  );
}

function Writing({ snapshot }: { snapshot: AiDraftSnapshot | undefined }) {
  const { cancel, hasCancelFailed } = useAiDraft();
  const [isSlow, setIsSlow] = useState(false);
  // Another window may have begun it a while ago.
  const since = snapshot?.status === 'running' ? snapshot.generatedAt : null;
  useEffect(() => {
    const elapsed = since ? Date.now() - Date.parse(since) : 0;
    const timer = setTimeout(() => setIsSlow(true), Math.max(0, SLOW_MS - elapsed));
    return () => clearTimeout(timer);
  }, [since]);
  return (
    <div className="spread">
      <StatusLine busy>{isSlow ? '正在思考…' : '正在阅读对话并整理依据…'}</StatusLine>
      {hasCancelFailed && <AlertLine>取消未完成，请重试</AlertLine>}
      <Button size="small" onClick={cancel}>
        取消生成
      </Button>
    </div>
  );
}

function BilingualChoice() {
  const { snapshot, isBusy, savePreference } = useAiDraft();
  return (
    <Check
      checked={snapshot?.preference.bilingual ?? false}
      disabled={isBusy}
      onChange={({ target }) => savePreference({ bilingual: target.checked })}
    >
      中文对照
    </Check>
  );
}

function Situation({ result }: { result: DraftResult }) {
  const { stage, stageReason, concern, missing, refs } = result;
  return (
    <section className={styles.side} aria-label="客户情况与依据">
      <h2 className="heading">客户情况与依据</h2>
      <p>
        <span className="note">阶段</span> <strong>{stage}</strong> · {stageReason}
      </p>
      <p>
        <span className="note">客户顾虑</span> {concern}
      </p>
      {missing.length > 0 && (
        <div>
          <span className="note">待问清楚</span>
          <ul className={styles.missing}>
            {missing.map((question) => (
              <li key={question}>{question}</li>
            ))}
          </ul>
        </div>
      )}
      {refs.length > 0 && <Sources refs={refs} />}
    </section>
  );
}

function Sources({ refs }: { refs: readonly DraftReference[] }) {
  const [openId, setOpenId] = useState<string>();
  return (
    <p className="note">
      依据：
      {refs.map(({ type, label, id }, index) => (
        <Fragment key={`${type} ${id ?? label}`}>
          {index > 0 && ' · '}
          {id ? <TextButton onClick={() => setOpenId(id)}>{label}</TextButton> : label}
        </Fragment>
      ))}
      {openId && (
        <Suspense>
          <KnowledgeReferenceDialog id={openId} onClose={() => setOpenId(undefined)} />
        </Suspense>
      )}
    </p>
  );
}
