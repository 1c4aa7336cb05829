import { parentPort, workerData } from 'node:worker_threads';
import { extractProductWebsite } from './website-extract.ts';
import type { WebPage } from './website-fetch.ts';

// Runs in a process of its own: `website-page.ts` starts it.

const { html, url }: WebPage = workerData;
parentPort?.postMessage(extractProductWebsite(html, url));
