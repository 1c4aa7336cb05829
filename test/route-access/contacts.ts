import { writeFileSync } from 'node:fs';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows(world: AccessWorld): Promise<AccessRow[]> {
  const { repository, avatars, owner, account, contact } = world;
  const crmContact = await repository.createCrmContact(owner, contact.id);
  const picture = `${contact.id}.jpg`;
  writeFileSync(avatars.resolve(picture), 'a picture');
  await repository.saveAvatarCache(owner, account.id, contact.providerContactId, picture);
  const buyer = { accountId: account.id, displayName: 'Ben', phone: '+4930123456' };
  const details = { phone: '+4930123457', company: 'Ben Ltd' };
  return [
    ['GET', '/contacts', undefined, 200, 'nothing'],
    ['GET', `/contacts?accountId=${account.id}`, undefined, 200, 404],
    ['POST', '/contacts', buyer, 201, 404],
    ['GET', `/accounts/${account.id}/avatar?jid=${contact.providerContactId}`, undefined, 200, 404],
    ['GET', `/contacts/${contact.id}`, undefined, 200, 404],
    ['PATCH', `/contacts/${contact.id}/alias`, { alias: 'B.' }, 200, 404],
    ['PATCH', `/contacts/${contact.id}/details`, details, 200, 404],
    ['POST', `/contacts/${contact.id}/conversation`, undefined, 201, 404],
    ['POST', `/contacts/${contact.id}/crm-create`, undefined, 201, 404],
    ['GET', '/crm/contacts', undefined, 200, 'nothing'],
    ['POST', `/crm/contacts/${crmContact.id}/import`, { accountId: account.id }, 201, 404],
  ];
}
