import { EventEmitter, once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';
import type { HandCommand, HandSight } from '../../desktop/platform/hand.ts';

/** Sits down before the program whose hand listens there, as soon as it does. */
export async function takeSeat(handAddress: string) {
  const hand = await reach(handAddress);
  const news = new EventEmitter();
  const sights: HandSight[] = [];
  let calls = 0;
  createInterface(hand)
    .on('line', (line) => {
      sights.push(JSON.parse(line));
      news.emit('sight');
    })
    // It repeats those of the socket: a program may end before it has read our last answer.
    .on('error', () => {});

  const act = (command: HandCommand) => hand.write(`${JSON.stringify(command)}\n`);

  /** Waits for the next sight of this kind. Each is seen once. */
  async function see<Kind extends HandSight['show']>(kind: Kind, call?: number) {
    for (;;) {
      const index = sights.findIndex(
        (sight) => sight.show === kind && (!('call' in sight) || sight.call === call),
      );
      if (index >= 0) return sights.splice(index, 1)[0] as Extract<HandSight, { show: Kind }>;
      await once(news, 'sight');
    }
  }

  return {
    act,
    see,
    /** All that nobody has waited for yet. */
    unseen: (kind: HandSight['show']) => sights.filter((sight) => sight.show === kind),
    /** Answers the next dialog, and gives its texts. */
    async answer(value: unknown): Promise<[title: string, text: string]> {
      const { question, title, text } = await see('dialog');
      act({ do: 'answer', question, value });
      return [title, text];
    },
    /** Runs in the page as if the user had just clicked there. */
    async evaluate(expression: string): Promise<unknown> {
      const call = ++calls;
      act({ do: 'evaluate', call, expression });
      const { value, failure } = await see('evaluated', call);
      if (failure) throw new Error(failure);
      return value;
    },
  };
}

async function reach(address: string): Promise<Socket> {
  for (;;) {
    try {
      const socket = connect(address);
      await once(socket, 'connect');
      return socket.on('error', () => {});
    } catch {
      await delay(10);
    }
  }
}
