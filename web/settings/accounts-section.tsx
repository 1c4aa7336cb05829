import { MyAccountsCard } from './my-accounts-card.tsx';

export function AccountsSection() {
  return <MyAccountsCard />;
}
