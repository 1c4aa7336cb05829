import { type ComponentType, createElement, lazy, useContext } from 'react';
import { AttemptContext } from './error-boundary.tsx';

/**
 * A screen whose code comes when it is first shown; a `Suspense` around it says so meanwhile. Code that could not be
 * loaded is asked for again when the user lets the `ErrorBoundary` draw the screen anew, which `lazy` alone never does.
 */
export function onDemand<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): ComponentType<Props> {
  const attempts: ComponentType<Props>[] = [];
  return function OnDemand(props) {
    const attempt = useContext(AttemptContext);
    attempts[attempt] ??= lazy(async () => ({ default: await load() }));
    return createElement(attempts[attempt], props);
  };
}
