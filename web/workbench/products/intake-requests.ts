import { useIsMutating } from '@tanstack/react-query';

/** Of every write of the intake window. */
export const intakeMutationKey = ['product-intake'];

/** Until the server has answered, the window stays. */
export function useIsIntakeBusy(): boolean {
  return useIsMutating({ mutationKey: intakeMutationKey }) > 0;
}
