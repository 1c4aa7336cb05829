import { randomUUID } from 'node:crypto';
import type {
  MediaCommand,
  MessageContent,
  SendCommand,
  TextCommand,
} from '../../server/providers/channel-provider.ts';
import type { ChannelServices } from '../../server/providers/channel-services.ts';
import { DemoProvider } from '../../server/providers/demo-provider.ts';
import { sendOnce } from '../../server/providers/send-once.ts';
import type { Message } from '../../shared/types.ts';

/** The steps of a send: before its row, before the request, with the customer, and answered by the channel. */
type SendStep = 'checked' | 'stored' | 'delivered' | 'answered';

/** Accounts like those of the demo channel, but messages leave over a line that can break at every step. */
export class ChannelStandIn extends DemoProvider {
  readonly #services: ChannelServices;
  readonly #running = new Map<string, Promise<Message>>();
  readonly #at: (step: SendStep, command: SendCommand) => void | Promise<void>;

  /** The function is called at each step. It may wait there, or fail. */
  constructor(
    services: ChannelServices,
    at: (step: SendStep, command: SendCommand) => void | Promise<void> = () => {},
  ) {
    super(services);
    this.#services = services;
    this.#at = at;
  }

  override sendMessage(command: TextCommand): Promise<Message> {
    return this.#send(command, { body: command.body });
  }

  override sendMedia(command: MediaCommand): Promise<Message> {
    const { kind, fileName, mimeType, buffer, caption } = command;
    const media = { fileName, mimeType, sizeBytes: buffer.length };
    return this.#send(command, { body: caption || fileName, messageType: kind, media });
  }

  #send(command: SendCommand, content: MessageContent): Promise<Message> {
    const at = this.#at;
    return sendOnce({
      services: this.#services,
      running: this.#running,
      command: {
        ...command,
        onReceipt: async (receipt) => {
          await command.onReceipt?.(receipt);
          await at('answered', command);
        },
      },
      check: async () => {
        await at('checked', command);
        return content;
      },
      prepare: async () => {
        await at('stored', command);
        return async () => {
          await at('delivered', command);
          return randomUUID();
        };
      },
    });
  }
}
