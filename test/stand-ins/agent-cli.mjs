#!/usr/bin/env node
// The coding agent's command line. What it does stands in the JSON file that AGENT_SCRIPT names (see `AgentScript` in
// agent-cli.ts); each thing that happens to it is a line of the file that AGENT_LOG names.
import { spawn } from 'node:child_process';
import { appendFileSync, readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';

const script = JSON.parse(readFileSync(process.env.AGENT_SCRIPT, 'utf8'));
const args = process.argv.slice(2);

function log(event, facts) {
  appendFileSync(process.env.AGENT_LOG, `${JSON.stringify({ event, pid: process.pid, ...facts })}\n`);
}

const environment = { ...process.env };
log('start', { args, cwd: process.cwd(), environment });
process.on('SIGTERM', () => {
  log('SIGTERM');
  if (!script.ignoreTerm) process.exit(143);
});
process.on('exit', () => log('end'));
const isProbe = args[0] === '--version';
// It does not end by itself either.
if (script.ignoreTerm && !isProbe) setInterval(() => {}, 1000);
if (script.stderr) process.stderr.write(script.stderr);
if (script.startMs) await delay(script.startMs);
if (script.dieBefore) process.exit(1);

if (isProbe) {
  process.stdout.write(script.version ?? 'warning: an old configuration\n2.9.1\n');
} else {
  refuseUnknown(args);
  if (args.includes('--input-format')) {
    for await (const line of createInterface({ input: process.stdin })) await answer(JSON.parse(line));
  } else {
    await answer(await text(process.stdin));
  }
}
process.exitCode = script.exitCode ?? 0;

async function answer(request) {
  log('request', { request });
  if (script.dieAfterRequest) process.exit(1);
  if (script.leavesHelper) {
    const helper = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'inherit' });
    log('helper', { pid: helper.pid });
    helper.unref();
  }
  if (script.isSilent) return;
  for (let line = 0; line < (script.flood ?? 0); line += 1000) {
    const lines = `${JSON.stringify({ type: 'progress', note: 'x'.repeat(100) })}\n`.repeat(1000);
    if (!process.stdout.write(lines)) await new Promise((resolve) => process.stdout.once('drain', resolve));
  }
  const usual = [
    { type: 'system', model: 'glm-5.3' },
    { type: 'result', subtype: 'success', result: 'The answer' },
  ];
  for (const event of script.events ?? usual) {
    process.stdout.write(typeof event === 'string' ? event : `${JSON.stringify(event)}\n`);
  }
}

/** A changed command line fails at once. */
function refuseUnknown(args) {
  const known = new Set([
    ...['--print', '--input-format', '--output-format', '--no-session-persistence', '--permission-mode'],
    ...['--max-turns', '--disallowedTools', '--effort', '--model'],
  ]);
  const unknown = args.find((arg) => arg.startsWith('--') && !known.has(arg));
  if (unknown) {
    process.stderr.write(`unknown option ${unknown}`);
    process.exit(2);
  }
}
