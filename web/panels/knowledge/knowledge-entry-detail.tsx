import type { ReactNode } from 'react';
import type { KnowledgeEntry } from '../../../shared/knowledge/knowledge.ts';
import type { KnowledgeData, KnowledgeSource } from '../../../shared/knowledge/knowledge-schema.ts';
import { ExternalLink } from '../../ui/button.tsx';
import styles from './knowledge.module.css';

export function KnowledgeEntryDetail({ entry }: { entry: KnowledgeEntry }) {
  const { data, active, review } = entry;
  return (
    <>
      <div className="note">
        <p>仅自己可见 · 不会填入或发送</p>
        {data.kind === 'sop' && <p>场景 SOP 仅供手动参考；确认启用后 AI 仍不检索，也不自动遵循。</p>}
        {data.kind !== 'sop' && review.status === 'pending' && <p>待整理 · 确认后才参与 AI 检索。</p>}
        {!active && <p>此条目已停用，不参与检索与提示。</p>}
      </div>
      <Content data={data} />
      <Source source={data.source} />
    </>
  );
}

function Content({ data }: { data: KnowledgeData }) {
  switch (data.kind) {
    case 'term':
      return (
        <>
          <p className="strong">{data.short}</p>
          <p>{data.detail}</p>
          {data.related.length > 0 && <p className="note">相关：{data.related.join(' · ')}</p>}
        </>
      );
    case 'sop':
      return (
        <>
          <Part title="客户可能问" lines={data.customerMayAsk} />
          <Part title="你应该问" lines={data.youShouldAsk} />
          <Part title="易踩的坑" lines={data.pitfalls} />
          <Part title="执行清单" lines={data.checklist} />
        </>
      );
    case 'case':
      return (
        <>
          <Part title="客户表达（改写）">{data.customerSay}</Part>
          <Part title="卡点">{data.blocker}</Part>
          <Part title="参考应对建议">{data.response}</Part>
          <p className="note">原案结果：{data.result} · 建议话术不代表原案当事人的原话或做法。</p>
          <Part title="可复用表达" lines={data.reusableLines} />
        </>
      );
  }
}

function Part({
  title,
  lines,
  children,
}: {
  title: string;
  lines?: readonly string[];
  children?: ReactNode;
}) {
  return (
    <section className="stack" data-gap="tight">
      <h3 className="heading">{title}</h3>
      {children && <p>{children}</p>}
      {lines && <KnowledgeLines lines={lines} />}
    </section>
  );
}

export function KnowledgeLines({ lines }: { lines: readonly string[] }) {
  return (
    <ul className={styles.lines}>
      {lines.map((line, place) => (
        <li key={place}>{line}</li>
      ))}
    </ul>
  );
}

function Source({ source: { author, title, url } }: { source: KnowledgeSource }) {
  return (
    <footer className="note">
      来源：{author} · {url ? <ExternalLink href={url}>{title}</ExternalLink> : title}
    </footer>
  );
}
