import type { MetaConfiguration } from '../../../shared/accounts/channel-access.ts';
import { formatLocalDateTime } from '../../format/dates.ts';
import { Facts } from '../../ui/card.tsx';

/** What Meta says of an official number. */
export function MetaRuntimeGrid({ configuration }: { configuration: MetaConfiguration }) {
  const { verifiedName, displayPhoneNumber, qualityRating, graphApiVersion } = configuration;
  const timeOf = (instant: string | null) => (instant ? formatLocalDateTime(instant) : '暂无');
  return (
    <Facts
      facts={[
        ['验证名称', verifiedName || '尚未验证'],
        ['显示号码', displayPhoneNumber || '尚未获取'],
        ['质量评级', qualityRating || '尚未获取'],
        ['最近验证', timeOf(configuration.lastVerifiedAt)],
        ['最近 Webhook', timeOf(configuration.lastWebhookAt)],
        ['API 版本', graphApiVersion],
      ]}
    />
  );
}
