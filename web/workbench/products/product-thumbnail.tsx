import { Package } from 'lucide-react';
import { useState } from 'react';
import { apiClient } from '../../api/api-client.ts';
import styles from './product-thumbnail.module.css';

interface ProductThumbnailProps {
  /** Empty for none. */
  address: string | undefined;
  size?: 'large';
  /** The picture is gone, or can't be reached. */
  onMissing?: () => void;
}

/** The picture of a product; its name stands beside it. */
export function ProductThumbnail({ address = '', size, onMissing }: ProductThumbnailProps) {
  const [missing, setMissing] = useState('');
  return (
    <span className={styles.thumbnail} data-size={size}>
      {address && address !== missing ? (
        <img
          src={apiClient.productImageUrl(address)}
          alt=""
          loading="lazy"
          referrerPolicy="no-referrer"
          onError={() => {
            setMissing(address);
            onMissing?.();
          }}
        />
      ) : (
        <Package size={20} />
      )}
    </span>
  );
}
