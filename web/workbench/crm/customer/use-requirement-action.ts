import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import {
  type RequirementAction,
  requirementActionSchema,
} from '../../../../shared/crm/customer-requirements.ts';
import { apiClient } from '../../../api/api-client.ts';
import { queryKeys } from '../../../api/query-keys.ts';
import type { CustomerScope } from '../../../api/query-table.ts';
import { RepeatableRequest } from '../../../api/repeatable-request.ts';
import { ApiError } from '../../../api/request.ts';
import { checked } from '../../../format/field-words.ts';

export type RequirementChange = Pick<RequirementAction, 'action' | 'field' | 'value'> &
  Partial<Pick<RequirementAction, 'messageId' | 'candidateId' | 'replaceConfirmed'>>;

interface Needs {
  scope: CustomerScope;
  place: { accountId: string; conversationId: string };
  /** Of the record as it is shown; 0 without one. */
  version: number;
  onSaved: () => void;
}

/**
 * Changes what is wanted in one conversation. The same change again after a lost answer is the same request, made from
 * the same version: the server then answers it as it did the first time.
 */
export function useRequirementAction({ scope, place, version, onSaved }: Needs) {
  const queryClient = useQueryClient();
  const [request] = useState(() => new RepeatableRequest());
  const attempt = useRef({ requestId: '', expectedVersion: 0 });
  return useMutation({
    async mutationFn(change: RequirementChange) {
      const requestId = request.idFor(change);
      if (attempt.current.requestId !== requestId) attempt.current = { requestId, expectedVersion: version };
      const action = checked(requirementActionSchema, { ...place, ...change, ...attempt.current });
      return apiClient.customerRequirementAction(scope.customerId, action);
    },
    onSuccess() {
      request.forget();
      onSaved();
    },
    onError(error) {
      // Refused as it stands: what follows is a new request, made from the version that is read now.
      if (error instanceof ApiError && error.code?.startsWith('REQUIREMENTS_')) request.forget();
    },
    onSettled: () => queryClient.invalidateQueries({ queryKey: queryKeys.customerRequirements(scope) }),
  });
}
