// An AI program's call of a tool that does next to nothing: through the bridge's program, the socket and all gates, and
// bare. Then how long a program that was just started takes to its first answers.
import { spawn } from "node:child_process";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { z } from "zod";
import { MCP_READ_PRESET } from "../shared/actions/capability-presets.ts";
import { DIContainer } from "../src/main/core/container/di-container.ts";
import { ServiceTokens } from "../src/main/core/container/service-tokens.ts";
import { CentralEventBus } from "../src/main/core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { InMemoryContextPersistence } from "../src/main/database/context/in-memory-context-persistence.ts";
import { createUserExecutionContext } from "../src/main/database/context/permission-templates.ts";
import { initializeDatabaseInfrastructure } from "../src/main/database/initialize-database-infrastructure.ts";
import { ActionRegistry } from "../src/main/services/action-registry/action-registry.ts";
import { MCPBridgeSubsystem } from "../src/main/services/mcp-bridge/mcp-bridge-subsystem.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

/** Fewer than a program may make within a minute. */
const CALLS = 250;
const WARM_UP_CALLS = 50;
const STARTS = 15;
const MOST_ADDED_MS = 3;
const LONGEST_START_MS = 300;

process.env.TEST_HARNESS = "true";
OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
const dbInfra = initializeDatabaseInfrastructure({ appDataPath: folder, vaultsBasePath: folder });
const bus = new CentralEventBus();
const user = createUserExecutionContext(new InMemoryContextPersistence(), bus, {
  userId: "user-1",
  vaults: [{ id: "vault-1", name: "Home", path: folder }],
});
const echo = async (input: unknown) => ({ ...Object(input) });
const registry = new ActionRegistry(bus);
registry.register({
  ...MCP_READ_PRESET,
  id: "bench.echo",
  name: "Echo",
  description: "Answers what it is asked",
  domain: "bench",
  inputSchema: z.looseObject({}),
  outputSchema: z.looseObject({}),
  execute: echo,
});
DIContainer.getInstance().bind(ServiceTokens.ActionRegistry, registry, { type: "singleton" });
const bridge = new MCPBridgeSubsystem(bus, {
  contextService: { getActiveUserContext: async () => user },
  dbInfra,
  userDataFolder: folder,
  resourceFolder: join(import.meta.dirname, "../src/main/external"),
  application: { name: "Kestrune", version: "1.0.0" },
});
await bridge.initialize();

const program = startProgram();
const input = { text: "kestrel" };
const call = () => program.ask("tools/call", { name: "bench_echo", arguments: input });
const times = { bridge: [] as number[], bare: [] as number[] };
for (let count = 0; count < CALLS; count += 1) {
  const bridgeMs = await time(call);
  const bareMs = await time(() => echo(input));
  if (count < WARM_UP_CALLS) continue;
  times.bridge.push(bridgeMs);
  times.bare.push(bareMs);
}
program.end();

const starts = { introduced: [] as number[], answered: [] as number[] };
for (let count = 0; count < STARTS; count += 1) {
  const startedAt = performance.now();
  const cold = startProgram();
  await cold.ask("initialize", { clientInfo: { name: "bench", version: "1" } });
  starts.introduced.push(performance.now() - startedAt);
  await cold.ask("tools/list", {});
  starts.answered.push(performance.now() - startedAt);
  cold.end();
}
await bridge.shutdown();
rmSync(folder, { recursive: true, force: true });

const addedMs = median(times.bridge) - median(times.bare);
console.log(`call: ${median(times.bridge).toFixed(2)} ms, bare ${median(times.bare).toFixed(2)} ms`);
console.log(`added ${addedMs.toFixed(2)} ms (at most ${MOST_ADDED_MS})`);
console.log(`first answer ${median(starts.introduced).toFixed(0)} ms (at most ${LONGEST_START_MS})`);
console.log(`tools listed after ${median(starts.answered).toFixed(0)} ms`);
process.exit();

function startProgram() {
  const { command, args, env } = bridge.handleGetConfig().mcpServers.kestrune;
  const child = spawn(command, args, { env, stdio: ["pipe", "pipe", "ignore"] });
  const answers = createInterface(child.stdout)[Symbol.asyncIterator]();
  return {
    async ask(method: string, params: object): Promise<void> {
      child.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", id: 1, method, params })}\n`);
      const { result } = JSON.parse((await answers.next()).value ?? "{}");
      if (!result || result.isError) throw new Error(`${method} was refused: ${JSON.stringify(result)}`);
    },
    end: () => void child.stdin.end(),
  };
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

function median(values: readonly number[]): number {
  return values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)]!;
}
