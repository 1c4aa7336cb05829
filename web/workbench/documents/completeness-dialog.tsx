import type { DocumentIssue } from '../../../shared/documents/missing-information.ts';
import { askInPlace } from '../../ui/bring-into-sight.ts';
import { Button } from '../../ui/button.tsx';
import { Remark } from '../../ui/notes.tsx';

interface DocumentCompletenessDialogProps {
  issues: readonly DocumentIssue[];
  /** Where the company is filled in. */
  sellerPlace: string;
  onContinue: () => void;
  onBack: () => void;
  busy?: boolean;
}

/** What a document still lacks. Customers are told so in it: the user decides whether that will do. */
export function DocumentCompletenessDialog(props: DocumentCompletenessDialogProps) {
  const { issues, sellerPlace, onContinue, onBack, busy = false } = props;
  if (issues.length === 0) return null;
  return (
    <section ref={askInPlace} role="status" aria-label="单据信息待补">
      <Remark tone="attention">
        <div className="row wrap">
          <div className="grow">
            <p className="strong">有几项还没填，可以补好再生成</p>
            <ul>
              {issues.map(({ key, message, missing }) => (
                <li key={key}>
                  {message}
                  {key === 'seller' && `（缺少：${missing.join('、')}，在${sellerPlace}中填写）`}
                </li>
              ))}
            </ul>
            <p className="note">仍然生成时，单据会标明待补信息，空字段不印标题和空行。</p>
          </div>
          <Button disabled={busy} onClick={onBack}>
            返回补全
          </Button>
          <Button kind="primary" disabled={busy} onClick={onContinue}>
            仍然生成
          </Button>
        </div>
      </Remark>
    </section>
  );
}
