import { labels } from './labels.ts';
import { colors, columnWidth, left, mm, type PageFrame, right, secondColumn, width } from './page-frame.ts';

// Where people sign and stamp. Neither block is ever torn apart by a page.

/** Stamps have a fixed size on paper. */
const STAMP = { width: mm(40), height: mm(30) };

export function drawContractSignatures(frame: PageFrame): void {
  const { setter } = frame;
  const style = { size: 8 };
  const stampLabel = 12 + frame.gap(4);
  const signature = 12 + frame.gap(20);
  frame.ensure(frame.gap(8) + stampLabel + STAMP.height + frame.gap(12) + signature);
  frame.cursor += frame.gap(8);
  setter.text(frame.label(labels.sellerStamp), left, frame.cursor, columnWidth, style);
  setter.text(frame.label(labels.buyerStamp), secondColumn, frame.cursor, columnWidth, style);
  frame.cursor += stampLabel;
  for (const x of [left, secondColumn]) frame.dashedFrame(x, frame.cursor, STAMP.width, STAMP.height);
  frame.cursor += STAMP.height + frame.gap(12);
  setter.text(frame.label(labels.sellerSignature), left, frame.cursor, columnWidth, style);
  setter.text(frame.label(labels.buyerSignature), secondColumn, frame.cursor, columnWidth, style);
  frame.cursor += signature;
  frame.rule(colors.stamp, frame.cursor, left, left + columnWidth);
  frame.rule(colors.stamp, frame.cursor, secondColumn, right);
  frame.cursor += frame.gap(12);
}

const DECLARATION = 'This is a quotation, not a contract. / 本文件为报价，不构成合同。';
const SIGNATURE = 'Authorized Signature / 授权签字';
const CHOP = 'Company Chop / 公司章';

/** A quotation says that it binds nobody, with room for the seller's signature and chop. */
export function drawQuotationDeclaration(frame: PageFrame): void {
  const { setter } = frame;
  const chopSize = mm(24);
  const chopWidth = chopSize + 40;
  const signatureWidth = width - chopSize - 48;
  const signatureHeight = setter.height(SIGNATURE, signatureWidth, 8);
  const chopHeight = setter.height(CHOP, chopWidth, 8);
  const height = Math.max(
    setter.height(DECLARATION, signatureWidth, 8) + 14 + signatureHeight + 24,
    chopHeight + 6 + chopSize,
  );
  frame.ensure(frame.gap(6) + height);
  frame.cursor += frame.gap(6);
  const end = frame.cursor + height;
  setter.text(DECLARATION, left, frame.cursor, signatureWidth, { size: 8, color: colors.heading });
  setter.text(SIGNATURE, left, end - 18 - signatureHeight, signatureWidth, { size: 8 });
  setter.text(CHOP, right - chopWidth, frame.cursor, chopWidth, { size: 8, align: 'right' });
  frame.rule(colors.stamp, end, left, left + Math.min(signatureWidth, mm(70)));
  frame.dashedFrame(right - chopSize, frame.cursor + chopHeight + 6, chopSize, chopSize);
  frame.cursor = end;
}
