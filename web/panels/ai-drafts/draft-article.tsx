import { type ReactNode, useState } from 'react';
import type { ReplyDraft } from '../../../shared/ai-drafts/draft.ts';
import { baseLanguage, draftLanguageParts } from '../../../shared/ai-drafts/draft-language.ts';
import { languageDisplay } from '../../../shared/translation/languages.ts';
import { Button } from '../../ui/button.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { useAiDraft } from './ai-draft-context.ts';
import styles from './ai-draft-panel.module.css';

const tones = { steady: '稳妥版', push: '推进版' };

interface DraftArticleProps {
  title: string;
  draft: ReplyDraft;
  aside?: ReactNode;
}

/** One of the two drafts, to be adopted or copied. */
export function DraftArticle({ title, draft, aside }: DraftArticleProps) {
  const { snapshot, isBusy, adopt } = useAiDraft();
  const [copied, setCopied] = useState<string>();
  if (!snapshot) return null;
  const { preference } = snapshot;
  const { customer, chinese } = draftLanguageParts(draft.text, preference);
  const label = languageName(preference.language);

  async function copy() {
    const isCopied = await navigator.clipboard.writeText(customer).then(
      () => true,
      () => false,
    );
    setCopied(isCopied ? `已复制${label}草稿` : '复制失败，请手动选择文字');
  }

  return (
    <article className={styles.side}>
      <div className="spread">
        <h2 className="heading" title={draft.note}>
          {title} · {tones[draft.tone]}
        </h2>
        {aside}
      </div>
      {customer ? (
        <div className={styles.text}>
          <p dir="auto">{customer}</p>
          {preference.bilingual && chinese && (
            <section className={styles.chinese} aria-label="中文对照">
              {chinese}
            </section>
          )}
        </div>
      ) : (
        <AlertLine>这份草稿没有所选语言，请重新生成。</AlertLine>
      )}
      <div className="row wrap">
        <Button
          size="small"
          kind={draft.tone === 'steady' ? 'primary' : undefined}
          disabled={isBusy || !customer}
          onClick={() => adopt(customer)}
        >
          采用{label} · 填入编辑
        </Button>
        <Button size="small" disabled={!customer} onClick={copy}>
          复制{label}
        </Button>
        <span className="note" role="status">
          {copied}
        </span>
      </div>
    </article>
  );
}

function languageName(language: string): string {
  const names: Record<string, string> = { en: '英文', zh: '中文' };
  return names[baseLanguage(language)] ?? languageDisplay(language).label;
}
