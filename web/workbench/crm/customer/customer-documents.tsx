/*
 * Shows a list of trade documents in a wide modal, or one line of text when the list is empty. It
 * reads nothing and keeps no state: the rows come ready from the caller, in the caller's order,
 * and clicks go back through the two callbacks.
 */
import type { CustomerDocument } from '../../../../shared/crm/customer-timeline.ts';
import { moneyText } from '../../../format/money.ts';
import { TextButton } from '../../../ui/button.tsx';
import { Card, ListRow, RowText } from '../../../ui/card.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { Modal } from '../../../ui/modal.tsx';

interface CustomerDocumentsProps {
  documents: readonly CustomerDocument[];
  /**
   * Gets the id of the clicked row, not the number shown on it. Opening a document doesn't call
   * onClose, so whether the list stays up is for the caller to decide.
   */
  onOpen: (documentId: string) => void;
  onClose: () => void;
}

/** Every trade document that was made for a customer, from all accounts. */
export function CustomerDocuments({ documents, onOpen, onClose }: CustomerDocumentsProps) {
  return (
    <Modal width="large" title="客户全部单据" onClose={onClose}>
      {documents.length === 0 && <p className="soft">还没有单据记录</p>}
      {documents.length > 0 && (
        <Card>
          {documents.map(({ id, number, type, accountName, currency, amount }) => (
            <ListRow key={id}>
              <RowText>
                <span>
                  <TextButton onClick={() => onOpen(id)}>
                    <LatinText text={number} />
                  </TextButton>
                </span>
                <span className="note">
                  <LatinText text={`${type} · ${accountName}`} />
                </span>
              </RowText>
              <LatinText text={moneyText(currency, amount)} />
            </ListRow>
          ))}
        </Card>
      )}
    </Modal>
  );
}
