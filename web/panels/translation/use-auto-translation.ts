import { useContext, useEffect, useEffectEvent, useReducer, useState } from 'react';
import { TRANSLATION_REST_MS } from '../../../shared/translation/translation-lease.ts';
import type { Message, Translation } from '../../../shared/types.ts';
import { useAiProviders, useTranslationPreference } from '../../api/queries.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { useModelReadiness } from '../../settings/ai-models/model-readiness.ts';
import { PageActiveContext } from '../../ui/page-active.ts';
import { useNowTicker } from '../../ui/use-now-ticker.ts';
import { knownTranslation, needsTranslation, type TranslationTarget } from './known-translation.ts';
import {
  acceptTranslation,
  requestTranslation,
  shownTranslation,
  stopWaiting,
  translationKey,
} from './message-translations.ts';

/** What is only scrolled past is not translated. */
const SETTLE_MS = 250;
const AT_ONCE = 2;
/** How long a request of the user's holds its connection. */
const WAIT_MS = 5000;

export type AutoTranslation = ReturnType<typeof useAutoTranslation>;

/**
 * The translations of an open conversation, as the owner prefers them. What customers wrote is translated by itself
 * while it is in sight; the caller says which messages are, oldest first.
 */
export function useAutoTranslation(inSight: readonly Message[]) {
  const { data: preference } = useTranslationPreference();
  const { translationProviderId: providerId } = useModelReadiness();
  const { data: models } = useAiProviders();
  const targetLanguage = preference?.targetLanguage ?? 'zh-CN';
  const model = models?.find(({ id }) => id === providerId)?.model;
  const target: TranslationTarget = { targetLanguage, providerId, model };
  const isOn = useContext(PageActiveContext) && preference?.autoTranslate && model !== undefined;
  const [requests] = useState(() => new AutomaticRequests());
  useTranslationChanges();
  // What a server left unfinished is not pending for ever, and nothing else would draw that or ask for it.
  const now = useNowTicker();

  const translateInSight = useEffectEvent(() => requests.replace(inSight, target));
  const idsInSight = inSight.map(({ id }) => id).join();
  useEffect(() => {
    if (!isOn) return;
    // Each translation that comes moves others out of sight; those that stay go on waiting for their turn.
    requests.keepOnly(idsInSight.split(','));
    const timer = setTimeout(() => translateInSight(), SETTLE_MS);
    return () => clearTimeout(timer);
  }, [isOn, idsInSight, now, targetLanguage, providerId, model, requests]);
  useEffect(
    () => () => {
      requests.stop();
      stopWaiting();
    },
    [isOn, targetLanguage, providerId, model, requests],
  );

  return {
    showSource: preference?.showTranslationSource ?? false,
    result: (message: Message) => shownTranslation(message, target),
    /** Whether the user can ask for a translation that nobody has made yet. */
    isWanting: (message: Message) =>
      needsTranslation(message, targetLanguage) && !shownTranslation(message, target),
    request(message: Message) {
      requestTranslation(message, target);
      setTimeout(() => stopWaiting(translationKey(message, target)), WAIT_MS);
    },
    accept: (message: Message, translation: Translation) => acceptTranslation(message, translation),
  };
}

/**
 * Asks for each message until it is settled: after a failure, the server's own included, only the user asks again.
 */
class AutomaticRequests {
  readonly #asked = new Set<string>();
  #waiting: { message: Message; target: TranslationTarget }[] = [];
  #running = 0;

  replace(messages: readonly Message[], target: TranslationTarget): void {
    this.#waiting = messages
      .filter((message) => isUntranslated(message, target))
      .map((message) => ({ message, target }));
    while (this.#running < AT_ONCE && this.#waiting.length > 0) this.#work();
  }

  keepOnly(messageIds: readonly string[]): void {
    this.#waiting = this.#waiting.filter(({ message }) => messageIds.includes(message.id));
  }

  /** What is then on its way may not have reached the server yet, so it counts as not asked for. */
  stop(): void {
    this.#waiting = [];
    this.#asked.clear();
  }

  async #work(): Promise<void> {
    this.#running += 1;
    for (let next = this.#waiting.shift(); next; next = this.#waiting.shift()) {
      const key = JSON.stringify(translationKey(next.message, next.target));
      if (this.#asked.has(key)) continue;
      this.#asked.add(key);
      if (hasJustFailed(next.message, next.target)) continue;
      if (!(await requestTranslation(next.message, next.target, true))) this.#asked.delete(key);
    }
    this.#running -= 1;
  }
}

/** The server has begun by itself with what has just come in: that is pending, and needs no second request. */
function isUntranslated(message: Message, target: TranslationTarget): boolean {
  const shown = shownTranslation(message, target);
  const isMissing = !shown || shown.status === 'failed';
  const isFromCustomer = message.direction === 'inbound' && !message.imported;
  return isMissing && isFromCustomer && needsTranslation(message, target.targetLanguage);
}

function hasJustFailed(message: Message, target: TranslationTarget): boolean {
  const known = knownTranslation(message, target);
  return known?.status === 'failed' && Date.now() - Date.parse(known.updatedAt) < TRANSLATION_REST_MS;
}

function useTranslationChanges(): void {
  const [, drawAnew] = useReducer((changes: number) => changes + 1, 0);
  useEffect(
    () =>
      queryClient.getQueryCache().subscribe(({ query }) => {
        if (query.queryKey[0] === queryKeys.messageTranslations[0]) drawAnew();
      }),
    [],
  );
}
