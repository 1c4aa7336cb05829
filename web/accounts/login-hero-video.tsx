import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { webBasePath } from '../../shared/web-paths.ts';
import styles from './account-linking-page.module.css';
import { useLoginAnimation } from './login-animation.ts';

const media = `${webBasePath}/media`;
const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)');

/** A still picture that starts to move, where the user and the system like that. */
export function LoginHeroVideo() {
  const isLiked = useLoginAnimation();
  const isReduced = useSyncExternalStore(subscribeToMotion, () => reducedMotion.matches);
  const isPageDrawn = useSecondFrame();
  const [hasFailed, setHasFailed] = useState(false);
  return (
    <div className={styles.hero} style={{ backgroundImage: `url(${media}/login-hero-poster.jpg)` }}>
      {isLiked && !isReduced && !hasFailed && isPageDrawn && <Film onError={() => setHasFailed(true)} />}
    </div>
  );
}

function Film({ onError }: { onError: () => void }) {
  const film = useRef<HTMLVideoElement>(null);

  useEffect(() => {
    function followPage() {
      if (document.hidden) film.current?.pause();
      // A browser that refuses leaves the first picture standing.
      else film.current?.play().catch(() => {});
    }
    followPage();
    document.addEventListener('visibilitychange', followPage);
    return () => document.removeEventListener('visibilitychange', followPage);
  }, []);

  return (
    <video
      ref={film}
      src={`${media}/login-hero.mp4`}
      preload="metadata"
      muted
      loop
      playsInline
      aria-hidden="true"
      tabIndex={-1}
      onError={onError}
    />
  );
}

/** Turns true when the page stands, so that the film takes nothing from its first picture. */
function useSecondFrame(): boolean {
  const [isOver, setIsOver] = useState(false);
  useEffect(() => {
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setIsOver(true));
    });
    return () => cancelAnimationFrame(frame);
  }, []);
  return isOver;
}

function subscribeToMotion(onChange: () => void): () => void {
  reducedMotion.addEventListener('change', onChange);
  return () => reducedMotion.removeEventListener('change', onChange);
}
