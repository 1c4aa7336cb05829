import { Router } from 'express';
import { crmContactImportSchema } from '../../../shared/contacts/contact-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import { type ProvisionNeeds, provisionContact } from '../../services/contacts/provision-contact.ts';
import { type AccountCheck, ownedAccount } from '../accounts/owned-account.ts';

export function crmContactRoutes(needs: ProvisionNeeds & AccountCheck): Router {
  const { repository, publish } = needs;
  const router = Router();
  router.get(
    '/crm/contacts',
    asyncRoute(async (request, response) => {
      response.json(await repository.listCrmContacts(ownerOf(request)));
    }),
  );
  router.post(
    '/crm/contacts/:id/import',
    asyncRoute(async (request, response) => {
      const { accountId, externalContact } = crmContactImportSchema.parse(request.body);
      const account = await ownedAccount(needs, request, accountId);
      const existingCrmContact = externalContact
        ? undefined
        : await repository.getCrmContact(ownerOf(request), routeParam(request.params.id));
      const customer = externalContact ?? existingCrmContact;
      if (!customer) throw new DomainError('CONTACT_NOT_FOUND', 404, 'CRM contact not found');
      const { name: displayName, phone } = customer;
      const origin = 'crm_import';
      const input = { account, displayName, phone, origin, existingCrmContact, externalContact } as const;
      response.status(201).json(await provisionContact(needs, input));
    }),
  );
  router.post(
    '/contacts/:id/crm-create',
    asyncRoute(async (request, response) => {
      const contact = await repository.getContact(ownerOf(request), routeParam(request.params.id));
      if (!contact) throw new DomainError('CONTACT_NOT_FOUND', 404, 'Contact not found');
      const crmContact = await repository.createCrmContact(ownerOf(request), contact.id);
      publish('crm.contact.created', contact.accountId, crmContact);
      response.status(201).json(crmContact);
    }),
  );
  return router;
}
