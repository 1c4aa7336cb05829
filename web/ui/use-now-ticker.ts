import { useEffect, useState } from 'react';

/** The current time in milliseconds, good for ages and due times in lists. */
export function useNowTicker(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 30_000);
    return () => clearInterval(timer);
  }, []);
  return now;
}
