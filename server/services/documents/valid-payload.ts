import { type DocumentPayload, normalizeDocument } from '../../../shared/documents/document-payload.ts';
import { type DocumentType, hasPrices } from '../../../shared/documents/document-types.ts';
import { DomainError } from '../../../shared/domain-error.ts';

/** A payload as a document of this type may store it. Every new one comes through here. */
export function validPayload(type: DocumentType, value: unknown): DocumentPayload {
  const payload = normalizeDocument(value);
  if (!hasPrices(type) && payload.lines.some(({ cartonQty, cartons }) => cartonQty === 0 || cartons === 0)) {
    throw new DomainError('PACKING_REQUIRED', 422, '请核实每箱数量和箱数，缺失时不能生成装箱单');
  }
  return payload;
}
