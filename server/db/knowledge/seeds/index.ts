import type { KnowledgeData } from '../../../../shared/knowledge/knowledge.ts';
import { stableId } from '../../crm/stable-id.ts';
import { sopSeeds } from './sops.ts';
import { termSeeds } from './terms.ts';

/** What every owner sees from the start. Changes reach new databases only: the rows are written once. */
export const sharedKnowledgeSeeds: KnowledgeData[] = [...termSeeds, ...sopSeeds];

/** The same id for the same term, stage or scene in every installation: owners' copies point to it. */
export function knowledgeSeedId(data: KnowledgeData): string {
  return stableId(`vorn-knowledge-v1:${data.kind}:${seedName(data)}`, 'a');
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
