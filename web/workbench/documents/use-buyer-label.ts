import { useQuery } from '@tanstack/react-query';
import { useCallback } from 'react';
import type { ListedDocument } from '../../../shared/documents/document-types.ts';
import { queries } from '../../api/query-table.ts';

export type BuyerLabel = (document: Pick<ListedDocument, 'contactId' | 'payload'>) => string;

/** Whom documents are for. Where one lacks a name that the buyer may read, their owner knows them by another. */
export function useBuyerLabel(documents: readonly ListedDocument[]): BuyerLabel {
  const isOneUnnamed = documents.some(({ payload }) => !payload.buyer.name);
  const { data: chats } = useQuery({ ...queries.conversationChoices, enabled: isOneUnnamed });
  return useCallback(
    ({ contactId, payload }) => {
      if (payload.buyer.name) return payload.buyer.name;
      const chat = chats?.find((other) => other.contactId === contactId);
      return chat ? `${chat.contactName}（买方待补）` : '买方待补';
    },
    [chats],
  );
}
