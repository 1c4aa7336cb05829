import type { ReactNode } from 'react';
import { shownPhone } from '../../shared/contacts/contact-list.ts';
import { ExternalLink } from '../ui/button.tsx';
import { LatinText } from '../ui/latin-text.tsx';

/** The customer's chat in WhatsApp's own web page, or nothing for what is no phone number. */
export function whatsAppWebUrl(phone: string): string {
  const digits = phone.replace(/\D/g, '');
  return digits.length < 6 ? '' : `https://web.whatsapp.com/send?phone=${digits}`;
}

interface WhatsAppWebLinkProps {
  phone: string;
  /** Stands in place of the number, where that is told already. */
  children?: ReactNode;
}

export function WhatsAppWebLink({
  phone,
  children = <LatinText text={shownPhone(phone)} />,
}: WhatsAppWebLinkProps) {
  const address = whatsAppWebUrl(phone);
  if (!address) return children;
  return (
    <ExternalLink href={address} title="在 WhatsApp 网页版打开">
      {children}
    </ExternalLink>
  );
}
