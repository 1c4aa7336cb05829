import { messageExplanationRepository } from '../../db/explanations/message-explanation-repository.ts';
import { explanationRoutes } from '../../routes/explanations.ts';
import { MessageExplanationService } from '../../services/explanations/message-explanation-service.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function explanationsFeature(base: Foundation): Feature {
  const explanations = messageExplanationRepository(base.database);
  const service = new MessageExplanationService({ ...base, explanations });
  return { name: 'explanations', routes: { '/api/v1': explanationRoutes(service) } };
}
