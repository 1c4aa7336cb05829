import { createHash } from 'node:crypto';
import type { KnowledgeData } from '../../../../shared/knowledge/knowledge.ts';
import { sopSeeds } from './sops.ts';
import { termSeeds } from './terms.ts';

/** What every owner sees from the start. Changes reach new databases only: the rows are written once. */
export const sharedKnowledgeSeeds: KnowledgeData[] = [...termSeeds, ...sopSeeds];

/**
 * The same id for the same term, stage or scene in every installation: owners' copies point to it.
 * The digits have the form of a name-based UUID.
 */
export function knowledgeSeedId(data: KnowledgeData): string {
  const hash = createHash('sha256')
    .update(`vorn-knowledge-v1:${data.kind}:${seedName(data)}`)
    .digest('hex');
  return [
    hash.slice(0, 8),
    hash.slice(8, 12),
    `5${hash.slice(13, 16)}`,
    `a${hash.slice(17, 20)}`,
    hash.slice(20, 32),
  ].join('-');
}

function seedName(data: KnowledgeData): string {
  switch (data.kind) {
    case 'term':
      return data.term;
    case 'sop':
      return data.stage;
    case 'case':
      return data.scene;
  }
}
