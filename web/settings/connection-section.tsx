import { RuntimeCard } from './runtime-card.tsx';

export function ConnectionSection() {
  return <RuntimeCard />;
}
