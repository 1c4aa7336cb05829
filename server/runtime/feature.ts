import type { Router } from 'express';

/** What a noun adds to the server. What later features need of it stands beside these members. */
export interface Feature {
  /** For the log. */
  name: string;
  /**
   * By the path under which they are mounted. Below `/api/v1` the caller has logged in and a JSON body is read. Every
   * other path is open to everybody, and gets its body as it came.
   */
  routes?: Record<`/api/${string}`, Router | Router[]>;
  /** Takes up what the last run left, before anybody is served. A failure ends the start. */
  start?(): Promise<void> | void;
  /** Begins nothing more, and waits for what is under way. All features stop at once, and requests still come. */
  stop?(): Promise<void> | void;
  /** How long that may take, if a few seconds are not enough. */
  stopLimitMs?: number;
  /** Lets go of what it holds. Nobody asks any more, and the features below it in the list are closed. */
  close?(): Promise<void> | void;
}
