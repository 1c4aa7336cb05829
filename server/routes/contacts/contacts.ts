/*
 * Serves the owner's contacts: listing, adding, reading, renaming, editing and opening a chat.
 * Reads and changes pass the owner along with the id, and an empty result becomes a 404. Changes
 * to alias or details are published after they are stored, with the same contact that the response
 * carries. Adding a contact and opening a chat are left to the provisioning service.
 */
import { Router } from 'express';
import {
  contactAliasSchema,
  contactDetailsSchema,
  manualContactSchema,
} from '../../../shared/contacts/contact-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import {
  openContactChat,
  type ProvisionNeeds,
  provisionContact,
} from '../../services/contacts/provision-contact.ts';
import { type AccountCheck, accountFilter, ownedAccount } from '../accounts/owned-account.ts';

export function contactRoutes(needs: ProvisionNeeds & AccountCheck): Router {
  const { repository, publish } = needs;
  const router = Router();
  router.get(
    '/contacts',
    asyncRoute(async (request, response) => {
      const accountId = await accountFilter(needs, request);
      response.json(await repository.listContacts(ownerOf(request), accountId));
    }),
  );
  router.post(
    '/contacts',
    asyncRoute(async (request, response) => {
      // The account id is split off because provisionContact takes the account itself, which
      // ownedAccount returns once it has checked the owner.
      const { accountId, ...input } = manualContactSchema.parse(request.body);
      const account = await ownedAccount(needs, request, accountId);
      response.status(201).json(await provisionContact(needs, { ...input, account, origin: 'manual' }));
    }),
  );
  router.get(
    '/contacts/:id',
    asyncRoute(async (request, response) => {
      const contact = await repository.getContact(ownerOf(request), routeParam(request.params.id));
      if (!contact) throw new DomainError('CONTACT_NOT_FOUND', 404, 'Contact not found');
      response.json(contact);
    }),
  );
  router.patch(
    '/contacts/:id/alias',
    asyncRoute(async (request, response) => {
      const { alias } = contactAliasSchema.parse(request.body);
      const id = routeParam(request.params.id);
      const contact = await repository.updateContactAlias(ownerOf(request), id, alias);
      // Nothing was changed if no contact comes back, so this must stand before `publish`, which
      // also reads its `accountId`.
      if (!contact) throw new DomainError('CONTACT_NOT_FOUND', 404, 'Contact not found');
      publish('contact.alias.updated', contact.accountId, contact);
      response.json(contact);
    }),
  );
  router.patch(
    '/contacts/:id/details',
    asyncRoute(async (request, response) => {
      const details = contactDetailsSchema.parse(request.body);
      const id = routeParam(request.params.id);
      const contact = await repository.updateContactDetails(ownerOf(request), id, details);
      if (!contact) throw new DomainError('CONTACT_NOT_FOUND', 404, '没有找到这位联系人');
      // Details go out under the same event as an alias; the whole contact is sent, so a listener
      // gets the new phone and company too.
      publish('contact.alias.updated', contact.accountId, contact);
      response.json(contact);
    }),
  );
  router.post(
    '/contacts/:id/conversation',
    asyncRoute(async (request, response) => {
      // Loaded for this owner first, since openContactChat is given the contact and not the owner.
      const contact = await repository.getContact(ownerOf(request), routeParam(request.params.id));
      if (!contact) throw new DomainError('CONTACT_NOT_FOUND', 404, 'Contact not found');
      // The status is 201 even when an earlier conversation is brought back under its old id.
      response.status(201).json(await openContactChat(needs, contact));
    }),
  );
  return router;
}
