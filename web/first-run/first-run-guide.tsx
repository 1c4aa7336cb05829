import { useQuery } from '@tanstack/react-query';
import { Flag } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAccounts } from '../api/queries.ts';
import { queries } from '../api/query-table.ts';
import { useModelReadiness } from '../settings/ai-models/model-readiness.ts';
import { useShell } from '../shell/shell-context.ts';
import { Button } from '../ui/button.tsx';
import { StatusLine } from '../ui/notes.tsx';
import { Notice } from '../ui/notice.tsx';
import { StepNames } from '../ui/steps.tsx';
import { BusinessStep } from './business-step.tsx';
import styles from './first-run-guide.module.css';
import {
  completeFirstRunStep,
  type FirstRunState,
  firstRunStepLabels,
  firstRunSteps,
  progressFirstRun,
  remainingFirstRunSteps,
  reopenFirstRun,
  startFirstRun,
  storedFirstRunState,
  storeFirstRunState,
} from './first-run-state.ts';
import { ModelStep } from './model-step.tsx';
import { NetworkStep } from './network-step.tsx';

const forms = { network: NetworkStep, model: ModelStep, business: BusinessStep };

/** From a linked number to a first quotation: the way out, a model, and what every price needs. */
export function FirstRunGuide() {
  const { route, isFirstRunRequested, settleFirstRun, openSettings, openQuotation } = useShell();
  const { isLoaded, reached } = useReached();
  const [state, setState] = useState(storedFirstRunState);
  const [isKept, setIsKept] = useState(true);
  const [isOpen, setIsOpen] = useState(false);
  const remaining = remainingFirstRunSteps(state);
  const Form = forms[state.step];

  function save(next: FirstRunState) {
    setState(next);
    setIsKept(storeFirstRunState(next));
  }

  useEffect(() => {
    if (isFirstRunRequested) {
      settleFirstRun();
      setIsOpen(true);
      save(reopenFirstRun(reached));
    } else if (isLoaded) {
      const next = progressFirstRun(state, reached);
      if (JSON.stringify(next) !== JSON.stringify(state)) save(next);
    }
  });

  if (!state.enrolled || (remaining.length === 0 && !isOpen)) return null;
  return (
    <section
      className={styles.guide}
      aria-label="首次使用引导"
      data-open={isOpen || undefined}
      // What was typed is still there after a look into the settings.
      hidden={route.page === 'settings'}
    >
      {remaining.length > 0 && (
        <Notice
          tone="attention"
          icon={<Flag />}
          actions={
            <>
              <Button
                size="small"
                aria-expanded={isOpen}
                onClick={() => {
                  save(startFirstRun(state, reached.network));
                  setIsOpen(!isOpen);
                }}
              >
                {isOpen ? '收起' : '开始配置'}
              </Button>
              <Button size="small" kind="plain" onClick={() => openSettings('diagnostics', 'data-health')}>
                资料体检
              </Button>
            </>
          }
        >
          <p className="clip">
            <span className="strong">还差 {remaining.length} 步就能报价</span>{' '}
            <span className="soft">把常用的资料填好，之后报价更省事</span>
          </p>
        </Notice>
      )}
      {!isKept && (
        <div className={styles.remark}>
          <StatusLine tone="attention">这台电脑暂时记不住进度，请检查浏览器的本地存储是否可用。</StatusLine>
        </div>
      )}
      {isOpen && (
        <section className={styles.panel} aria-label="三步首次配置向导">
          {remaining.length > 0 ? (
            <>
              <StepNames
                steps={firstRunSteps.map((step) => ({
                  name: firstRunStepLabels[step] + (step === 'network' && state.done[step] ? SKIPPED : ''),
                  isDone: state.done[step],
                  isCurrent: step === state.step,
                }))}
              />
              <Form
                key={state.step}
                onDone={() => save(completeFirstRunStep(state, state.step))}
                onLater={() => setIsOpen(false)}
              />
            </>
          ) : (
            <>
              <div role="status">
                <h2 className="title">现在可以试着报第一个价</h2>
                <p className="soft">地址和费用以后都可以在设置里改。</p>
              </div>
              <div className="row">
                <Button
                  kind="primary"
                  onClick={() => {
                    setIsOpen(false);
                    openQuotation();
                  }}
                >
                  去报价
                </Button>
                <Button kind="plain" onClick={() => setIsOpen(false)}>
                  稍后再说
                </Button>
              </div>
            </>
          )}
        </section>
      )}
    </section>
  );
}

const SKIPPED = ' · 已连通或已跳过';

/** What there is already, however it came about. */
function useReached() {
  const { data: accounts = [] } = useAccounts();
  const model = useModelReadiness();
  const { data: settings } = useQuery(queries.workbenchSettings);
  const { data: template } = useQuery(queries.feeTemplates);
  const hasOrigin = settings?.business.origins.some(({ address }) => address.trim() !== '') ?? false;
  const fees = [template?.fees.inlandFreight, template?.fees.portCharges];
  return {
    isLoaded: model.loaded && settings !== undefined && template !== undefined,
    reached: {
      network: accounts.some(({ status }) => status === 'connected'),
      model: model.ready,
      business: hasOrigin && fees.every((fee) => typeof fee?.amount === 'number'),
    },
  };
}
