import { useState } from 'react';
import { personKey } from '../../shared/contacts/chat-address.ts';
import { webBasePath } from '../../shared/web-paths.ts';
import styles from './avatar.module.css';
import { LatinText } from './latin-text.tsx';

interface AvatarProps {
  name: string;
  /** The number, or the address of somebody without one. It gives the colour, so one person has one on all pages. */
  person: string;
  url?: string | null | undefined;
  size?: number;
}

export function Avatar({ name, person, url, size = 32 }: AvatarProps) {
  const [brokenPicture, setBrokenPicture] = useState<string>();
  const picture = avatarUrl(url);
  return (
    <span
      className={styles.avatar}
      role="img"
      aria-label={`${name}的头像`}
      data-tone={avatarTone(personKey(person))}
      data-small={size < 32 || undefined}
      style={{ width: size, height: size }}
    >
      {picture && picture !== brokenPicture ? (
        <img src={picture} alt="" loading="lazy" onError={() => setBrokenPicture(picture)} />
      ) : (
        <LatinText text={initial(name)} />
      )}
    </span>
  );
}

/** Only pictures that our own server keeps are shown: a foreign address would learn who looks at whom. */
function avatarUrl(path: string | null | undefined): string | undefined {
  return path?.startsWith('/api/v1/accounts/') && path.includes('/avatar?') ? webBasePath + path : undefined;
}

function avatarTone(seed: string): number {
  let value = 0;
  for (let index = 0; index < seed.length; index++) value = (value * 31 + seed.charCodeAt(index)) >>> 0;
  return value % 4;
}

function initial(name: string): string {
  const [first = '?'] = name.trim();
  return first.toUpperCase();
}
