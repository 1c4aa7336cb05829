#!/usr/bin/env node
// The speech server's command line and its one route. What it does stands in the JSON file that SPEECH_SCRIPT names (see
// `SpeechScript` in speech-server.ts); each thing that happens to it is a line of the file that SPEECH_LOG names.
import { appendFileSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';

const script = JSON.parse(readFileSync(process.env.SPEECH_SCRIPT, 'utf8'));
const args = process.argv.slice(2);
const answers = [...(script.answers ?? [])];

function log(event, facts) {
  appendFileSync(process.env.SPEECH_LOG, `${JSON.stringify({ event, pid: process.pid, ...facts })}\n`);
}

const server = createServer(serve);
log('start', { args, environment: { ...process.env } });
process.on('SIGTERM', () => process.exit(0));
process.on('exit', () => log('end'));
if (script.stderr) process.stderr.write(script.stderr);
if (script.exit !== undefined) process.exit(script.exit);
if (script.staysClosed) setInterval(() => {}, 1000);
else server.listen(Number(args[args.indexOf('--port') + 1]), '127.0.0.1', () => log('open'));

async function serve(request, response) {
  const form = await new Response(request, { headers: request.headers }).formData();
  const file = form.get('file');
  const wav = Buffer.from(await file.arrayBuffer());
  const fields = [...form].map(([name, value]) => [name, value === file ? file.name : value]);
  log('request', { url: request.url, fields, type: file.type, wav: wav.toString('base64') });
  const answer = (answers.length > 1 ? answers.shift() : answers[0]) ?? {};
  if (answer.exit !== undefined) {
    // Node would close the port last: whoever comes just then would be let in, and get no answer.
    server.close();
    process.exit(answer.exit);
  }
  if (answer.hangs) return;
  await delay(answer.delayMs ?? 0);
  const { text = 'Hello', language } = answer;
  response.statusCode = answer.status ?? 200;
  log('answer');
  response.end(answer.plain ?? JSON.stringify({ text, language }));
}
