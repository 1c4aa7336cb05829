import { join } from 'node:path';
import { scriptProgram } from './scripted-program.ts';

interface SpeechScript {
  /** What it does with each piece of audio. The last one stays. */
  answers?: {
    text?: string;
    language?: string;
    status?: number;
    /** A body that is no JSON. */
    plain?: string;
    delayMs?: number;
    hangs?: true;
    /** It ends over this piece. */
    exit?: number;
  }[];
  /** It never listens. */
  staysClosed?: true;
  /** It ends at once. */
  exit?: number;
  stderr?: string;
}

interface SpeechEvent {
  event: 'start' | 'open' | 'request' | 'answer' | 'end';
  pid: number;
  args: string[];
  environment: NodeJS.ProcessEnv;
  url: string;
  /** Name and value, in their order; of the audio its file name. */
  fields: [string, string][];
  type: string;
  /** In base64. */
  wav: string;
}

export const speechBinary = join(import.meta.dirname, 'speech-server.mjs');

export const scriptSpeech = (script: SpeechScript) =>
  scriptProgram<SpeechScript, SpeechEvent>('SPEECH', script);
