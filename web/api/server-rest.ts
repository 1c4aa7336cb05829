let rest: PromiseWithResolvers<void> | undefined;

window.vornData?.onServerRest((isResting) => {
  rest?.resolve();
  rest = isResting ? Promise.withResolvers() : undefined;
});

/**
 * Ends when the API server is back; nothing while it is there. The desktop program stops it to make a backup: what the
 * page asks meanwhile waits, and neither fails nor leaves open whether it was done.
 */
export function serverRest(): Promise<void> | undefined {
  return rest?.promise;
}
