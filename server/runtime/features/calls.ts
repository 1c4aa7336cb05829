import { callRoutes } from '../../routes/calls.ts';
import { CallTranscribeService } from '../../services/calls/call-transcribe-service.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function callsFeature({ config }: Foundation): Feature {
  const calls = new CallTranscribeService({ config });
  return {
    name: 'calls',
    routes: { '/api/v1/call-transcribe': callRoutes({ calls }) },
    close: () => calls.dispose(),
  };
}
