import { CliEngine } from '../../services/agent-cli/cli-engine.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** The coding agent writes replies, and learns how the owner writes. */
export function agentCliFeature({ config }: Foundation): Feature & { agent: CliEngine } {
  const agent = new CliEngine({ config });
  return {
    name: 'agent-cli',
    agent,
    start() {
      // Nobody waits for it: the first request would start an agent too.
      if (config.cliWarm) void agent.warmup();
    },
    close: () => agent.dispose(),
  };
}
