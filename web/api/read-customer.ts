import type { CustomerProfile } from '../../shared/crm/customer-profile.ts';
import { apiClient } from './api-client.ts';
import { queryClient } from './query-client.ts';
import { isRefusedAs } from './request.ts';

/**
 * Reads a customer, who goes by their number. Once that was corrected they are another one: a file that stands open goes on
 * with the same person.
 */
export async function readCustomer(customerId: string): Promise<CustomerProfile> {
  try {
    return await apiClient.crmCustomer(customerId);
  } catch (error) {
    const known = queryClient.getQueryData<CustomerProfile>(['crm-customer', customerId]);
    const contactId = known?.contacts[0]?.id;
    if (!contactId || !isRefusedAs(error, 'CUSTOMER_NOT_FOUND')) throw error;
    const { customerId: present } = await apiClient.contact(contactId);
    if (!present || present === customerId) throw error;
    return apiClient.crmCustomer(present);
  }
}
