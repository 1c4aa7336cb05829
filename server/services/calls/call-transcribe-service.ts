import { type Clock, systemClock } from '../../../tools/clock.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import { type CallTranscribeStatus, SpeechServer, type SpeechServerNeeds } from './speech-server.ts';
import {
  cleanTranscript,
  needsSimplifiedZh,
  promptForLanguage,
  refineLanguage,
  SIMPLIFIED_ZH_PROMPT,
} from './transcript-text.ts';
import { pcm16ToWav } from './wav.ts';

interface Audio {
  /** 16-bit samples of one channel. */
  pcm: Buffer;
  sampleRate: number;
  /** A code; without one it is found out. */
  language?: string | undefined;
  /** Words of the trade, in the same language. Empty: none, instead of the usual ones. */
  prompt?: string | undefined;
}

interface Transcript {
  /** Empty where nobody spoke. */
  text: string;
  language: string;
}

/** Writes down what is said in a call. The audio never leaves this machine. */
export class CallTranscribeService {
  readonly #server: SpeechServer;
  readonly #usualLanguage: string;
  readonly #pieces = new TaskChains();

  constructor({ config, clock = systemClock }: { config: SpeechServerNeeds['config']; clock?: Clock }) {
    this.#server = new SpeechServer({ config, clock });
    this.#usualLanguage = config.whisperLanguage;
  }

  status(): CallTranscribeStatus {
    return this.#server.status();
  }

  /** Loads the model before the call begins. */
  warm(): Promise<void> {
    return this.#server.ensure();
  }

  /** One piece after another, in the order in which they came. */
  async transcribe(audio: Audio): Promise<Transcript> {
    if (audio.pcm.length === 0) return { text: '', language: '' };
    // All that wait for a start which fails are told at once.
    const started = this.#server.ensure();
    started.catch(() => {});
    return this.#pieces.run('', async () => {
      await started;
      // It may have ended over the piece before.
      await this.#server.ensure();
      const wav = pcm16ToWav(audio.pcm, audio.sampleRate);
      const language = audio.language || this.#usualLanguage;
      return language === 'auto'
        ? this.#inUnknownLanguage(wav, audio.prompt)
        : this.#inLanguage(wav, language, audio.prompt);
    });
  }

  dispose(): Promise<void> {
    return this.#server.dispose();
  }

  async #inLanguage(wav: Buffer, language: string, ownPrompt: string | undefined): Promise<Transcript> {
    const prompt = ownPrompt ?? promptForLanguage(language);
    const first = await this.#server.transcribe({ wav, language, prompt, isVerbose: true });
    const found = first.language || language;
    if (!needsSimplifiedZh(first.text, found)) return { text: cleanTranscript(first.text), language: found };
    const request = { wav, language: 'zh', prompt: SIMPLIFIED_ZH_PROMPT, isVerbose: false };
    const second = await this.#server.transcribe(request);
    return { text: cleanTranscript(second.text || first.text), language: 'zh' };
  }

  /** The first pass finds the language, the second has its words. */
  async #inUnknownLanguage(wav: Buffer, ownPrompt: string | undefined): Promise<Transcript> {
    const first = await this.#server.transcribe({ wav, language: 'auto', prompt: '', isVerbose: true });
    const language = refineLanguage(first.language, first.text);
    const prompt = ownPrompt ?? promptForLanguage(language);
    if (!prompt || !language) return { text: cleanTranscript(first.text), language };
    const second = await this.#server.transcribe({ wav, language, prompt, isVerbose: true });
    return { text: cleanTranscript(second.text || first.text), language };
  }
}
