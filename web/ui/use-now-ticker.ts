import { useEffect, useState } from 'react';

/** The current time in milliseconds, good for ages and due times in lists. */
export function useNowTicker(everyMs = 30_000): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), everyMs);
    return () => clearInterval(timer);
  }, [everyMs]);
  return now;
}
