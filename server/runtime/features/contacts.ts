import { contactRoutes } from '../../routes/contacts/contacts.ts';
import { crmContactRoutes } from '../../routes/contacts/crm-contacts.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function contactsFeature(base: Foundation): Feature {
  return { name: 'contacts', routes: { '/api/v1': [contactRoutes(base), crmContactRoutes(base)] } };
}
