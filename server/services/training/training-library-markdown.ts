import type { TrainingLibraryEntry } from '../../db/training/training-library.ts';

const sections: [kind: TrainingLibraryEntry['kind'], heading: string][] = [
  ['policy', '## 政策（必须遵守）'],
  ['forbidden', '## 禁用语 / 红线'],
  ['qa', '## 标准问答对'],
  ['snippet', '## 口径片段'],
];

/** The library as a text that people and other programs can read. */
export function renderLibraryMarkdown(entries: readonly TrainingLibraryEntry[], exportedAt: string): string {
  const lines = [
    ...['# 自动回复训练库', '', `> 导出时间：${exportedAt}`, `> 条目总数：${entries.length}`, ''],
    '本文件由「Zentrel」插件导出，是该团队自动回复的语料。',
    '问答对用于匹配客户问法（“客户这么问 → 我们这么答”），口径片段用于改写，',
    ...['政策与禁用语是硬约束：命中禁用词的回复一律不自动发送。', ''],
  ];
  for (const [kind, heading] of sections) {
    const listed = entries.filter((entry) => entry.kind === kind);
    if (listed.length > 0) lines.push(heading, '', ...listed.flatMap(linesOf), '');
  }
  return lines.join('\n');
}

function linesOf({ kind, question, answer, tags }: TrainingLibraryEntry): string[] {
  const tagged = tags.length > 0 ? [`  - 标签：${tags.join(' / ')}`] : [];
  if (kind === 'qa') return [`### 客户问：${question}`, '', answer, '', ...tagged];
  if (kind === 'forbidden') {
    const scene = question && `（客户说到「${question}」即转人工）`;
    return [`- 禁用：\`${answer}\`${scene}`, ...tagged];
  }
  return [`- ${question && `**${question}**：`}${answer}`, ...tagged];
}
