import { ChevronDown, ChevronUp, Sparkles } from 'lucide-react';
import { Suspense, useEffect, useRef } from 'react';
import { isFocusLost } from '../../ui/focus-place.ts';
import { StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { PrivateMark } from '../../ui/private-mark.tsx';
import { useAiDraft } from './ai-draft-context.ts';
import styles from './ai-draft-panel.module.css';

const DraftContent = onDemand(async () => (await import('./draft-content.tsx')).DraftContent);

/** A strip between messages and composer, which opens upwards and shows what a model would answer. */
export function AiDraftPanel() {
  const { snapshot, isPending, isOpen, toggle } = useAiDraft();
  const strip = useRef<HTMLButtonElement>(null);
  // What asks for a first draft goes once it is pressed. The draft comes right after the strip.
  useEffect(() => {
    if (isOpen && isFocusLost()) strip.current?.focus({ preventScroll: true });
  }, [isOpen]);

  return (
    <section className={styles.panel} aria-label="AI 草稿">
      <button ref={strip} type="button" className={styles.strip} aria-expanded={isOpen} onClick={toggle}>
        <Sparkles size={16} />
        {stripWords(isPending, Boolean(snapshot?.result))}
        <span className="push row">
          {isOpen && <PrivateMark>仅你可见 · 中文不发送，采用后请确认发送</PrivateMark>}
          {isOpen ? <ChevronDown size={16} /> : <ChevronUp size={16} />}
        </span>
      </button>
      {isOpen && (
        <div className={styles.body}>
          <Suspense fallback={<StatusLine busy>正在打开草稿…</StatusLine>}>
            <DraftContent />
          </Suspense>
        </div>
      )}
    </section>
  );
}

function stripWords(isPending: boolean, hasResult: boolean): string {
  if (isPending) return 'AI 正在准备草稿';
  return hasResult ? 'AI 有一份草稿' : 'AI 草稿 · 点击展开';
}
