import { DecoratorHandler, type Dispatcher, interceptors } from 'undici';
import type { Clock } from '../../../tools/clock.ts';

const SILENT_LIMIT_MS = 30_000;

export interface Way {
  dispatcher: Dispatcher;
  clock: Clock;
}

/**
 * How the client library asks for files and pages. It would wait for ever for a silent answer, and one that breaks off
 * would end this process, since the library doesn't listen for that. So a broken answer goes on where it broke, and at last
 * ends as if it were whole; `onBroken` hears of it first.
 */
export function requestOptions(way: Way, onBroken?: (error: Error) => void): RequestInit {
  const careful = way.dispatcher.compose(
    interceptors.retry({ maxRetries: 3 }),
    (dispatch) => (options, handler) => dispatch(options, endingAlways(handler, way.clock, onBroken)),
  );
  // The types of Node's own `fetch` are of an older release than the client that we use.
  return { dispatcher: careful as unknown as NonNullable<RequestInit['dispatcher']> };
}

function endingAlways(
  handler: Dispatcher.DispatchHandler,
  clock: Clock,
  onBroken: (error: Error) => void = () => {},
): Dispatcher.DispatchHandler {
  // Node's own `fetch` speaks in an older form, which this one translates.
  const asker = new DecoratorHandler(handler) as Required<Dispatcher.DispatchHandler>;
  let controller: Dispatcher.DispatchController;
  let hasBegun = false;
  let isOver = false;
  let callOff = () => {};

  function wait(): void {
    callOff();
    callOff = clock.after(SILENT_LIMIT_MS, () => {
      const error = new Error('No answer for too long');
      fail(error);
      controller?.abort(error);
    });
  }

  function fail(error: Error): void {
    if (isOver) return;
    end();
    onBroken(error);
    if (hasBegun) asker.onResponseEnd(controller, {});
    else asker.onResponseError(controller, error);
  }

  function end(): void {
    callOff();
    isOver = true;
  }

  wait();
  return {
    onRequestStart(given, context) {
      controller = given;
      if (isOver) controller.abort(new Error('Nobody waits any more'));
      else asker.onRequestStart(controller, context);
    },
    onRequestUpgrade: (...upgrade) => asker.onRequestUpgrade(...upgrade),
    onResponseStart(...start) {
      if (isOver) return;
      hasBegun = true;
      wait();
      asker.onResponseStart(...start);
    },
    onResponseData(_, part) {
      if (isOver) return;
      wait();
      asker.onResponseData(controller, part);
    },
    onResponseEnd(_, trailers) {
      if (isOver) return;
      end();
      asker.onResponseEnd(controller, trailers);
    },
    onResponseError: (_, error) => fail(error),
  };
}
