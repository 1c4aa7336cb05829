/*
 * Builds the frame around the pages and decides what may show at each moment. The start gate comes
 * first: until it reports ready, there is just the start screen or the settings, and the rail, the
 * usual notices, the linking and the quotation workbench wait. After that the shell's state takes
 * over: `linking` hides the app beneath the linking page, and `quotation` lays the workbench over
 * the current page. Both of those screens load on demand behind Suspense.
 */
import { Suspense, useEffect, useRef, useState } from 'react';
import type { Account } from '../../shared/types.ts';
import { useAccounts } from '../api/queries.ts';
import { useRealtimeEvents } from '../api/use-realtime-events.ts';
import { BackupReminder } from '../data-safety/backup-reminder.tsx';
import { FirstSteps } from '../first-run/first-steps.tsx';
import { QuotationExpiryNotice } from '../notices/quotation-expiry-notice.tsx';
import { SendQueueGate } from '../notices/send-queue-gate.tsx';
import { SendingNotices } from '../notices/sending-notices.tsx';
import { UpdateNotice } from '../notices/update-notice.tsx';
import { ModelReadinessProvider } from '../settings/ai-models/model-readiness-provider.tsx';
import { Modal } from '../ui/modal.tsx';
import { useLayer, useReturnFocus } from '../ui/modal-stack.ts';
import { StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { PageActiveContext } from '../ui/page-active.ts';
import { useDocumentWindow } from '../workbench/documents/use-document-window.tsx';
import styles from './app-shell.module.css';
import { rememberEvent } from './last-event.ts';
import { NavigationRail } from './navigation-rail.tsx';
import { OverPage } from './over-page.tsx';
import { useShell } from './shell-context.ts';
import { ShellPages } from './shell-pages.tsx';
import { ShellProvider } from './shell-provider.tsx';
import { StartNotice, StartScreen } from './start-screen.tsx';
import { useStartGate } from './use-start-gate.ts';

const AccountLinkingPage = onDemand(
  async () => (await import('../accounts/account-linking-page.tsx')).AccountLinkingPage,
);

const NewQuotation = onDemand(
  async () => (await import('../workbench/quotation/editor/new-quotation.tsx')).NewQuotation,
);

/** Everything that the user sees around the pages. */
export function AppShell() {
  return (
    <ShellProvider>
      <ModelReadinessProvider>
        <Frame />
      </ModelReadinessProvider>
    </ShellProvider>
  );
}

/**
 * This can't be merged into `AppShell`: `useShell` reads a provider above the calling component,
 * and `AppShell` is the one that renders that provider.
 */
function Frame() {
  const { state, delay, loginRefusal, retry } = useStartGate();
  const { route, linking } = useShell();
  const isReady = state === 'ready';
  // Stands before the early return because hooks must run in the same order on each render, so it
  // is also in place while the start screen shows. The handler writes to a store outside React, so
  // an event redraws the components that subscribe with `useLastEvent` and not this whole frame.
  useRealtimeEvents(rememberEvent);

  // The settings can be read before the server answers; they are where a start that fails is looked into.
  if (!isReady && route.page !== 'settings')
    return <StartScreen state={state} delay={delay} loginRefusal={loginRefusal} onRetry={retry} />;
  return (
    <SendQueueGate active={isReady}>
      {isReady && <Linking />}
      <PageActiveContext value={!linking}>
        <div className={styles.app} hidden={linking !== undefined}>
          {isReady && <NavigationRail />}
          <div className={styles.main}>
            <section className={styles.notices} aria-label="提醒">
              {isReady ? <Notices /> : <StartNotice loginRefusal={loginRefusal} onRetry={retry} />}
            </section>
            <ShellPages />
          </div>
        </div>
        {isReady && <Quotation />}
      </PageActiveContext>
    </SendQueueGate>
  );
}

/** What stands above every page, the most urgent first. */
function Notices() {
  const { route } = useShell();
  // The notice is not on every page, and stays closed when the user comes back to one.
  const [dismissedExpiry, dismissExpiry] = useState('');
  return (
    <>
      <SendingNotices />
      <BackupReminder />
      {(route.page === 'quotes' || route.page === 'settings') && (
        <QuotationExpiryNotice dismissed={dismissedExpiry} onDismiss={dismissExpiry} />
      )}
      <FirstSteps />
      <UpdateNotice />
    </>
  );
}

/** The quotation workbench, wherever it was opened from. */
function Quotation() {
  const { quotation, closeQuotation } = useShell();
  // The document window is rendered outside the `quotation` condition below, so a document can
  // stay open after the workbench is gone.
  const { openDocument, documentWindow } = useDocumentWindow();
  return (
    <>
      {documentWindow}
      {quotation && (
        <OverPage key={quotation.opening}>
          <Suspense
            fallback={
              <Modal title="报价工作台" width="workbench" onClose={closeQuotation}>
                <StatusLine busy>正在打开报价面板…</StatusLine>
              </Modal>
            }
          >
            <NewQuotation
              {...quotation.aims}
              onClose={closeQuotation}
              onCreated={(document) => {
                // The workbench gives way first, so that the new document's window doesn't stand
                // together with it.
                closeQuotation();
                openDocument(document);
              }}
            />
          </Suspense>
        </OverPage>
      )}
    </>
  );
}

/** Links a number over the whole page. Offered by itself once, when the program starts and no number is online. */
function Linking() {
  const { data: accounts } = useAccounts();
  const { route, linking, linkAccount, endLinking, selectAccount, openPage } = useShell();
  // A ref rather than state, since changing it needs no redraw. It lasts as long as this component
  // is mounted, which is as long as the start gate reports ready.
  const isOffered = useRef(false);
  // Left by its own buttons only: a code on the screen may be half typed on the phone.
  const layer = useLayer(linking !== undefined, () => {});
  useReturnFocus(linking !== undefined, layer);

  // Without a dependency list this runs after each render, but it gets past the first line once,
  // when the accounts have arrived. The flag is set before the other checks on purpose: if a
  // number is linked or the settings are open at that moment, the offer is used up, and a
  // connection that drops later doesn't bring the linking page up by itself.
  useEffect(() => {
    if (!accounts || isOffered.current) return;
    isOffered.current = true;
    if (accounts.some(isLinked) || route.page === 'settings') return;
    // Say there are two accounts and neither is linked: the first with the provider `whatsapp_web`
    // is linked again. If none has that provider, or there are no accounts, the id is undefined
    // and a new number is linked.
    linkAccount(accounts.find(({ provider }) => provider === 'whatsapp_web')?.id);
  });

  // Comes after the hooks, so that the effect above also runs while nothing is being linked.
  if (!linking) return null;
  return (
    <Suspense>
      <AccountLinkingPage
        key={linking.accountId ?? 'new'}
        accountId={linking.accountId}
        onLater={endLinking}
        onConnected={(accountId) => {
          selectAccount(accountId);
          openPage('chat');
        }}
      />
    </Suspense>
  );
}

function isLinked({ status, lastConnectedAt }: Account): boolean {
  // An account that is connecting counts if it was connected before, since it is then on its way
  // back. With `lastConnectedAt` null it has never been online, so linking may still be offered.
  if (status === 'connecting') return lastConnectedAt !== null;
  return status === 'connected' || status === 'reconnecting';
}
