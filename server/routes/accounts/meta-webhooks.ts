import { type Request, Router } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import { rawBody } from '../../http/raw-body.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import type { MetaProvider } from '../../providers/meta-provider.ts';

const BODY_LIMIT_BYTES = 2 * 1024 * 1024;

/**
 * Where Meta reports what happens on our users' numbers. Nobody logs in here: the path holds a secret, and every delivery
 * is signed. The signature is that of the bytes, so this has to come before the parser of JSON bodies.
 */
export function metaWebhookRoutes({
  meta,
}: {
  meta: Pick<MetaProvider, 'verifyWebhookSubscription' | 'handleWebhook'>;
}): Router {
  const router = Router();
  router.get(
    '/:webhookKey',
    asyncRoute(async (request, response) => {
      const challenge = queryText(request, 'hub.challenge');
      const isVerified =
        challenge !== '' &&
        (await meta.verifyWebhookSubscription(
          routeParam(request.params.webhookKey),
          queryText(request, 'hub.mode'),
          queryText(request, 'hub.verify_token'),
        ));
      response
        .status(isVerified ? 200 : 403)
        .type('text/plain')
        .send(isVerified ? challenge : 'Verification failed');
    }),
  );
  router.post(
    '/:webhookKey',
    rawBody({ types: 'application/json', limit: BODY_LIMIT_BYTES }),
    asyncRoute(async (request, response) => {
      if (!Buffer.isBuffer(request.body)) {
        const message = 'Meta webhook requires an application/json body';
        throw new DomainError('META_WEBHOOK_RAW_BODY_REQUIRED', 400, message);
      }
      const key = routeParam(request.params.webhookKey);
      await meta.handleWebhook(key, request.get('x-hub-signature-256'), request.body);
      response.type('text/plain').send('EVENT_RECEIVED');
    }),
  );
  return router;
}

/** A query value that is given once; anything else is as good as none. */
function queryText({ query }: Request, name: string): string {
  const value = query[name];
  return typeof value === 'string' ? value : '';
}
